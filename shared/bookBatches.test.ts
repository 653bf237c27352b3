import { expect, test } from 'vitest';
import { BATCH_SIZES, cutAroundRead, cutIntoBatches, readCloselyEnough } from './bookBatches';
import type { ChapterRange, ProcessingProfile } from './records/deconstruction';

const batches = (processingProfile: ProcessingProfile, ...starts: readonly number[]) =>
  starts.map((from) => {
    return { from, to: from + BATCH_SIZES[processingProfile] - 1, processingProfile };
  });
const closely = batches('deep', 1, 21, 41, 61);
const quickly = batches('standard', 1, 31, 61);

test.each([
  ['nothing that was read closely is read again quickly', 'standard', closely, [1, 21, 41, 61, 81]],
  ['what was read quickly is read again closely', 'deep', quickly, [1, 21, 41, 61, 81]],
  [
    'a quick look before leaves no hole',
    'standard',
    [...quickly.slice(0, 1), ...closely],
    [1, 21, 41, 61, 81],
  ],
  [
    'a close look before leaves none either',
    'standard',
    [...quickly, ...closely.slice(0, 2)],
    [1, 31, 61],
  ],
] as const)('%s', (_, profile, read, starts) => {
  const cut = (unread: ChapterRange) => cutIntoBatches(unread, BATCH_SIZES[profile]);
  const plan = cutAroundRead({ from: 1, to: 90 }, readCloselyEnough(read, profile), cut);
  expect(plan.map(({ from }) => from)).toEqual(starts);
});
