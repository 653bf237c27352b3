import { expect, test } from 'vitest';
import { formatCount, formatRelativeTime, splitOutputEntry } from './texts';
import { contentWidthOf, widthTierOf } from './widthTier';
import { withKeys } from './withKeys';

test.each([
  [0, 'narrow'],
  [559, 'narrow'],
  [560, 'medium'],
  [719, 'medium'],
  [720, 'wide'],
  [Number.NaN, 'narrow'],
  [contentWidthOf(600, 24, 24), 'narrow'],
])('%d pixels are %s', (width, tier) => {
  expect(widthTierOf(width)).toBe(tier);
});

const now = new Date(2026, 2, 12, 21, 0);
const HOUR = 3600;
test.each([
  [-5, '刚刚'],
  [59, '刚刚'],
  [60, '1 分钟前'],
  [25 * HOUR, '昨天'],
  [48 * HOUR, '2 天前'],
  [364 * 24 * HOUR, '364 天前'],
  [365 * 24 * HOUR, '2025 年 3 月 12 日'],
])('%d seconds ago was %s', (seconds, text) => {
  expect(formatRelativeTime(new Date(Number(now) - seconds * 1000).toISOString(), now)).toBe(text);
});

test('a time that is none has no text', () => {
  expect(['', undefined, '昨晚'].map((time) => formatRelativeTime(time))).toEqual(['', '', '']);
});

test.each([
  [Number.NaN, '0'],
  [Number.POSITIVE_INFINITY, '0'],
  [999, '999'],
  [1000, '1,000'],
  [-1234.7, '-1,234'],
  [1234567, '1,234,567'],
])('%d reads %s', (value, text) => {
  expect(formatCount(value)).toBe(text);
});

test.each([
  ['正文: 第3章 | 05-01 21:30', '正文: 第3章', '05-01 21:30'],
  ['a|b|c', 'a|b', 'c'],
  ['| 05-01', '| 05-01', ''],
  [' 没有时间 ', '没有时间', ''],
  [undefined, '', ''],
])('the entry %j has its text and its time', (entry, text, at) => {
  expect(splitOutputEntry(entry)).toEqual({ text, at });
});

test('entries keep their names when others move, come or go', () => {
  const keysOf = (names: readonly string[]) =>
    withKeys(names, (name) => name).map(({ key }) => key);
  const [first, cousin, second] = keysOf(['小翠', '阿满', '小翠']);
  expect(new Set([first, cousin, second]).size).toBe(3);
  expect(keysOf(['新来的', '小翠', '小翠'])).toEqual([expect.anything(), first, second]);
});
