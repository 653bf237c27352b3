import { expect, test } from 'vitest';
import { isForeshadowOverdue, type Plot, plotDetail, volumeTitle } from './plotRules';

const plot: Plot = {
  volumes: [{ id: 'v1', title: '第一卷', subtitle: '雾起', acts: [{ id: 'a1', title: '接桨' }] }],
  lines: [
    {
      id: 'l1',
      volumeId: 'v1',
      name: '父亲',
      fores: [
        { id: 'f1', title: '蜡烛' },
        { title: '伞', inChapter: '第 3 章', overdue: true },
        { title: '伞', inChapter: '第 9 章' },
      ],
    },
  ],
  foreshadows: [{ id: 'f1', title: '更夫的半截蜡烛', state: 'overdue', content: '半截。' }],
};
const [line] = plot.lines ?? [];

test('a hint is overdue when its line says so, or its record', () => {
  expect(line?.fores?.map((row) => isForeshadowOverdue(row, plot.foreshadows))).toEqual([
    true,
    true,
    false,
  ]);
});

test.each([
  [{ kind: 'volume', id: 'v1' }, { title: '第一卷 · 雾起' }],
  [{ kind: 'act', volumeId: 'v1', key: 'a1' }, { title: '接桨' }],
  [
    { kind: 'foreshadow', lineKey: 'l1', key: 'f1' },
    { title: '伏笔 · 更夫的半截蜡烛', foreshadow: { content: '半截。' } },
  ],
  [{ kind: 'foreshadow', lineKey: 'l1', key: '伞' }, { foreshadow: { state: 'overdue' } }],
  [
    { kind: 'foreshadow', lineKey: 'l1', key: '伞\n2' },
    { foreshadow: { state: 'planned', inChapter: '第 9 章' } },
  ],
] as const)('the drawer of %j says what the archive has now', (target, detail) => {
  expect(plotDetail(plot, target)).toMatchObject(detail);
  expect(plotDetail({}, target)).toBeUndefined();
});

test('a volume without a subtitle is its title', () => {
  expect(volumeTitle({ id: 'v2', title: '卷二' })).toBe('卷二');
});
