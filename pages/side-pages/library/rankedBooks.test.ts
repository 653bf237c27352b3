import { expect, test } from 'vitest';
import { formatLibraryCount } from './rankedBooks';

test.each([
  [0, '—'],
  [Number.NaN, '—'],
  [9999, '9999'],
  [12_345, '1.2万'],
  [2_500_000, '250.0万'],
])('%d is shown as %s', (value, text) => {
  expect(formatLibraryCount(value)).toBe(text);
});
