import type { Node } from '@milkdown/kit/prose/model';
import { diff3MergeRegions, diffIndices } from 'node-diff3';

/** Where a block stands in the text that it was read from. */
export interface Span {
  readonly from: number;
  readonly to: number;
}

/** The editor's own reading and writing. Neither remembers how the author had written a thing. */
export interface MarkdownKit {
  read(text: string): readonly Node[];
  write(blocks: readonly Node[]): string;
}

/**
 * A text as it was opened, with the blocks that the editor made of it and a span for each. Should
 * these not match, the whole text counts as one block.
 */
export interface OpenedText {
  readonly text: string;
  readonly blocks: readonly Node[];
  readonly spans: readonly Span[];
}

/** One place where the author edited: the blocks that stood there, and those that do now. */
interface Edit extends Span {
  readonly before: readonly Node[];
  readonly after: readonly Node[];
  readonly previous?: Node;
  readonly next?: Node;
  /** The place with its neighbours, in the text as it was opened. */
  readonly surroundings: Span;
}

/**
 * The text after the author's edits. What the author left alone stands in it letter by letter as it
 * was; an edited block keeps its way of writing as far as that still says the same.
 */
export function keepSource(opened: OpenedText, blocks: readonly Node[], kit: MarkdownKit): string {
  let text = '';
  let at = 0;
  let isCertain = true;
  for (const edit of editsBetween(opened, blocks)) {
    const written = writeEdit(opened.text, edit, kit);
    isCertain &&= written.isCertain;
    text += opened.text.slice(at, edit.from) + written.text;
    at = edit.to;
  }
  text += opened.text.slice(at);
  return isCertain || says(text, blocks, kit) ? text : kit.write(blocks);
}

function editsBetween({ text, blocks: old, spans }: OpenedText, blocks: readonly Node[]): Edit[] {
  if (spans.length !== old.length) {
    const all = { from: 0, to: text.length };
    const isSame = blocks.length === old.length && blocks.every((block, i) => block === old[i]);
    return isSame ? [] : [{ ...all, before: old, after: blocks, surroundings: all }];
  }
  return diffIndices(old, blocks).map(({ buffer1: [start, count], buffer2: [now, length] }) => {
    const end = start + count;
    const gap = spans[start - 1]?.to ?? spans[end]?.from ?? text.length;
    return {
      from: count > 0 ? (spans[start]?.from ?? gap) : gap,
      to: count > 0 ? (spans[end - 1]?.to ?? gap) : gap,
      before: old.slice(start, end),
      after: blocks.slice(now, now + length),
      previous: old[start - 1],
      next: old[end],
      surroundings: { from: spans[start - 1]?.from ?? 0, to: spans[end]?.to ?? text.length },
    };
  });
}

function writeEdit(source: string, edit: Edit, kit: MarkdownKit) {
  const { from, to, previous, next, surroundings } = edit;
  const own = source.slice(from, to);
  const before = kit.write(edit.before);
  const after = kit.write(edit.after);
  // The kit escapes more than it must: 【系统】[获得经验] needs no backslash.
  const [plainBefore, plainAfter] = [withoutEscapes(before), withoutEscapes(after)];
  const inPlace = (text: string) => {
    if (edit.before.length > 0 || text === '') return text;
    return previous ? `\n\n${text}` : `${text}\n\n`;
  };
  const here = [previous, ...edit.after, next].filter((block) => block !== undefined);
  const ways = [
    () => overlay(own, plainBefore, plainAfter, 'inserted first'),
    () => overlay(own, plainBefore, plainAfter, 'inserted last'),
    () => overlay(own, before, after, 'inserted first'),
    () => after,
  ];
  // Only at the very top does a rule open the front matter.
  const top = surroundings.from > 0 ? '\n' : '';
  const [above, below] = [
    top + source.slice(surroundings.from, from),
    source.slice(to, surroundings.to),
  ];
  for (const write of ways) {
    const text = inPlace(write());
    const around = above + text + below;
    if (says(around, here, kit)) return { text, isCertain: true };
  }
  return { text: inPlace(overlay(own, before, after, 'inserted first')), isCertain: false };
}

const withoutEscapes = (text: string) => text.replace(/\\([!-/:-@[-`{-~])/g, '$1');

type Order = 'inserted first' | 'inserted last';

/**
 * Lays what changed from `before` to `after` over `source`, which says the same as `before` in the
 * author's own way: line by line, and letter by letter where a line differs on both sides.
 */
function overlay(source: string, before: string, after: string, order: Order): string {
  if (before === after) return source;
  const letters = (lines: string[]) => Array.from(lines.join('\n'));
  return merge(source.split('\n'), before.split('\n'), after.split('\n'), (own, old, now) => [
    merge(letters(own), letters(old), letters(now), (a, o, b) => [
      besideOwn(a.join(''), o.join(''), b.join(''), order),
    ]).join(''),
  ]).join('\n');
}

/** Letters typed right beside a spot that the author writes otherwise leave that spot alone. */
function besideOwn(own: string, before: string, after: string, order: Order): string {
  const [isFirst, isLast] = [after.endsWith(before), after.startsWith(before)];
  if (isFirst && (order === 'inserted first' || !isLast)) {
    return after.slice(0, after.length - before.length) + own;
  }
  return isLast ? own + after.slice(before.length) : after;
}

function merge(
  own: string[],
  before: string[],
  after: string[],
  settle: (own: string[], before: string[], after: string[]) => string[],
): string[] {
  return diff3MergeRegions(own, before, after).flatMap((region) =>
    region.stable
      ? region.bufferContent
      : settle(region.aContent, region.oContent, region.bContent),
  );
}

/** Whether a text, once opened again, holds these blocks, or what the kit itself would keep of them. */
function says(text: string, blocks: readonly Node[], kit: MarkdownKit): boolean {
  const meaning = meaningOf(kit.read(text));
  return meaning === meaningOf(blocks) || meaning === meaningOf(kit.read(kit.write(blocks)));
}

/** What a block is written with, not what it says. */
const MANNER = new Set(['id', 'label', 'listType', 'spread', 'marker']);

interface Words {
  readonly text?: string;
  readonly marks?: readonly {
    readonly type: string;
    readonly attrs?: { readonly href?: string };
  }[];
}

/** An address that stands in a text is read as a link, whether the author made one of it or not. */
function withoutOwnLinks(children: readonly Words[]): readonly Words[] {
  const joined: Words[] = [];
  for (const { text, marks = [], ...rest } of children) {
    const others = marks.filter(
      ({ type, attrs }) => type !== 'link' || attrs?.href?.replace(/^mailto:/, '') !== text,
    );
    const last = joined.at(-1);
    const goesOn = last?.text !== undefined && text !== undefined;
    if (goesOn && JSON.stringify(last.marks) === JSON.stringify(others)) {
      joined.splice(-1, 1, { ...last, text: last.text + text });
    } else joined.push({ text, marks: others, ...rest });
  }
  return joined;
}

/** Empty paragraphs are only space on the page, and Markdown keeps none. */
const meaningOf = (blocks: readonly Node[]): string =>
  JSON.stringify(
    blocks.filter((block) => block.type.name !== 'paragraph' || block.childCount > 0),
    (key, value) => {
      if (MANNER.has(key)) return undefined;
      return key === 'content' ? withoutOwnLinks(value) : value;
    },
  );
