import type { Node } from '@milkdown/kit/prose/model';
import { withPlainAddresses } from './bareLinks';
import { type Edit, editsBetween, hasBlankLine } from './edits';
import type { MarkdownKit, Places, Span } from './markdownKit';
import { NO_NOTE, says } from './meaning';
import { overlay } from './overlay';
import { withPastedText } from './pastedText';
import { withNamedReferences } from './shortReferences';

/** A text as it was opened, with the blocks that the editor made of it and a span for each. */
export interface OpenedText extends Places {
  readonly text: string;
  readonly blocks: readonly Node[];
}

/**
 * The text after the author's edits. What the author left alone stands in it letter by letter as it
 * was; an edited block keeps its way of writing as far as that still says the same.
 */
export function keepSource(opened: OpenedText, blocks: readonly Node[], kit: MarkdownKit): string {
  let text = '';
  let at = 0;
  const edits = editsBetween(opened, blocks);
  const references = edits.length > 0 ? referencesOf(opened) : '';
  for (const edit of edits) {
    const written = writeEdit(opened, edit, references, kit);
    text += opened.text.slice(at, written.from) + written.text;
    at = written.to;
  }
  return text + opened.text.slice(at);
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
  { text: source, definitions }: OpenedText,
  edit: Edit,
  references: string,
  kit: MarkdownKit,
): Written {
  const { from, to, previous, next } = edit;
  const [before, after] = [kit.write(edit.before), kit.write(edit.after)];
  if (before === after) return { from, to, text: source.slice(from, to) };

  // Notes that nobody sees stood between the edited blocks. From now on they stand behind them.
  const inside = definitions.filter((place) => place.from >= from && place.to <= to);
  const hidden = inside.map((place) => source.slice(place.from, place.to)).join('\n');
  if (after === '') return hidden ? { from, to, text: hidden } : withoutBlock(source, edit);
  const notes = hidden && `\n\n${hidden}`;
  const own = inside.reduceRight(
    (text, place) => text.slice(0, place.from - from) + text.slice(place.to - from).trimStart(),
    source.slice(from, to),
  );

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
  const isList = edit.before[0]?.type.name.endsWith('_list');
  const indent = (isList && /^[ \t]+/.exec(own)?.[0]) || '';
  const write = (blocks: readonly Node[]) =>
    indent ? kit.write(blocks).replace(/^(?=.)/gm, indent) : kit.write(blocks);
  // The kit escapes more than it must: 【系统】[获得经验] needs no backslash.
  const plain = (blocks: readonly Node[]) => withoutEscapes(write(blocks));
  const overlays = (
    { before, after }: Pick<Edit, 'before' | 'after'>,
    source = own,
  ): readonly Way[] =>
    [
      () => overlay(source, plain(before), withPastedText(after, plain), 'inserted first'),
      () => overlay(source, plain(before), plain(after), 'inserted last'),
      () => overlay(source, write(before), write(after), 'inserted first'),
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
    { blocks: edit.after, write: () => kit.write(edit.after) },
  ];
}

/** With a block goes the space on one side of it, or two gaps would look like a change of scene. */
function withoutBlock(source: string, { from, to, previous, next }: Edit): Written {
  const above = previous ? source.slice(previous.to, from) : '';
  const below = next ? source.slice(to, next.from) : '';
  const isBelow = next && !below.trim() && (!previous || below.length <= above.length);
  if (isBelow) return { from, to: next.from, text: '' };
  return { from: previous && !above.trim() ? previous.to : from, to, text: '' };
}

const withoutEscapes = (text: string) =>
  text
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')
    .replaceAll('&#x20;', ' ')
    .replaceAll('&#x9;', '\t');
