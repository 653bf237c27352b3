import type { Node } from '@milkdown/kit/prose/model';
import { diffIndices } from 'node-diff3';
import { groupBy } from '../../../shared/groupBy';
import type { OpenedText } from './keepSource';
import type { Span } from './markdownKit';
import { type Spaced, withSpace } from './space';

/** One place where the author edited: the blocks that stood there, and those that do now. */
export interface Edit extends Span {
  readonly before: readonly Node[];
  readonly after: readonly Node[];
  readonly previous?: Neighbour;
  readonly next?: Neighbour;
  /** The places of all rows of the lists before. */
  readonly rows: readonly Span[];
}

interface Neighbour extends Span {
  readonly block: Node;
}

export const hasBlankLine = (gap: string) => /\n[ \t]*\n/.test(gap);

/** What the text has between a block and the one above it. */
export const gapAbove = ({ text, spans }: OpenedText, index: number): string =>
  text.slice(spans[index - 1]?.to ?? 0, spans[index]?.from);

/** With a block goes the space on one side of it, or two gaps would look like a change of scene. */
export const goesWithGapBelow = (above: string | undefined, below: string | undefined): boolean =>
  below?.trim() === '' && (above === undefined || below.length <= above.length);

/** Blocks that differ, each time the first of them and their number. */
interface Difference {
  readonly old: readonly [number, number];
  readonly now: readonly [number, number];
  /** Whether each block of the text has become one on the page. */
  readonly isEach: boolean;
}

/** Enter, undo and moving text make new blocks of old ones. Those that say the same are the same, each once. */
export function asOpened(opened: readonly Node[], blocks: readonly Node[]): Node[] {
  const kept = new Set(blocks);
  const others = opened.filter((block) => !kept.has(block));
  const gone = groupBy(others, ({ textContent }) => textContent);
  const own = new Set(opened);
  return blocks.map((block) => {
    const alike = own.has(block) ? undefined : gone.get(block.textContent);
    return (alike?.[0]?.eq(block) && alike.shift()) || block;
  });
}

function differencesOf(opened: OpenedText, page: Spaced): readonly Difference[] {
  const isApart = (index: number) => hasBlankLine(gapAbove(opened, index));
  return diffIndices([...opened.blocks], asOpened(opened.blocks, page.blocks)).map(
    ({ buffer1: old, buffer2: now }) => {
      const [start, count] = old;
      const others = Array.from({ length: Math.max(0, count - 1) }, (_, i) => start + i + 1);
      return { old, now, isEach: count === now[1] && others.every(isApart) };
    },
  );
}

export function editsBetween(opened: OpenedText, page: Spaced): readonly Edit[] {
  const { text, blocks, spans } = opened;
  const neighbour = (index: number): Neighbour | undefined => {
    const [block, span] = [blocks[index], spans[index]];
    return block && span && { block, ...span };
  };
  const edit = (start: number, end: number, after: readonly Node[]): Edit => {
    const [previous, next] = [neighbour(start - 1), neighbour(end)];
    const gap = previous?.to ?? next?.from ?? text.length;
    const [from, to] = start < end ? [spans[start]?.from, spans[end - 1]?.to] : [];
    const before = withSpace(opened, start, end);
    const rows = spans.slice(start, end).flatMap((span) => span.rows ?? span);
    return { from: from ?? gap, to: to ?? gap, before, after, previous, next, rows };
  };
  return differencesOf(opened, page).flatMap(
    ({ old: [start, count], now: [first, length], isEach }) =>
      isEach
        ? // Several blocks beside each other, each with an edit of its own.
          page.blocks
            .slice(first, first + length)
            .map((block, i) => edit(start + i, start + i + 1, [block]))
        : [edit(start, start + count, withSpace(page, first, first + length))],
  );
}

/** The gap above a block of the page. What stands between the blocks of one edit is written with them. */
export interface Gap {
  readonly block: number;
  /** The block of the opened text that has this gap above it; none above what was put in. */
  readonly old?: number;
  /** Where the gap ends in the opened text. */
  readonly end: number;
}

export function gapsBetween(opened: OpenedText, page: Spaced): readonly Gap[] {
  const { text, spans } = opened;
  const gaps: Gap[] = [];
  const isAbove = (block: number, old: number) =>
    gaps.push({ block, old, end: spans[old]?.from ?? text.length });
  const isAboveEach = (block: number, old: number, count: number) => {
    for (let i = 0; i < count; i += 1) isAbove(block + i, old + i);
  };
  let [block, old] = [0, 0];
  for (const {
    old: [start, count],
    now: [first, length],
    isEach,
  } of differencesOf(opened, page)) {
    isAboveEach(block, old, start - old);
    [block, old] = [first + length, start + count];
    if (isEach) isAboveEach(first, start, count);
    else if (count === 0) gaps.push({ block: first, end: spans[start - 1]?.to ?? 0 });
    else if (length > 0) isAbove(first, start);
    else if (spans[old] && goesWithGapBelow(gapAbove(opened, start), gapAbove(opened, old))) {
      isAbove(block, start);
      [block, old] = [block + 1, old + 1];
    }
  }
  isAboveEach(block, old, spans.length - old);
  return gaps.filter((gap) => gap.block > 0);
}
