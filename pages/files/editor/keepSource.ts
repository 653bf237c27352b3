import type { Node } from '@milkdown/kit/prose/model';
import { withPlainAddresses } from './bareLinks';
import { writeLines } from './editedLines';
import {
  type Edit,
  editsBetween,
  type Gap,
  gapAbove,
  gapsBetween,
  goesWithGapBelow,
  hasBlankLine,
} from './edits';
import { writePlain } from './escapes';
import type { MarkdownKit, Places, Span } from './markdownKit';
import { NO_NOTE, says } from './meaning';
import { writeOutline } from './outline';
import { overlay } from './overlay';
import { withPastedText } from './pastedText';
import { withNamedReferences } from './shortReferences';
import { type Spaced, withoutSpace } from './space';

/** A text as it was opened, with the blocks that the editor made of it and a span for each. */
export interface OpenedText extends Places, Spaced {
  readonly text: string;
}

/**
 * The text after the author's edits. What the author left alone stands in it letter by letter as it
 * was; an edited block keeps its way of writing as far as that still says the same.
 */
export function keepSource(opened: OpenedText, blocks: readonly Node[], kit: MarkdownKit): string {
  const page = withoutSpace(blocks);
  const edits = editsBetween(opened, page);
  const references = edits.length > 0 ? referencesOf(opened) : '';
  const spaces = gapsBetween(opened, page).flatMap((gap) => writeSpace(opened, page, gap));
  const changes = edits.map((edit) => writeEdit(opened, edit, references, kit));
  // What is put in at the very top stands above the gap that begins at the same place.
  const isOnTop = edits[0]?.previous === undefined && edits[0]?.before.length === 0;
  const first = changes.slice(0, isOnTop ? 1 : 0);
  const written = [...first, ...spaces, ...changes.slice(first.length)].sort(
    (one, other) => one.from - other.from,
  );
  let text = '';
  let at = 0;
  for (const { from, to, text: own } of written) {
    text += opened.text.slice(at, from) + own;
    at = to;
  }
  return text + opened.text.slice(at);
}

/** Each empty paragraph more is one more blank line: with two of them a scene begins. */
function writeSpace(
  opened: OpenedText,
  page: Spaced,
  { block, old, end }: Gap,
): readonly Written[] {
  const before = (old !== undefined && opened.spaces[old]) || 0;
  const more = (page.spaces[block] ?? 0) - before;
  if (more >= 0) return more > 0 ? [{ from: end, to: end, text: '\n'.repeat(more) }] : [];
  const lines = new RegExp(`(?:<br\\s*/?>\\n+|\\n){${-more}}$`, 'i');
  const gone = lines.exec(gapAbove(opened, old ?? 0))?.[0] ?? '';
  return [{ from: end - gone.length, to: end, text: '' }];
}

/** What a gap between two blocks lacks to hold a blank line. */
const blankLineFor = (gap: string) => (hasBlankLine(gap) ? '' : gap.includes('\n') ? '\n' : '\n\n');

/** What the links and notes of any block refer to, wherever that stands in the document. */
function referencesOf({ text, blocks, definitions }: OpenedText): string {
  const notes = blocks
    .filter(({ type }) => type.name === 'footnote_definition')
    .map(({ attrs }) => `[^${attrs.label}]: ${NO_NOTE}`);
  return [...definitions.map(({ from, to }) => text.slice(from, to)), ...notes].join('\n\n');
}

interface Written extends Span {
  readonly text: string;
}

function writeEdit(
  { text: source, definitions }: Pick<OpenedText, 'text' | 'definitions'>,
  edit: Edit,
  references: string,
  kit: MarkdownKit,
): Written {
  const { from, to, previous, next } = edit;
  // Only at the very top does a rule open the front matter.
  const top = previous?.from ? '\n' : '';
  const above = source.slice(previous?.from ?? 0, from);
  const below = source.slice(to, next?.to);
  const isSaid = (text: string, blocks: readonly Node[]) => {
    const here = [previous?.block, ...blocks, next?.block].filter((block) => block !== undefined);
    return says(`${top}${above}${text}${below}\n\n${references}`, here, kit);
  };

  // Where blocks stand on neighbouring lines, an edit may need a blank line towards one of them.
  const lineAbove = previous ? blankLineFor(source.slice(previous.to, from)) : '';
  const lineBelow = next ? blankLineFor(source.slice(to, next.from)) : '';
  const inside = definitions.filter((place) => place.from >= from && place.to <= to);

  const rewrite = (text: string, old: readonly Node[], now: Node) => {
    const whole = { from: 0, to: text.length, before: old, after: [now], rows: [] };
    return writeEdit({ text, definitions: [] }, whole, references, kit).text;
  };
  const lines = writeLines(source.slice(from, to), edit, [lineAbove, lineBelow], rewrite);
  if (lines !== undefined) return { from, to, text: lines };
  const outline = inside.length === 0 && writeOutline(source, edit, rewrite);
  if (outline) {
    const { text, sample } = outline;
    // A list that is indented here and there by less than a level reads as it does only in whole.
    for (const part of [sample, { text, blocks: edit.after }]) {
      const addresses = withPlainAddresses(edit.before, part.blocks)?.after;
      if (isSaid(part.text, part.blocks) || (addresses && isSaid(part.text, addresses)))
        return { from, to, text };
    }
  }

  const [before, after] = [kit.write(edit.before), kit.write(edit.after)];
  if (before === after) return { from, to, text: source.slice(from, to) };

  // Notes that nobody sees stood between the edited blocks. From now on they stand behind them.
  const hidden = inside.map((place) => source.slice(place.from, place.to)).join('\n');
  if (after === '') return hidden ? { from, to, text: hidden } : withoutBlock(source, edit);
  const notes = hidden && `\n\n${hidden}`;
  const own = inside.reduceRight(
    (text, place) => text.slice(0, place.from - from) + text.slice(place.to - from).trimStart(),
    source.slice(from, to),
  );

  const isInserted = edit.before.length === 0;
  const margins = (line: string) => (isInserted || line === '' ? [line] : ['', line]);
  const around = margins(lineAbove).flatMap((first) =>
    margins(lineBelow).map((last) => [first, last] as const),
  );

  for (const way of waysToWrite(own, edit, references, kit)) {
    const written = way.write() + notes;
    for (const [first, last] of around) {
      const text = first + written + last;
      if (isSaid(text, way.blocks)) return { from, to, text };
    }
  }
  return { from, to, text: lineAbove + after + notes + lineBelow };
}

interface Way {
  readonly blocks: readonly Node[];
  readonly write: () => string;
}

/** The edited blocks, from what is nearest to the author's own way of writing to the kit's. */
function waysToWrite(
  own: string,
  edit: Edit,
  references: string,
  kit: MarkdownKit,
): readonly Way[] {
  const plain = (blocks: readonly Node[]) => writePlain(blocks, references, kit);
  const overlays = (
    { before, after }: Pick<Edit, 'before' | 'after'>,
    source = own,
  ): readonly Way[] =>
    [
      () => overlay(source, plain(before), withPastedText(after, plain), 'inserted first'),
      () => overlay(source, plain(before), plain(after), 'inserted last'),
      () => overlay(source, kit.write(before), kit.write(after), 'inserted first'),
    ].map((way) => ({ blocks: after, write: way }));
  const addresses = withPlainAddresses(edit.before, edit.after);
  const named = withNamedReferences(own, references);
  return [
    ...(addresses ? overlays(addresses) : []),
    ...overlays(edit),
    ...(named
      ? overlays(edit, named.text).map(({ blocks, write }) => ({
          blocks,
          write: () => named.shorten(write()),
        }))
      : []),
    { blocks: edit.after, write: () => plain(edit.after) },
    { blocks: edit.after, write: () => kit.write(edit.after) },
  ];
}

function withoutBlock(source: string, { from, to, previous, next }: Edit): Written {
  const above = previous && source.slice(previous.to, from);
  const below = next && source.slice(to, next.from);
  if (next && goesWithGapBelow(above, below)) return { from, to: next.from, text: '' };
  return { from: previous && !above?.trim() ? previous.to : from, to, text: '' };
}
