import { hardbreakSchema } from '@milkdown/kit/preset/commonmark';
import { Fragment, type Node, Slice } from '@milkdown/kit/prose/model';
import type { EditorState, Selection, Transaction } from '@milkdown/kit/prose/state';
import { canSplit } from '@milkdown/kit/prose/transform';

/**
 * A line break is a real one, so that the caret can stand before it. In the text it is a line feed,
 * unless the author has written another.
 */
export const lineBreakSchema = hardbreakSchema.extendSchema((base) => (ctx) => ({
  ...base(ctx),
  attrs: { isInline: { default: true, validate: 'boolean' } },
  linebreakReplacement: true,
  parseDOM: [
    { tag: 'br', getAttrs: ({ dataset }) => ({ isInline: dataset.isInline !== 'false' }) },
  ],
  toDOM: ({ attrs }) => ['br', { 'data-is-inline': attrs.isInline }],
}));

export const isLineBreak = (node?: Node | null): boolean => node?.type.name === 'hardbreak';

type Edges = Pick<Slice, 'openStart' | 'openEnd'>;

/** A line break at the edge of a block says nothing, unless this is only a part of one. */
function wordsIn(block: Node, { openStart, openEnd }: Edges = Slice.empty): readonly Node[] {
  const words = [...block.children];
  while (!openStart && isLineBreak(words[0])) words.shift();
  while (!openEnd && isLineBreak(words.at(-1))) words.pop();
  return words;
}

/** What Markdown makes of a paragraph with empty lines in it: one more begins behind each. */
export function paragraphsIn(paragraph: Node, edges?: Edges): readonly Node[] {
  const words = wordsIn(paragraph, edges);
  const paragraphs: Node[][] = [[]];
  words.forEach((word, i) => {
    const last = paragraphs.at(-1) ?? [];
    const isSecond = isLineBreak(word) && isLineBreak(words[i - 1]);
    if (isSecond && isLineBreak(last.at(-1))) last.pop();
    if (isSecond) paragraphs.push([]);
    else last.push(word);
  });
  return paragraphs.map((content) => paragraph.copy(Fragment.from(content)));
}

/** Web pages begin a paragraph with two line breaks. A cell of a table holds only one. */
export function withPastedParagraphs({ content, openStart, openEnd }: Slice): Slice {
  const blocks = content.content.flatMap((block, i) => {
    const start = i === 0 ? openStart : 0;
    const end = i === content.childCount - 1 ? openEnd : 0;
    if (block.type.name === 'paragraph') {
      return paragraphsIn(block, { openStart: start, openEnd: end });
    }
    if (block.isTextblock || block.type.name === 'table') return block;
    const inner = new Slice(block.content, Math.max(0, start - 1), Math.max(0, end - 1));
    return block.copy(withPastedParagraphs(inner).content);
  });
  return new Slice(Fragment.from(blocks), openStart, openEnd);
}

export const isBeforeHeading = ({ $from, empty }: Selection): boolean =>
  empty && $from.parentOffset === 0 && $from.parent.type.name === 'heading';

/** Shift and Enter: a line break, and behind another one a new paragraph. */
export function breakLine({ selection, schema, tr }: EditorState): Transaction | undefined {
  const { $from, from, empty } = selection;
  if (!$from.parent.inlineContent || $from.parent.type.spec.code) return undefined;
  const isSecond = empty && isLineBreak($from.nodeBefore) && canSplit(tr.doc, from);
  if (isSecond) tr.delete(from - 1, from).split(from - 1);
  // A heading goes down by a line, and stays one.
  else if (isBeforeHeading(selection)) tr.insert($from.before(), schema.node('paragraph'));
  else tr.replaceSelectionWith(schema.node('hardbreak'), false);
  return tr.scrollIntoView();
}
