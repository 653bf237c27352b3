import { expect, test } from 'vitest';
import { mergeRanges, subtractRanges } from './chapterRanges';

const range = ([from, to]: readonly number[]) => ({ from, to }) as { from: number; to: number };

test.each([
  [
    [
      [1, 30],
      [31, 60],
    ],
    [[1, 60]],
    [[61, 100]],
  ],
  [
    [
      [32, 60],
      [1, 30],
    ],
    [
      [1, 30],
      [32, 60],
    ],
    [
      [31, 31],
      [61, 100],
    ],
  ],
  [
    [
      [1, 30],
      [61, 70],
    ],
    [
      [1, 30],
      [61, 70],
    ],
    [
      [31, 60],
      [71, 100],
    ],
  ],
  [
    [
      [1, 50],
      [10, 20],
      [40, 100],
    ],
    [[1, 100]],
    [],
  ],
  [
    [
      [5, 2],
      [Number.NaN, 3],
    ],
    [],
    [[1, 100]],
  ],
  [
    [
      [90, 150],
      [200, 300],
    ],
    [
      [90, 150],
      [200, 300],
    ],
    [[1, 89]],
  ],
])('the ranges %j', (ranges, merged, open) => {
  expect(mergeRanges(ranges.map(range))).toEqual(merged.map(range));
  expect(subtractRanges(ranges.map(range), 100)).toEqual(open.map(range));
});

test.each([0, Number.NaN])('a book of %s chapters has no gaps', (total) => {
  expect(subtractRanges([], total)).toEqual([]);
});
