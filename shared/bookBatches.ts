import type { ChapterRange, ProcessingProfile } from './records/deconstruction';

/** How many chapters the agent reads at a time. */
export const BATCH_SIZES: Readonly<Record<ProcessingProfile, number>> = {
  standard: 30,
  deep: 20,
  outline: 40,
};

/** The batches of a range. They are counted from the first chapter of the book, wherever the range begins. */
export function cutIntoBatches({ from, to }: ChapterRange, size: number): readonly ChapterRange[] {
  const batches: ChapterRange[] = [];
  for (let start = from; start <= to; start = (batches.at(-1)?.to ?? to) + 1) {
    batches.push({ from: start, to: Math.min(to, Math.ceil(start / size) * size) });
  }
  return batches;
}

/** Cuts a batch around those of its chapters that were read in one go before: they need not be read again. */
export function cutAroundRead(
  { from, to }: ChapterRange,
  read: readonly ChapterRange[],
): readonly ChapterRange[] {
  const known = read
    .filter((range) => range.from >= from && range.to <= to)
    .toSorted((a, b) => a.from - b.from || b.to - a.to);
  const parts: ChapterRange[] = [];
  let next = from;
  for (const range of known) {
    if (range.from < next) continue;
    if (range.from > next) parts.push({ from: next, to: range.from - 1 });
    parts.push({ from: range.from, to: range.to });
    next = range.to + 1;
  }
  return next > to ? parts : [...parts, { from: next, to }];
}
