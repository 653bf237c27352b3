import { expect, test } from 'vitest';
import { detectPassages, segmentDetectText } from './detectSegments';

const line = (length: number) => '字'.repeat(length);
const withEnd = (at: number, length: number) => `${line(at - 1)}。${line(length - at)}`;

test.each([
  ['nothing', ' \n　\n', []],
  ['a long line without sentences', line(2500), [1000, 1000, 500]],
  ['a long line with a sentence', withEnd(900, 1200), [900, 300]],
  ['a sentence that ends at the very limit', withEnd(1000, 1400), [1000, 400]],
  ['a short end after a long line', `${line(1500)}\r\n${line(200)}`, [1000, 701]],
  ['short lines', `${line(600)}\n\n　　${line(300)}`, [901]],
  ['a line that no longer fits', `${line(600)}\n${line(400)}`, [600, 400]],
  ['a line behind a long one', `${line(1800)}\n${line(150)}\n${line(250)}`, [1000, 800, 401]],
])('%s', (_name, text, lengths) => {
  expect(segmentDetectText(text).map(({ length }) => length)).toEqual(lengths);
});

test('each passage knows where it stands', () => {
  const text = `　　${line(990)}\r\n\r\n　　${withEnd(700, 1300)}  \n`;
  const stretches = detectPassages(text).map(({ start, end }) => text.slice(start, end));
  expect(stretches).toEqual([line(990), withEnd(700, 700), line(600)]);
});
