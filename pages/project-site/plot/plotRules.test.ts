import { expect, test } from 'vitest';
import {
  foreshadowRecordFor,
  foreshadowRows,
  linesOf,
  type Plot,
  plotDetail,
  volumeTitle,
} from './plotRules';

const plot: Plot = {
  volumes: [
    {
      id: 'v1',
      title: '第一卷',
      subtitle: '雾起',
      foreshadows: ['伞（第 3 章）'],
      acts: [{ id: 'a1', title: '接桨' }, { id: 'a2' }],
    },
  ],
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

test('a hint is as its record has it, and else as its line says', () => {
  const states = line?.fores?.map((row) => foreshadowRecordFor(row, plot.foreshadows).state);
  expect(states).toEqual(['overdue', 'overdue', 'planned']);
  const row = {
    id: 'f1',
    title: '蜡烛',
    inChapter: '第 3 章',
    outChapter: '第 18 章',
    overdue: true,
  };
  const record = { id: 'f1', title: '蜡烛', outChapter: '第 40 章', state: 'progress' } as const;
  expect(foreshadowRecordFor(row, [record])).toEqual({ ...record, inChapter: '第 3 章' });
});

test('what the agent has recorded without the right ids shows all the same', () => {
  const volumes = [
    { id: 'vol1', title: '卷1' },
    { id: 'vol2', title: '卷2' },
  ];
  const lines = ['vol1', '卷2', '旧卷'].map((volumeId) => ({
    id: volumeId,
    volumeId,
    name: volumeId,
  }));
  const shown = volumes.map((volume) =>
    linesOf(volume, { volumes, lines }).map(({ entry }) => entry.name),
  );
  expect(shown).toEqual([
    ['vol1', '旧卷'],
    ['卷2', '旧卷'],
  ]);
  const records = [
    { id: 'f1', title: '蜡烛', line: '父亲' },
    { title: '船票', line: '父亲' },
    { title: '灯', line: '母亲' },
  ];
  const titles = line && foreshadowRows(line, records).map(({ entry }) => entry.title);
  expect(titles).toEqual(['蜡烛', '伞', '伞', '船票']);
});

test.each([
  [
    { kind: 'volume', id: 'v1' },
    { title: '第一卷 · 雾起', volume: { foreshadows: ['伞（第 3 章）', '更夫的半截蜡烛'] } },
  ],
  [{ kind: 'act', volumeId: 'v1', key: 'a1' }, { title: '接桨' }],
  [{ kind: 'act', volumeId: 'v1', key: 'a2' }, { title: '幕2' }],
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
