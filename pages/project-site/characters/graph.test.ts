import { expect, test } from 'vitest';
import { type Box, buildCharacterVisuals } from '../../../shared/characterGraph';
import type { ArchiveRole, RoleFaction } from '../../../shared/records/archive';
import { type Characters, drawGraph, edgePath, type GraphMode } from './graphDrawing';

const withVisuals = (roles: readonly ArchiveRole[], factions: readonly RoleFaction[] = []) =>
  ({ roles, factions, ...buildCharacterVisuals(roles, factions) }) satisfies Characters;

const draw = (characters: Characters, mode: GraphMode) => {
  const drawing = drawGraph(characters, mode);
  if (!drawing) throw new Error('Nobody is drawn.');
  return drawing;
};

const isOver = (a: Box, b: Box) =>
  a.x < b.x + b.w && b.x < a.x + a.w && a.y < b.y + b.h && b.y < a.y + a.h;

const crowd = (count: number) =>
  Array.from({ length: count }, (_, index): ArchiveRole => ({ name: `路人${index + 1}` }));

test.each([1, 2, 21, 80, 300])(
  'all of %i people have a card of their own within the view',
  (count) => {
    const roles = crowd(count);
    const factions = [
      { key: 'a', members: roles.slice(0, count / 2).map(({ name }) => name) },
      { key: 'b', members: roles.slice(count / 3, count / 2).map(({ name }) => name) },
    ];
    for (const mode of ['radial', 'group'] as const) {
      const { height, people, factions: boxes } = draw(withVisuals(roles, factions), mode);
      const cards = [...people, ...boxes.flatMap((faction) => faction.people)];
      expect(new Set(cards.map(({ key }) => key))).toEqual(new Set(roles.map(({ name }) => name)));
      expect(cards).toHaveLength(count);
      expect(cards.every(({ box }) => box.y + box.h < height)).toBe(true);
      expect(
        cards.some((one) => cards.some((two) => one !== two && isOver(one.box, two.box))),
      ).toBe(false);
    }
  },
);

test('a person belongs to the first faction that names them, and who is in none stands apart', () => {
  const roles: ArchiveRole[] = [{ name: '闻苇', kind: 'lead' }, { name: '晏' }, { name: '闻渡' }];
  const characters = withVisuals(roles, [
    { key: 'ferry', label: '渡口人家', members: ['闻苇', '没有这个人'] },
    { key: 'river', members: ['闻苇', '晏'] },
  ]);
  expect(draw(characters, 'group').factions).toMatchObject([
    { title: '渡口人家 · 1 人', color: 'var(--ps-faction-1)', people: [{ name: '闻苇' }] },
    { title: 'river · 1 人', color: 'var(--ps-faction-2)', people: [{ name: '晏' }] },
    { title: '构思 · 未归类 · 1 人', color: 'var(--ps-faction-5)', people: [{ name: '闻渡' }] },
  ]);
  expect(draw(characters, 'radial').people).toMatchObject([
    { label: '闻苇 主角', color: 'var(--ps-faction-1)' },
    { label: '晏 配角', color: 'var(--ps-faction-2)' },
    { label: '闻渡 配角', color: undefined },
  ]);
  expect(draw({ ...characters, palette: [] }, 'group').factions[0]?.color).toBeUndefined();
});

test('of two people with one name each card opens its own', () => {
  const roles: ArchiveRole[] = [
    { name: '小翠', kind: 'villain' },
    { name: '闻苇', kind: 'lead' },
    { name: '小翠', kind: 'support' },
  ];
  const { people } = draw(withVisuals(roles), 'radial');
  expect(people.map(({ name, kind }) => [name, kind])).toEqual([
    ['闻苇', 'lead'],
    ['小翠', 'support'],
    ['小翠', 'villain'],
  ]);
  expect(new Set(people.map(({ key }) => key)).size).toBe(3);
  expect(people[2]?.key).toBe('小翠');
});

test('who came after the graph was stored is drawn all the same', () => {
  const { graph } = withVisuals(crowd(2));
  expect(draw({ roles: crowd(3), graph }, 'radial').people).toHaveLength(3);
  expect(draw({ roles: crowd(1), graph }, 'radial').people).toHaveLength(1);
  const empty = { radial: { nodes: [], edges: [] }, group: graph.group };
  expect(drawGraph({ roles: crowd(2), graph: empty }, 'group')).toBeNull();
  expect(drawGraph({}, 'radial')).toBeNull();
});

test.each([
  ['a column runs straight', { x: 0, y: 0 }, { x: 8, y: 100 }, 'M10 10V100'],
  ['from below as from above', { x: 8, y: 100 }, { x: 0, y: 0 }, 'M10 10V100'],
  ['beside it curves', { x: 0, y: 0 }, { x: 120, y: 100 }, 'M20 5C65 5 75 105 120 105'],
])('an edge: %s', (_, from, to, path) => {
  expect(edgePath({ ...from, w: 20, h: 10 }, { ...to, w: 20, h: 10 })).toBe(path);
});

test.each([
  [4, 5],
  [9, 15],
])(
  'of the ties among %i factions %i and more are named, and no name hides another',
  (count, named) => {
    const names = Array.from({ length: count }, (_, index) => `第${index}家`);
    const roles = names.map(
      (name): ArchiveRole => ({
        name,
        relations: names.flatMap((target) => [
          { target, type: '师徒' },
          { target, type: '欠他一条命' },
        ]),
      }),
    );
    const factions = names.map((name) => ({ key: name, members: [name] }));
    const drawing = draw(withVisuals(roles, factions), 'group');
    expect(drawing.labels.length).toBeGreaterThanOrEqual(named);
    expect(drawing.labels.every(({ text }) => text.startsWith('师徒'))).toBe(true);
    const boxes = [...drawing.factions, ...drawing.labels].map(({ box }) => box);
    expect(boxes.some((one) => boxes.some((two) => one !== two && isOver(one, two)))).toBe(false);
  },
);
