import { expect, test } from 'vitest';
import { locateSelectionLines } from './selectedLines';

const text = '雾起。\n船来。\n雾起。\n她说：**走**。';

test.each([
  ['雾起。', 0, [1, 1]],
  ['雾起。', 12, [3, 3]],
  ['雾起。', 4, [1, 1]],
  ['船来。\n雾起。', 0, [2, 3]],
  ['雾起。\n', 0, [1, 2]],
  ['  船来。 ', 0, [2, 2]],
  ['她说：走。', 0, undefined],
  [' \n', 0, undefined],
])('%j near %i is found in lines %j', (selection, hint, lines) => {
  const range = locateSelectionLines(text, selection, hint);
  expect(range && [range.startLine, range.endLine]).toEqual(lines);
});
