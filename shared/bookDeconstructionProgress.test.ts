import { expect, test } from 'vitest';
import { deconstructionProgress } from './bookDeconstructionProgress';

test.each([
  [3, 10, 'l1', 26],
  [1, 8, undefined, 11],
  [10, 10, 'l1', 85],
  [3, 10, 'l2', 85],
  [0, 0, 'l1', 0],
  [0, 0, 'done', 100],
  [12, 10, 'l1', 85],
] as const)('%s of %s batches at %s are %s percent', (completed, total, stage, percent) => {
  expect(deconstructionProgress(completed, total, stage)).toBe(percent);
});
