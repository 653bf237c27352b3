import { expect, test } from 'vitest';
import {
  beijingDateOf,
  beijingDayNumber,
  beijingHourOf,
  countStreaks,
  developmentDays,
  listBeijingMonthDates,
  listHeatmapDates,
} from './calendar';
import { mapWithConcurrency } from './concurrency';
import { reachedMilestones, recordMilestones } from './milestones';
import {
  classifyProjectFile,
  countWords,
  createWordCounter,
  manuscriptWordsDelta,
} from './wordCounts';

test.each([
  ['第一章 开始。', 6],
  ['Hello, world', 11],
  ['## 标题', 4],
  ['他花了2024元，OK？', 12],
  ['　　缩进\r\n\t段落 \u00a0\u2003\u0085', 5],
  ['a　b\uFEFF', 2],
  ['😂👍🏽', 3],
  [' \n\t', 0],
])('%j has %i words', (text, words) => {
  expect(countWords(text)).toBe(words);
});

test('exactly the white space of the language counts as blank', () => {
  const characters = Array.from({ length: 0x10000 }, (_, unit) => String.fromCharCode(unit));
  const wrong = characters.filter(
    (character) => countWords(character) !== (/\s/.test(character) ? 0 : 1),
  );
  expect(wrong).toEqual([]);
});

test.each([
  ['第 12 回.md', 'manuscript'],
  ['草稿/第十二回 夜雨.txt', 'manuscript'],
  ['第一〇一章 夜雨.md', 'manuscript'],
  ['第一卷/楔子.md', 'manuscript'],
  ['第二部/01 夜雨.md', 'manuscript'],
  ['02-雾渡卷一/夜雨.md', 'manuscript'],
  ['上卷/07 小人物.md', 'manuscript'],
  ['001 夜雨.txt', 'manuscript'],
  ['1024 小人物.md', 'manuscript'],
  ['002 人物.md', 'settings'],
  ['003 第五卷大纲.md', 'settings'],
  ['2024 计划.md', 'other'],
  ['1 采访.md', 'other'],
  ['资料/001 采访.md', 'other'],
  ['第一卷/卷纲.md', 'settings'],
  ['第一卷/01 人物设定.md', 'settings'],
  ['第一卷/设定/01 势力.md', 'other'],
  ['第一卷 大纲/雾渡.md', 'other'],
  ['第三部分资料/采访.md', 'other'],
  ['席卷八荒/采访.md', 'other'],
  ['章纲/第0001章.md', 'settings'],
  ['正文/章纲/第1章.md', 'settings'],
  ['第1章 细纲.md', 'settings'],
  ['正文\\第1章.md', 'manuscript'],
  ['正文/第一卷/本卷大纲.md', 'settings'],
  ['正文/第3章 冲突.md', 'manuscript'],
  ['正文/第3章（小雨的冲突副本 2025-03-02）.md', 'other'],
  ['正文/第1章 (冲突副本).md', 'other'],
  ['第1章（小雨的衝突複本）.md', 'other'],
  ['正文/第3章（小雨的衝突複本 2025-03-02）.md', 'other'],
  ['正文/第12章 副本.md', 'manuscript'],
  ['正文/第12章 备份.md', 'manuscript'],
  ['正文/卷一/旧稿/第12章.md', 'other'],
  ['99-旧稿/正文/第1章.md', 'other'],
  ['正文/第12章（旧稿）.md', 'other'],
  ['审稿/第12章 审稿意见.md', 'other'],
  ['正文/第3章 冲突副本.md', 'manuscript'],
  ['正文/~$第5章.docx', 'other'],
  ['正文/第3章 (conflicted copy 2025-03-02).md', 'other'],
  ['正文/第3章.sync-conflict-20250302-101010-ABCDEFG.md', 'other'],
  ['正文/第3章-DESKTOP-7QK2A.md', 'other'],
  ['a/b/正文/x.md', 'manuscript'],
  ['设计库/世界观.md', 'settings'],
  ['世界觀.md', 'settings'],
  ['正文/章綱/第1章.md', 'settings'],
  ['novels/书名/细纲.md', 'settings'],
  ['.inkloom/scene.json', 'state'],
  ['novels/书名/.inkloom/x.md', 'other'],
  ['调研采风/采访.md', 'other'],
  ['skill-drafts/a/正文/第1章.md', 'other'],
])('%s is %s', (path, kind) => {
  expect(classifyProjectFile(path)).toBe(kind);
});

test('a run adds the words that it wrote and takes those that it deleted', () => {
  const delta = manuscriptWordsDelta([
    { path: '正文/第1章.md', previousContent: '三个字', nextContent: '如今五个字' },
    { path: '正文/第2章.md', previousContent: '两字' },
    { path: '正文/封面.png' },
    { path: 'README.md', nextContent: '不算' },
  ]);
  expect(delta).toBe(0);
});

test.each([
  [{ maxFiles: 2 }, [10, 5, 7], [true, true, false], 15],
  [{ maxCharacters: 20 }, [15, 10], [true, false], 25],
])('a count with the limit %j', (limits, offers, answers, words) => {
  const counter = createWordCounter(limits);
  expect(offers.map((offer) => counter.addWords(offer))).toEqual(answers);
  expect(counter.result()).toEqual({ files: offers.length, counted: 2, words, truncated: true });
});

test('the day changes at midnight in UTC+8', () => {
  expect(beijingDateOf('2024-01-31T15:59:59.999Z')).toBe('2024-01-31');
  expect(beijingDateOf('2024-01-31T16:00:00.000Z')).toBe('2024-02-01');
  expect(beijingHourOf('2024-01-31T16:00:00.000Z')).toBe(0);
  expect([beijingDateOf('never'), beijingHourOf('never')]).toEqual(['', -1]);
});

test('the heat map has thirty weeks, from a Sunday to the end of the month', () => {
  const dates = listHeatmapDates('2026-05-06');
  expect([dates[0], dates.at(-1)]).toEqual(['2025-10-12', '2026-05-31']);
  expect(dates.indexOf('2026-05-03')).toBe(29 * 7);
});

test('months and development days', () => {
  expect(listBeijingMonthDates('2024-02-10').at(-1)).toBe('2024-02-29');
  expect(listBeijingMonthDates('2023-02-10')).toHaveLength(28);
  expect([listBeijingMonthDates('never'), listBeijingMonthDates('2024-13-01')]).toEqual([[], []]);
  expect(developmentDays('2024-03-01T00:00:00+08:00', '2024-03-10')).toBe(10);
  expect(developmentDays('2024-03-01T00:00:00+08:00', '2024-02-10')).toBe(1);
  expect(developmentDays('never')).toBe(1);
  expect(beijingDayNumber('2024-1-x')).toBeNaN();
});

test.each([
  [['2024-05-01', '2024-05-02', '2024-05-02', '2024-05-05'], 1, 2],
  [['2024-02-29', '2024-03-01', '2024-02-28'], 3, 3],
  [['', 'never'], 0, 0],
])('the streaks of %j', (dates, current, longest) => {
  expect(countStreaks(dates)).toEqual({ current, longest });
});

test('a milestone keeps its first day', () => {
  const reached = reachedMilestones({ chapters: 149, words: 100_000, volumes: 0 });
  expect(reached.map(({ label }) => label)).toEqual([
    '满 50 章',
    '满 100 章',
    '满 5 万字',
    '满 10 万字',
  ]);
  const old = { kind: 'chapters' as const, label: '满 50 章', date: '2024-01-01' };
  const { milestones, added } = recordMilestones([old], reached, '2024-06-01');
  expect(milestones[0]).toBe(old);
  expect(added.map(({ label }) => label)).toEqual(['满 100 章', '满 5 万字', '满 10 万字']);
});

test('a limited number of tasks runs at once, and the results keep their order', async () => {
  let running = 0;
  let most = 0;
  const results = await mapWithConcurrency([5, 1, 3, 2, 4], 2, async (ms) => {
    most = Math.max(most, ++running);
    await new Promise((resolve) => setTimeout(resolve, ms));
    running--;
    return ms * 2;
  });
  expect(results).toEqual([10, 2, 6, 4, 8]);
  expect(most).toBe(2);
});
