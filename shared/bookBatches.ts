import type { ReadBatch } from './records/bookLedger';
import type { ChapterRange, ProcessingProfile } from './records/deconstruction';

/** How many chapters the agent reads at a time. */
export const BATCH_SIZES: Readonly<Record<ProcessingProfile, number>> = {
  standard: 30,
  deep: 20,
  outline: 40,
};

/** From the quickest way of reading to the closest. */
export const PROFILES: readonly ProcessingProfile[] = ['outline', 'standard', 'deep'];

const closenessOf = (profile: ProcessingProfile): number => PROFILES.indexOf(profile);

/** What a run need not read again: whatever was read as closely as it would, or more so. The closest come first. */
export const readCloselyEnough = <Batch extends ReadBatch>(
  read: readonly Batch[],
  profile: ProcessingProfile,
): readonly Batch[] =>
  read
    .filter(({ processingProfile }) => closenessOf(processingProfile) >= closenessOf(profile))
    .toSorted((a, b) => closenessOf(b.processingProfile) - closenessOf(a.processingProfile));

/** The batches of a range. They are counted from the first chapter of the book, wherever the range begins. */
export function cutIntoBatches({ from, to }: ChapterRange, size: number): readonly ChapterRange[] {
  const batches: ChapterRange[] = [];
  for (let start = from; start <= to; start = (batches.at(-1)?.to ?? to) + 1) {
    batches.push({ from: start, to: Math.min(to, Math.ceil(start / size) * size) });
  }
  return batches;
}

/** Of ranges that may overlap, those that hold the most chapters and none twice. */
function widestOf(ranges: readonly ChapterRange[]): readonly ChapterRange[] {
  const none = { to: 0, count: 0, chosen: [] as readonly ChapterRange[] };
  let best = none;
  const ends = [none];
  for (const range of ranges.toSorted((a, b) => a.to - b.to)) {
    const before = ends.findLast(({ to }) => to < range.from) ?? none;
    const count = before.count + range.to - range.from + 1;
    if (count <= best.count) continue;
    best = { to: range.to, count, chosen: [...before.chosen, range] };
    ends.push(best);
  }
  return best.chosen;
}

/** The batches of a range. What was read in one go before need not be read again, and stays one batch. */
export function cutAroundRead(
  { from, to }: ChapterRange,
  read: readonly ChapterRange[],
  cut: (unread: ChapterRange) => readonly ChapterRange[],
): readonly ChapterRange[] {
  const known = widestOf(read.filter((range) => range.from >= from && range.to <= to));
  const batches: ChapterRange[] = [];
  let next = from;
  for (const range of known) {
    batches.push(...cut({ from: next, to: range.from - 1 }), { from: range.from, to: range.to });
    next = range.to + 1;
  }
  return [...batches, ...cut({ from: next, to })];
}
