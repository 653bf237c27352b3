import { expect, test } from 'vitest';
import { dedupeStreamDelta } from './streamRepeats';

const long = '他把灯提高了一寸，等客人自己开口。雾里有桨声。';

test.each([
  ['the first text is new', '', '你好', false, '你好'],
  ['a growing snapshot adds its end', '你好', '你好世界', false, '世界'],
  ['a repeated end adds nothing', long, long.slice(-6), false, ''],
  ['a repeated long passage adds nothing', long, long.slice(2, 18), false, ''],
  ['a short word may come again', long, '客人', false, '客人'],
  ['but not after a snapshot', long, '客人', true, ''],
  ['a rewrite adds nothing', long, `${long.slice(0, 12)}别的话`, false, ''],
  ['two Chinese characters overlap', '你好世界', '世界和平', false, '和平'],
  ['one letter does not', 'abc', 'cde', false, 'cde'],
])('%s', (_, known, incoming, isAuthoritative, expected) => {
  expect(dedupeStreamDelta(known, incoming, { isAuthoritative })).toBe(expected);
});
