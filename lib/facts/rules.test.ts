import { expect, test } from 'vitest';
import { classifyProjectFile } from '../../shared/wordCounts';
import { readStateField } from '../stateFields';
import { daysByOldestFile, isCounted } from './countedFiles';
import { countManuscriptFiles } from './dayTable';
import { countDrama } from './dramaFacts';
import { countStorylineEvents, estimateDialogueChars } from './dramaTexts';
import { toPromptLine } from './runActivity';
import { extractDate, readReadinessSection, readRecentOutputs } from './stateFile';

test.each([
  ['phase: 1  # init', 'phase', '1  # init'],
  ['| book_name | 《夜航》 |', 'book_name', '《夜航》'],
  ['| genre |  |\n- genre：都市', 'genre', '都市'],
  ['**genre**: 都市', 'genre', undefined],
  ['\uFEFFgenre: 都市', 'genre', '都市'],
  ['Genre: **“都市”**', 'genre', '都市'],
  ['| one_line | “废柴”只求一句“你回来了” |', 'one_line', '“废柴”只求一句“你回来了”'],
  ['genre:   \ngenre: 都市', 'genre', undefined],
  ['genre:\ngenre: 都市', 'genre', '都市'],
])('in %j the field %s is %j', (text, key, value) => {
  expect(readStateField(text, key)).toBe(value);
});

test.each([
  ['9/4', '2025-09-04'],
  ['3 月 2 日', '2026-03-02'],
  ['2026年9月4日', '2026-09-04'],
  ['2026-13-40', '2026-13-40'],
  ['去年秋天', undefined],
])('the date in %j', (text, date) => {
  expect(extractDate(text, 2026, '2026-05-01')).toBe(date);
});

test('readiness and recent outputs stand below their headings', () => {
  const text = [
    '#就绪态',
    '无关：不算[x]',
    '### 就绪态（自动）',
    '设定：世界观[x] 地图[ ] 势力[X]',
    '- **人物**：主角[x] | 配角[]',
    '没有括号：什么也没有',
    '## 最近产出',
    '- 第一章初稿',
    '---',
    '# 别的',
    '- 不算',
  ].join('\n');
  expect(readReadinessSection(text).map(({ group, label, done }) => [group, label, done])).toEqual([
    ['设定', '世界观', true],
    ['设定', '地图', false],
    ['设定', '势力', true],
    ['人物', '主角', true],
    ['人物', '配角', false],
  ]);
  expect(readRecentOutputs(text)).toEqual(['第一章初稿', '---']);
});

test.each([' ', '\n', '*', '|', '长'])('a million times %j in it hold nobody up', (mark) => {
  const text = `genre: 都市${mark.repeat(1_000_000)}x\n# 就绪态\n设定：世界观${mark.repeat(1_000_000)}x`;
  expect(readStateField(text, 'book_name')).toBe(undefined);
  expect(readStateField(text, 'genre')).toMatch(/^都市/);
  expect(readReadinessSection(text)).toEqual([]);
  expect(countStorylineEvents(text)).toBe(0);
});

test('neither long books nor old drafts take the place of the manuscript', async () => {
  const chapters = Array.from({ length: 20 }, (_, index) => `正文/第${index + 1}章.md`);
  const books = ['参考/甲.txt', '参考/乙.txt', '参考/丙.txt'];
  const files = [...books, ...chapters, '旧稿/第1章.md'].map((relativePath) => ({
    relativePath,
    name: relativePath,
    kind: classifyProjectFile(relativePath),
    modifiedAt: 0,
    date: '2026-05-01',
  }));
  const book = '别'.repeat(3_000_000);
  const read = async (path: string) => (path.startsWith('参考') ? book : '雾散了。');
  const count = await countManuscriptFiles(files, read);
  expect(count).toMatchObject({ counted: 20, documentWords: 6_000_080, truncated: true });
});

test('storyline events and dialogue', () => {
  expect(countStorylineEvents('事件 1：相遇\n事件2: 分开\n- 一条')).toBe(2);
  expect(estimateDialogueChars('△ 门开了：吱呀\n字幕：三年后\n林夏：你来了。\n无声')).toBe(4);
});

const EPISODES = ['门开了。\n林夏：走。', '灯灭。\n陈默：等等。', '雨停。\n林夏：不等。'] as const;
const [FIRST, SECOND, THIRD] = EPISODES;

test.each([
  ['each episode by itself', { EP1: FIRST, EP2: SECOND }, 18],
  ['the binding of all', { EP1: FIRST, EP2: SECOND, 全剧剧本: `# 夜\n${FIRST}\n${SECOND}` }, 20],
  ['one touched up since', { EP1: `${FIRST}\n快！`, EP2: SECOND, 全剧: `${FIRST}\n${SECOND}` }, 20],
  [
    'one written anew since',
    { EP1: FIRST, EP2: '天亮。\n林夏：停。', 全剧: `# EP1\n${FIRST}\n# 第二集\n${SECOND}` },
    26,
  ],
  ['an extra that only speaks of an episode', { EP1: FIRST, 番外: `# 第一集之后\n${THIRD}` }, 24],
  [
    'a hero renamed since',
    { EP1: '林晚：走。\n林晚：等等。', 全剧: '林夏：走。\n林夏：等等。' },
    11,
  ],
  ['other episodes', { 'EP1-2': `${FIRST}\n${SECOND}`, EP3: THIRD }, 27],
  [
    'a binding of bindings',
    { EP1: FIRST, 'EP1-2': `${FIRST}\n${SECOND}`, EP3: THIRD, 全剧: EPISODES.join('\n') },
    27,
  ],
  ['scripts without numbers', { 夜班: FIRST, 停电: SECOND }, 18],
])('the words of a drama count once: %s', async (_, scripts, total) => {
  const texts = new Map(Object.entries(scripts).map(([name, text]) => [`剧本/${name}.md`, text]));
  const { words } = await countDrama(
    {
      project: { createdAt: '2026-05-01T00:00:00Z' },
      files: new Map([...texts.keys()].map((path) => [path, 0])),
      read: async (path) => texts.get(path) ?? null,
      runCountsByDate: new Map(),
    },
    new Date(),
  );
  expect(words.total).toBe(total);
});

test('copies of reference books and files without a time tell nothing of a work', () => {
  const paths = ['拆书参考/河/人物.md', '正文/第1章.rtf', '正文/第1章.md'];
  expect(paths.map(isCounted)).toEqual([false, false, true]);
  const files = [Date.UTC(1980), Date.UTC(2026, 4, 1)].map((modifiedAt) => ({ modifiedAt }));
  expect(daysByOldestFile(files, '2026-05-03')).toEqual([{ source: '最早文件时间', days: 3 }]);
  expect(daysByOldestFile(files.slice(0, 1), '2026-05-03')).toEqual([]);
});

test('of several drafts and reviews the latest counts, and a work is as old as its oldest file', async () => {
  const day = Date.parse('2026-05-01T00:00:00Z');
  const files = {
    '剧本初稿/EP1.md': `${FIRST}\n慢慢走。`,
    '剧本/EP1.md': FIRST,
    '剧本/EP2.md': SECOND,
    '审稿/EP1.md': '拒绝',
    '审稿/EP1-二审.md': '通过',
    // The page of the episodes shows this one for the second, which so has no verdict yet.
    '审稿/EP2.md': '台词略长。',
    '审稿/第1-2集审稿.md': '第1集：退回\n第2集：通过',
    '审稿/全剧审稿报告.md': '通过',
  };
  const { words, developmentDays, drama } = await countDrama(
    {
      project: { createdAt: '2026-05-20T00:00:00Z' },
      files: new Map(Object.keys(files).map((path, at) => [path, day + at])),
      read: async (path) => new Map(Object.entries(files)).get(path) ?? null,
      runCountsByDate: new Map(),
    },
    new Date('2026-05-21T00:00:00Z'),
  );
  expect(words.total).toBe(18);
  expect(drama?.reviewed).toBe(1);
  expect(developmentDays).toEqual({ days: 2, alternates: [{ source: '最早文件时间', days: 21 }] });
});

test.each([
  [5, '审 0 · 交 5/5'],
  [6, '审 0 · 交 6'],
])('a drama with %i delivered files reads %s', async (count, status) => {
  const { stages } = await countDrama(
    {
      project: { createdAt: '2026-05-01T00:00:00Z' },
      files: new Map(Array.from({ length: count }, (_, at) => [`08-交付/${at}.md`, 0])),
      read: async () => '',
      runCountsByDate: new Map(),
    },
    new Date(),
  );
  expect(stages.at(-1)?.statusText).toBe(status);
});

test('a long instruction becomes one short line', () => {
  expect(toPromptLine(' 写\n\n第一章 ')).toBe('写 第一章');
  expect(toPromptLine('/builtin/create-skill 给每一章验稿')).toBe('给每一章验稿');
  expect(toPromptLine('字'.repeat(201))).toBe(`${'字'.repeat(200)}…`);
});
