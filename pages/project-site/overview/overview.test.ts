import { expect, test } from 'vitest';
import { inTitleMarks } from '../../../lib/archive/bookTitle';
import type { HeatmapDay, OverviewStage } from '../../../shared/records/facts';
import { buildHeatmapModel, heatCellLabel, heatCellTitle, heatmapWeeksFor } from './heatmap';
import {
  currentStageIndex,
  groupTodos,
  heroFieldValue,
  idleNoticeText,
  pairOverviewSections,
  stagesNote,
  updateDays,
} from './overviewRules';

const day = (date: string, runs = 0): HeatmapDay => ({ date, runs, words: 0, settingsOnly: false });
/** A Wednesday. */
const today = '2026-03-11';

test('the heat map ends with today, and its weeks begin on Sundays', () => {
  const days = [
    day('2026-03-08', 5),
    day('2026-03-11', 1),
    day('2026-03-11', 3),
    day('gestern', 9),
  ];
  const { columns, dayCount, runDays } = buildHeatmapModel(days, { today });
  const last = columns.at(-1);
  expect([columns.length, dayCount, runDays]).toEqual([9, 8 * 7 + 4, 2]);
  expect(last?.cells.map((cell) => cell?.level)).toEqual([
    4,
    0,
    0,
    3,
    undefined,
    undefined,
    undefined,
  ]);
  expect(
    columns.filter(({ month }) => month).map(({ month, firstDate }) => [month, firstDate]),
  ).toEqual([
    ['2 月', '2026-02-01'],
    ['3 月', '2026-03-01'],
  ]);
  const cell = last?.cells[3];
  expect(cell && [heatCellTitle(cell), heatCellLabel(cell)]).toEqual([
    '03-11\u30003 轮对话',
    '3 月 11 日，3 轮对话',
  ]);
});

test('looking back goes four weeks at a time, and ends where the facts end', () => {
  const firstOn = (page: number, earliest: string) => {
    const model = buildHeatmapModel([day(earliest)], { today, page });
    return [model.columns[0]?.firstDate, model.canGoOlder, model.canGoNewer];
  };
  expect(firstOn(0, '2026-03-02')).toEqual(['2026-01-11', false, false]);
  expect(firstOn(0, '2025-12-03')).toEqual(['2026-01-11', true, false]);
  expect(firstOn(1, '2025-12-03')).toEqual(['2025-12-14', true, true]);
  expect(firstOn(2, '2025-12-03')).toEqual(['2025-11-30', false, true]);
});

test.each([
  [0, 9],
  [Number.NaN, 9],
  [400, 22],
  [800, 30],
])('%d pixels hold %d weeks', (width, weeks) => {
  expect(heatmapWeeksFor(width)).toBe(weeks);
});

test.each([
  [
    ['hero', 'todos', 'rhythm', 'changes'],
    ['hero', 'todos rhythm', 'changes'],
  ],
  [
    ['rhythm', 'todos', 'hero'],
    ['rhythm todos', 'hero'],
  ],
  [
    ['todos', 'changes', 'rhythm'],
    ['todos', 'changes', 'rhythm'],
  ],
])('the sections %j stand in the rows %j', (ids, rows) => {
  const paired = pairOverviewSections(ids.map((id) => ({ id })));
  expect(paired.map((row) => row.map(({ id }) => id).join(' '))).toEqual(rows);
});

const stages = ['创意', '世界观', '正文'].map(
  (label, index) => ({ label, started: index < 2 }) as OverviewStage,
);
test.each([
  [undefined, 1, '创意 → 世界观 → 正文'],
  [{ value: '连载', stage: ' 正文 ' }, 2, '当前阶段 连载 · 创意 → 世界观 → 正文'],
  [{ value: '', stage: '修订' }, 1, '创意 → 世界观 → 正文'],
])('in the phase %j the work is at stage %d', (phase, index, note) => {
  expect([currentStageIndex(stages, phase), stagesNote(stages, phase)]).toEqual([index, note]);
});

test('to-dos of the last conversation come first, and send all that they mean', () => {
  const long = '很'.repeat(40);
  const todos = [
    { label: '长期', scope: 'long' as const },
    { label: long },
    { label: '乙', prompt: ' 写乙 ' },
    { label: '丙', scope: 'short' as const },
  ];
  const grouped = groupTodos(todos, 3);
  expect(grouped.short.map(({ prompt }) => prompt)).toEqual([long, '写乙', '丙']);
  expect(grouped.short[0]?.label).toBe(`${'很'.repeat(30)}…`);
  expect([grouped.long, grouped.hidden]).toEqual([[], 1]);
});

test('a work is as old as its oldest trace, and a pause is told after a week', () => {
  const alternates = [{ source: '状态.md', days: 71 }];
  const daysWith = (streak: number) =>
    updateDays({
      developmentDays: { days: 3, alternates },
      days: { active: 0, streak, longestStreak: streak },
    });
  expect([daysWith(2), daysWith(80)]).toEqual([71, 80]);
  expect([6, 7.9, undefined].map(idleNoticeText)).toEqual(['', '距上次写作 7 天', '']);
});

test('a title brings no marks of its own, since it is shown between some', () => {
  const shown = ['《雾渡》', '雾渡', '《雾渡》续'].map((name) =>
    heroFieldValue('name', { name }, { storyFields: [] }),
  );
  expect(shown).toEqual(['雾渡', '雾渡', '《雾渡》续']);
  expect(shown.map(inTitleMarks)).toEqual(['《雾渡》', '《雾渡》', '《雾渡》续']);
});
