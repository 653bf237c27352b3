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

/** The batches of a range. What was read in one go before need not be read again, and stays one batch. */
export function cutAroundRead(
  { from, to }: ChapterRange,
  read: readonly ChapterRange[],
  cut: (unread: ChapterRange) => readonly ChapterRange[],
): readonly ChapterRange[] {
  const known = read
    .filter((range) => range.from >= from && range.to <= to)
    .toSorted((a, b) => a.from - b.from || b.to - a.to);
  const batches: ChapterRange[] = [];
  let next = from;
  for (const range of known) {
    if (range.from < next) continue;
    batches.push(...cut({ from: next, to: range.from - 1 }), { from: range.from, to: range.to });
    next = range.to + 1;
  }
  return [...batches, ...cut({ from: next, to })];
}
