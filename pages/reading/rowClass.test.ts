import { expect, test } from 'vitest';
import { rowClass } from './rowClass';

test.each([
  ['。'.repeat(5000), true],
  [`雾渡${'EP'.repeat(5000)}`, true],
  ['+ '.repeat(5000), true],
  [
    `![](data:image/png;base64,${Buffer.from(Array.from({ length: 9000 }, (_, n) => n * n)).toString('base64')})`,
    false,
  ],
  ['他说：“走。”'.repeat(5000), false],
])('a row without a place for the end of a line is known: %#', (text, isLong) => {
  expect(Boolean(rowClass(text))).toBe(isLong);
});
