import { expect, test } from 'vitest';
import {
  hasLibraryMention,
  libraryMention,
  libraryMentionPlainText,
  noteLibraryMention,
  splitLibraryMentions,
  withoutLibraryNotes,
} from './libraryMentions';

const NOTE = '（骨架目录：https://a.cn/library/7/index.md，先 curl 读完再动笔）';

test('a mention reads as a title, its note only reaches the agent', () => {
  const text = `参考 @图书馆/北岭旧案${NOTE} 的节奏\n\n写开头`;
  expect(libraryMentionPlainText(text)).toBe('参考 《北岭旧案》 的节奏 写开头');
  expect(withoutLibraryNotes(text)).toBe('参考 @图书馆/北岭旧案 的节奏\n\n写开头');
  expect(splitLibraryMentions(text)).toEqual([
    { kind: 'text', text: '参考 ' },
    { kind: 'library', title: '北岭旧案', url: 'https://a.cn/library/7/index.md' },
    { kind: 'text', text: ' 的节奏\n\n写开头' },
  ]);
});

test('a title has 1 to 60 characters', () => {
  expect(hasLibraryMention('@图书馆/ 什么')).toBe(false);
  expect(splitLibraryMentions(`@图书馆/${'书'.repeat(61)}`)).toEqual([
    { kind: 'library', title: '书'.repeat(60), url: '' },
    { kind: 'text', text: '书' },
  ]);
});

test('a note stands behind the whole mention, once', () => {
  expect(
    noteLibraryMention('@图书馆/北岭旧案 和 @图书馆/北岭 和 @图书馆/北岭', '北岭', '$& 看这里'),
  ).toBe('@图书馆/北岭旧案 和 @图书馆/北岭（骨架目录：$& 看这里） 和 @图书馆/北岭');
  expect(noteLibraryMention('@图书馆/北岭，写', '北岭，写', '看', '北岭')).toBe(
    '@图书馆/北岭（骨架目录：看），写',
  );
});

test.each([
  ['北岭旧案', '北岭旧案'],
  ['北岭旧案（典藏版）', '北岭旧案'],
  ['（快穿）反派 她不想红', '她不想红'],
])('a message can name 《%s》', (title, name) => {
  expect(splitLibraryMentions(`${libraryMention(title)} 怎么样`)).toEqual([
    { kind: 'library', title: name, url: '' },
    { kind: 'text', text: ' 怎么样' },
  ]);
});
