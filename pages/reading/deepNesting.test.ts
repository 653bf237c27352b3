import { expect, test } from 'vitest';
import { isNestedTooDeep } from './deepNesting';

test.each([
  ['1. ', 2000, true],
  ['>', 3000, true],
  ['- ', 4000, true],
  ['> 12) * ', 40, true],
  ['> ', 100, false],
  ['-', 4000, false],
  ['1.', 4000, false],
  ['　', 4000, false],
])('a line that begins with "%s" %i times is nested too deep: %s', (sign, count, expected) => {
  expect(isNestedTooDeep(`雾渡\n\n  ${sign.repeat(count)}他念了一遍又一遍。\n完`)).toBe(expected);
});

test('a long line between two scenes is none', () => {
  expect(isNestedTooDeep(`雾散了。\n\n${'* '.repeat(300)}\n\n船靠了岸。`)).toBe(false);
});

test('a whole novel is looked through at once', () => {
  const novel = `${'- '.repeat(90)}他说。\n${' '.repeat(2000)}${'1234567890 '.repeat(200)}\n`;
  const start = process.cpuUsage();
  expect(isNestedTooDeep(novel.repeat(1000))).toBe(false);
  // It takes some 20 ms of a processor, however many others want it.
  expect(process.cpuUsage(start).user).toBeLessThan(5_000_000);
});
