import { expect, test } from 'vitest';
import { chapterNotes, deskChapters, deskTitle, summarize } from './deskRules';

const files = (...paths: string[]) =>
  paths.map((path) => ({ path, name: '', kind: 'file' as const, updatedAt: '' }));
const namesOf = (paths: string[], folder = '正文') =>
  deskChapters(files(...paths), folder).map(({ path }) => path.slice(folder.length + 1));

test('chapters stand in the order of the work, volume by volume', () => {
  expect(
    namesOf(['正文/第3章 归来.md', '正文/后记.md', '正文/ch002-初见.md', '正文/图.png']),
  ).toEqual(['ch002-初见.md', '第3章 归来.md', '后记.md']);
  expect(namesOf(['稿/卷二/第1章.md', '稿/卷一/第2章.md', '稿/卷一/第1章.md'], '稿')).toEqual([
    '卷一/第1章.md',
    '卷一/第2章.md',
    '卷二/第1章.md',
  ]);
  expect(namesOf(['稿/卷一/番外.md', '稿/卷一/第1章.md'], '稿')).toHaveLength(2);
  // Numbers run on through volumes without one, and to newer chapters beside those that are finished.
  const runningOn = ['序章', '卷一/第1章', '雪原/第2章', '卷三/第3章', '第4章', '第10章'];
  // Where they begin anew, they do not tell.
  const anew = ['第1章', '第2章', '卷二/第1章', '卷二/第2章', '后记'];
  // What stands beside the work is never its latest chapter.
  const beside = ['番外/第1章', '番外/第12章', '第1章', '第2章'];
  const besideVolume = ['卷一/外传/第5章', '卷一/第1章', '卷一/第2章'];
  // A finished work goes on with a second part, and its volumes do not say that they are the first.
  const sequel = ['第一卷/第1章', '第二卷/第2章', '第二部 归灯/第1章', '第二部 归灯/第2章'];
  const besideFinished = ['已完结/第一卷/第1章', '已完结/第二卷/第2章', '第1章', '第2章'];
  for (const names of [runningOn, anew, beside, besideVolume, sequel, besideFinished]) {
    const paths = names.map((name) => `稿/${name}.md`).sort();
    expect(namesOf(paths, '稿')).toEqual(names.map((name) => `${name}.md`));
  }
  // Volumes may lie at the top of the work, among its notes, and the agent writes into the folder.
  const entries = files('第二卷/第2章.md', '第一卷/第1章.md', '请假条.txt', '正文/新章.md');
  expect(deskChapters(entries, '正文').map(({ path }) => path)).toEqual([
    '正文/新章.md',
    '第一卷/第1章.md',
    '第二卷/第2章.md',
  ]);
});

test('what the archive knows of a chapter stands beside it, and beside no other of its number', () => {
  const chapters = deskChapters(
    files('正文/卷一/第1章.md', '正文/卷二/第1章 还伞.md', '正文/卷二/番外.md'),
    '正文',
  );
  const notes = chapterNotes({
    chapter: {
      id: '卷二/1',
      number: 1,
      title: '还伞',
      wordCount: 900,
      pending: [{ label: '对白', count: 2 }, { label: '设定' }],
    },
    chapterIndex: [
      { id: '卷一/1', number: 1, title: '接桨', status: 'done' },
      { id: '卷二/1', number: 1, title: '还伞', status: 'writing' },
      { id: '卷二/番外', number: 0, title: '番外' },
    ],
  });
  expect(chapters.map((chapter) => summarize(chapter, notes))).toEqual([
    { heading: '第 1 章', status: 'done', note: '卷一 · 接桨 · 已定稿' },
    { heading: '番外.md', status: undefined, note: '' },
    { heading: '第 1 章', status: 'writing', note: '卷二 · 还伞 · 进行中 · 3 条待审' },
  ]);
  const untitled = deskChapters(files('正文/卷一/第一章.md', '正文/卷二/第一章.md'), '正文');
  expect(untitled.map((chapter) => summarize(chapter, notes).note)).toEqual(['卷一', '卷二']);
  expect([...chapters, undefined].map((chapter) => deskTitle(chapter, notes))).toEqual([
    '第 1 章 · 接桨',
    '番外',
    '第 1 章 · 还伞',
    '正文',
  ]);
});
