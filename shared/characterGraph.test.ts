import { expect, test } from 'vitest';
import { buildCharacterVisuals } from './characterGraph';

const people = (kind: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({ name: `${kind}${index + 1}`, kind }));

test('the lead stands in the middle, and relations with the lead name the edges', () => {
  const { graph } = buildCharacterVisuals([
    {
      name: '甲',
      kind: 'lead',
      relations: [
        { target: '乙', type: '乙说了算' },
        { target: '丙', type: '债主', status: 'canon' },
      ],
    },
    { name: '乙', relations: [{ target: '甲', type: '师徒' }] },
    { name: '丙', kind: 'villain', status: 'idea' },
  ]);
  expect(graph.radial).toEqual({
    nodes: [
      { id: '甲', x: 415, y: 292, w: 150, h: 56, kind: 'lead' },
      { id: '乙', x: 82, y: 297, w: 110, h: 46, kind: 'support' },
      { id: '丙', x: 700, y: 297, w: 110, h: 46, kind: 'villain' },
    ],
    edges: [
      { from: '甲', to: '乙', type: '师徒', label: '师徒', status: 'canon', x: 304, y: 320 },
      { from: '甲', to: '丙', type: '债主', label: '债主', status: 'canon', x: 633, y: 320 },
    ],
  });
});

test('long columns are balanced and start near the top', () => {
  const column = (roles: readonly unknown[], x: number) =>
    buildCharacterVisuals(roles).graph.radial.nodes.filter((node) => node.x === x);
  const uneven = [...people('lead', 1), ...people('support', 1), ...people('villain', 5)];
  expect(column(uneven, 82).map(({ id }) => id)).toEqual(['support1', 'villain5', 'villain4']);
  expect(column(uneven, 700).map(({ y }) => y)).toEqual([227, 297, 367]);
  const many = [...people('lead', 1), ...people('support', 21)];
  expect(column(many, 82)).toMatchObject({ 0: { y: 8 }, 10: { y: 628 } });
});

test('factions have a box each, and one edge for each kind of relation between two', () => {
  const { palette, graph } = buildCharacterVisuals(
    [
      { name: '甲', relations: [{ target: '乙', type: '敌' }, { target: '丁' }] },
      {
        name: '乙',
        relations: [
          { target: '甲', type: '敌' },
          { target: '甲', type: '友' },
        ],
      },
      { name: '丙' },
      { name: '丁' },
      null,
    ],
    [
      { key: 'a', members: ['甲', '丙', '丁'] },
      { key: 'none', members: ['无人'] },
      { key: 'b', members: ['丙', '乙'] },
    ],
  );
  expect(palette.map(({ key }) => key).slice(0, 4)).toEqual(['a', 'none', 'b', 'slot-4']);
  expect(graph.group).toEqual({
    factions: [
      { key: 'a', x: 40, y: 40, w: 280, h: 120 },
      { key: 'b', x: 350, y: 40, w: 280, h: 78 },
    ],
    edges: [
      { from: 'a', to: 'b', label: '敌', x: 335, y: 90 },
      { from: 'b', to: 'a', label: '友', x: 335, y: 90 },
    ],
  });
  expect(graph.radial.edges).toContainEqual({ from: '丙', to: '丁', x: 137, y: 320 });
});

test('nobody and nothing still has eight free colours', () => {
  const { palette, graph } = buildCharacterVisuals();
  expect(palette.filter(({ occupied }) => !occupied)).toHaveLength(8);
  expect(graph).toEqual({
    radial: { nodes: [], edges: [] },
    group: { factions: [], edges: [] },
  });
});
