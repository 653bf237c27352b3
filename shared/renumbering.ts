import { mergeRanges } from './chapterRanges';
import type { ChapterRange } from './records/deconstruction';

/** Where the chapters of a book went when it was split anew: those that go on, and the first one's former number. */
export type Renumbering = readonly (ChapterRange & { readonly former: number })[];

const sizeOf = (ranges: readonly ChapterRange[]) =>
  ranges.reduce((sum, { from, to }) => sum + to - from + 1, 0);

/** The chapters of a range that are still there, under their former numbers and under those that they have now. */
function follow({ from, to }: ChapterRange, rows: Renumbering) {
  const left: ChapterRange[] = [];
  const now: ChapterRange[] = [];
  for (const row of rows) {
    const shift = row.from - row.former;
    const part = { from: Math.max(row.from, from + shift), to: Math.min(row.to, to + shift) };
    if (part.from > part.to) continue;
    left.push({ from: part.from - shift, to: part.to - shift });
    now.push(part);
  }
  return { left: mergeRanges(left), now: mergeRanges(now) };
}

/** The numbers that chapters have now. */
export const rangesNow = (
  range: ChapterRange,
  since: readonly Renumbering[],
): readonly ChapterRange[] =>
  since.reduce<readonly ChapterRange[]>(
    (ranges, rows) => mergeRanges(ranges.flatMap((one) => follow(one, rows).now)),
    [range],
  );

/** The same for chapters that were read in one go; nothing when one has gone, or another came between them. */
export const wholeNow = (
  range: ChapterRange,
  since: readonly Renumbering[],
): ChapterRange | undefined =>
  since.reduce<ChapterRange | undefined>((whole, rows) => {
    if (!whole) return undefined;
    const { left, now } = follow(whole, rows);
    return sizeOf(left) === sizeOf([whole]) && now.length === 1 ? now[0] : undefined;
  }, range);
