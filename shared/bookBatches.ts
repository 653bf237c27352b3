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
