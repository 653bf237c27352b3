import { Fragment, type Mark, type Node, Slice } from '@milkdown/kit/prose/model';
import { Selection } from '@milkdown/kit/prose/state';
import type { EditorView } from '@milkdown/kit/prose/view';
import { isLineBreak } from './lineBreaks';
import type { MarkdownKit } from './markdownKit';
import { placeBlocks } from './movedBlocks';
import { editableText } from './sourceForm';
import { withoutSpace, withSpace } from './space';

/** A block's own words in the text that was pasted, and what stood between it and its neighbours. */
interface Pasted {
  readonly text: string;
  readonly above: string;
  readonly below: string;
}

const pasted = new WeakMap<Node, Pasted>();

/** Writes blocks; what was pasted as plain text keeps its indents and blank lines. */
export function withPastedText(
  page: readonly Node[],
  write: (blocks: readonly Node[]) => string,
): string {
  const spaced = withoutSpace(page);
  const pieces = spaced.blocks.map((block) => pasted.get(block));
  let text = '';
  for (let i = 0; i < pieces.length; ) {
    const piece = pieces[i];
    const gap = piece?.above || pieces[i - 1]?.below || '\n\n';
    if (i > 0) text += gap + '\n'.repeat(spaced.spaces[i] ?? 0);
    const next = piece ? i + 1 : pieces.findIndex((one, at) => at > i && one);
    const end = next < 0 ? pieces.length : next;
    text += piece?.text ?? write(withSpace(spaced, i, end));
    i = end;
  }
  return text;
}

const isBold = ({ type }: Mark) => type.name === 'strong';

/** A page gives the look of a heading along with it. In a document every heading is bold by itself. */
export const withPlainHeadings = (slice: Slice): Slice =>
  new Slice(
    Fragment.from(
      slice.content.content.map((block) => {
        const words = block.children;
        const isWhollyBold = words.every(({ marks }) => marks.some(isBold));
        if (block.type.name !== 'heading' || !isWhollyBold) return block;
        const plain = words.map((word) => word.mark(word.marks.filter((mark) => !isBold(mark))));
        return block.copy(Fragment.from(plain));
      }),
    ),
    slice.openStart,
    slice.openEnd,
  );

/**
 * Blocks whose last line was copied with its end. What stands behind the caret begins a line of its own, or
 * a block where the author writes no lines.
 */
function withLastEnd(blocks: readonly Node[], parent: Node): Slice {
  const { schema } = parent.type;
  const [block, ...others] = blocks;
  const isLine = others.length === 0 && parent.children.some(isLineBreak);
  return Slice.maxOpen(
    Fragment.from(
      block?.isTextblock && isLine
        ? block.copy(block.content.addToEnd(schema.node('hardbreak')))
        : [...blocks, schema.node('paragraph')],
    ),
  );
}

/** Plain text goes in block by block, so that each is known again; answers whether it did. */
export function pastePlainText(view: EditorView, data: DataTransfer | null, kit: MarkdownKit) {
  const copied = editableText(data?.getData('text/plain') ?? '');
  const text = copied.replace(/(?<!\n)\n+$/, '');
  const { selection, tr } = view.state;
  const { $from } = selection;
  const isBeforeLine =
    selection.empty && $from.nodeAfter && (!$from.nodeBefore || isLineBreak($from.nodeBefore));
  const hasEnd = isBeforeLine && text !== copied;
  const isPlain = data?.types.every((type) => type === 'text/plain');
  const isOneLine = !hasEnd && !text.includes('\n');
  if (!isPlain || isOneLine || $from.parent.type.spec.code) return false;
  const blocks = kit.read(text);
  const { spans, definitions } = kit.places();
  if (definitions.length > 0 || spans.length !== blocks.length) return false;
  blocks.forEach((block, i) => {
    const { from, to } = spans[i] ?? { from: 0, to: 0 };
    const above = text.slice(spans[i - 1]?.to ?? from, from);
    pasted.set(block, {
      // A place begins at the first letter: the indent of the first block stands before it.
      text: text.slice(i === 0 ? 0 : from, to),
      above,
      below: text.slice(to, spans[i + 1]?.from ?? to),
    });
  });
  const isEmptyParagraph = $from.depth === 1 && $from.parent.childCount === 0 && selection.empty;
  if (isEmptyParagraph) {
    tr.replaceWith($from.before(), $from.after(), blocks);
    tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map($from.after())), -1));
  } else {
    const slice = hasEnd ? withLastEnd(blocks, $from.parent) : Slice.maxOpen(Fragment.from(blocks));
    if (!placeBlocks(tr, slice)) tr.replaceSelection(slice);
  }
  view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView());
  return true;
}
