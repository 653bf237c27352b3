import type { ChapterRange } from './records/deconstruction';

const isRange = ({ from, to }: ChapterRange) =>
  Number.isFinite(from) && Number.isFinite(to) && to >= from;

/** The chapters of all ranges, in order; ranges that touch become one. */
export function mergeRanges(ranges: readonly ChapterRange[]): ChapterRange[] {
  const merged: ChapterRange[] = [];
  for (const { from, to } of ranges.filter(isRange).toSorted((a, b) => a.from - b.from)) {
    const last = merged.at(-1);
    if (!last || from > last.to + 1) merged.push({ from, to });
    else merged[merged.length - 1] = { from: last.from, to: Math.max(last.to, to) };
  }
  return merged;
}

/** The chapters from 1 to the last that no range covers. */
export function subtractRanges(
  covered: readonly ChapterRange[],
  chapterTotal: number,
): ChapterRange[] {
  const gaps: ChapterRange[] = [];
  let next = 1;
  for (const { from, to } of mergeRanges(covered)) {
    if (next < from) gaps.push({ from: next, to: Math.min(from - 1, chapterTotal) });
    next = Math.max(next, to + 1);
  }
  gaps.push({ from: next, to: chapterTotal });
  return gaps.filter(isRange);
}
