import { expect, test } from 'vitest';
import { defaultSceneDefinition, mergeSceneDefinition } from '../shared/scenes';
import { chapterFiles } from './chapterFiles';
import {
  chapterFileEntries,
  defaultChapterIndex,
  manuscriptSourcePath,
  parseChapterName,
  sortChapterEntries,
} from './manuscript';

test.each([
  ['第071章 备份.md', 71, '备份', '第 071 章 备份'],
  ['ch071-备份.md', 71, '备份', '第 071 章 备份'],
  ['Chapter 3 - The End.txt', 3, 'The End', '第 003 章 The End'],
  ['第1234章.md', 1234, '', '第 1234 章'],
  ['卷一 第3章 重逢.md', 3, '卷一 重逢', '第 003 章 卷一 重逢'],
  ['2024-05-01 日记.md', 2024, '05 01 日记', '第 2024 章 05 01 日记'],
  ['序章_ 上.md', null, '序章_ 上', '序章_ 上.md'],
  ['第１２章.md', null, '第１２章', '第１２章.md'],
  ['第123456章.md', null, '第123456章', '第123456章.md'],
])('the file name %s', (name, number, title, displayName) => {
  expect(parseChapterName(name)).toMatchObject({ number, title, displayName });
});

test.each([
  ['序章.md', '第2章 b.md', '第2章.md', '第十章.md', '第11章.md', '尾声.md', '后记.md'],
  ['番外一.md', '番外二.md', '番外十.md', '1 雨.md', '第2章.md', '大結局（上）.md', '終章.md'],
  ['序章.md', '卷一 序.md', '卷一 第9章.md', '卷二 番外.md', '第二卷 第1章.md', '后记.md'],
  ['第一章.md', '第貳章 雨.md', '第一百零二章.md', '第壹佰零參章.md', '第一百零四章.md'],
  ['第59章 问路.md', '第60章 席卷八荒.md', '第61章 归潮.md'],
  ['第1章.md', '第60章 第二部手稿.md', '第二部 第1章.md', '第二部 卷二 第1章.md'],
  ['序章.md', '第九章.md', '第二十章.md', '第一百零三章.md', '第两百章.md', '第２０１章.md'],
  ['第9章 渡（上）.md', '第9章 渡（中）.md', '第9章 渡（下）.md', '终章 中.md', '终章 下.md'],
])('chapters stand in the order in which they are read: %s, %s, %s …', (...names) => {
  const shuffled = names.toSorted().map((name) => ({ name }));
  expect(sortChapterEntries(shuffled).map(({ name }) => name)).toEqual(names);
});

test('volumes beside the manuscript are read like it, and other folders are not', () => {
  const chapters = [
    '正文/01 雪.md',
    '第一卷/楔子.md',
    '上卷/02 雨.md',
    '番外/雪夜.md',
    '第一〇一章.md',
  ];
  const others = ['第一卷/卷纲.md', '草稿/第12章.md', '章纲/第1章.md', 'README.md'];
  const found = chapterFiles([...chapters, ...others], '正文');
  expect(found.map(({ path }) => path)).toEqual(chapters);
});

test('only text files are chapters', () => {
  const names = ['README', '章.TXT', '.DS_Store', '图.png', '章.'];
  const entries = names.map((name) => ({ name, kind: 'file' }));
  const chapters = chapterFileEntries([...entries, { name: '卷一', kind: 'directory' }]);
  expect(chapters.map(({ name }) => name)).toEqual(['README', '章.TXT']);
});

test('the manuscript folder is the one that the scene names', () => {
  const scene = defaultSceneDefinition();
  const withFolder = (sourcePath: string) =>
    manuscriptSourcePath(
      mergeSceneDefinition(scene, { pages: [{ id: 'manuscript', sourcePath }] }),
    );
  expect([withFolder('\\稿\\卷一\\'), withFolder('/'), manuscriptSourcePath(scene)]).toEqual([
    '稿/卷一',
    '正文',
    '正文',
  ]);
  expect([0, -1, Number.NaN, 12, 3.7].map(defaultChapterIndex)).toEqual([0, 0, 0, 11, 2]);
});
