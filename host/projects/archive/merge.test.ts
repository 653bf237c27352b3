import { expect, test } from 'vitest';
import { mergeDomainArchive, mergeSkeleton } from './merge';

test.each([
  ['', '标题', '标题'],
  [0, 5, 0],
  [false, true, false],
  [null, 5, 5],
  ['文', { a: 1 }, '文'],
  [[], [1], [1]],
  [[1], '文', [1]],
  [
    { a: 1, b: null },
    { a: 2, b: 3, c: 4 },
    { a: 1, b: 3, c: 4 },
  ],
  [
    [{ id: 'vol1', title: '卷1' }, { note: 'x' }],
    [{ id: 'vol1', goal: 'g' }, { id: 'vol1', goal: 'h' }, { id: 'vol2' }],
    [{ id: 'vol1', title: '卷1', goal: 'g' }, { note: 'x' }],
  ],
  [[{ number: 15, title: '' }], [{ number: '15', title: '章' }], [{ number: 15, title: '章' }]],
])('%j filled from %j is %j', (base, incoming, merged) => {
  expect(mergeSkeleton<unknown>(base, incoming)).toEqual(merged);
});

test('an empty text can be kept', () => {
  expect(mergeSkeleton('', '标题', { fillEmpty: false })).toBe('');
});

const source = (file: string) => ({ file, heading: '' });

test('the agent arranges rules, people and volumes, and what it leaves out stays', () => {
  const base = {
    settings: {
      rules: [{ title: '甲', note: '注', source: source('a.md') }],
      map: { summary: '图' },
    },
    characters: { roles: [{ name: '洛恩', title: '剑客' }, { name: '薇拉' }] },
    plot: { volumes: [{ id: 'vol1', title: '卷1', acts: [{ id: 'a' }] }, { id: 'vol2' }] },
  };
  const merged = mergeDomainArchive(base, {
    settings: {
      rules: [
        { title: '乙', source: source('设计库/世界历史.md') },
        { id: 'r1', title: '甲' },
      ],
      map: { summary: '新图', state: 'has' },
    },
    characters: { roles: [{ name: '卡恩' }, { name: '洛恩', kind: 'lead' }] },
    plot: { volumes: [{ id: 'vol1', subtitle: '灯灭' }] },
  });
  expect(merged).toMatchObject({
    settings: {
      rules: [{ id: 'r1', title: '甲', note: '注', source: source('a.md') }],
      map: { summary: '图', state: 'has' },
    },
    plot: {
      volumes: [
        { id: 'vol1', subtitle: '灯灭', title: '卷1', acts: [{ id: 'a' }] },
        { id: 'vol2' },
      ],
    },
  });
  expect(merged.characters?.roles).toEqual([
    { name: '卡恩' },
    { name: '洛恩', kind: 'lead', title: '剑客' },
    { name: '薇拉' },
  ]);
  expect(merged.characters?.graph?.radial.nodes).toHaveLength(3);
});

test('a volume with an id of its own is new, whatever its number', () => {
  const base = { plot: { volumes: [{ id: 'vol1', title: '卷一', enemy: '船帮' }] } };
  const volumes = [
    { id: 'vol2', title: '卷一' },
    { id: 'vol1', title: '卷二' },
  ];
  const merged = mergeDomainArchive(base, { plot: { volumes } });
  expect(merged.plot?.volumes).toEqual([volumes[0], { ...volumes[1], enemy: '船帮' }]);
});

test('the graph stays until the agent has spoken of people', () => {
  const base = { characters: { roles: [{ name: '洛恩' }], palette: [] } };
  expect(mergeDomainArchive(base, { plot: { lines: [] } }).characters).toEqual(base.characters);
});
