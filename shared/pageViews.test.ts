import { expect, test } from 'vitest';
import {
  capListItems,
  clampText,
  DEFAULT_DOMAIN_VIEW,
  normalizeDomainView,
  resolveOverviewViewSections,
} from './pageViews';

test.each([
  [
    'the first entry of an id counts',
    [
      { id: 'todos', limit: 2.9 },
      { id: 'todos', limit: 3 },
    ],
    [{ id: 'todos', limit: 2 }],
  ],
  ['a limit out of range is dropped', [{ id: 'todos', limit: 51 }], [{ id: 'todos' }]],
  ['50.9 is still 50', [{ id: 'changes', limit: 50.9 }], [{ id: 'changes', limit: 50 }]],
  [
    'only lists have limits, only the hero fields',
    [{ id: 'rhythm', limit: 3, fields: ['name'] }],
    [{ id: 'rhythm' }],
  ],
  [
    'hero fields are distinct and known',
    [{ id: 'hero', fields: ['genre', 'genre', 'x'] }],
    [{ id: 'hero', fields: ['genre'] }],
  ],
])('%s', (_what, sections, cleaned) => {
  const view = { overview: { sections: [null, { id: 'desk' }, ...sections] }, extra: { sections } };
  expect(normalizeDomainView(view)).toEqual({ overview: { sections: cleaned } });
});

test('a view with nothing valid is none', () => {
  expect([
    normalizeDomainView([]),
    normalizeDomainView({ plot: { sections: [{ id: 'x' }] } }),
  ]).toEqual([undefined, undefined]);
  expect(normalizeDomainView(DEFAULT_DOMAIN_VIEW)).toEqual(DEFAULT_DOMAIN_VIEW);
});

test('a page always shows all of its sections', () => {
  const view = { overview: { sections: [{ id: 'changes' }, { id: 'hero' }] } };
  expect(resolveOverviewViewSections(view)).toEqual([
    { id: 'changes' },
    { id: 'hero', fields: ['name', 'storyLine', 'genre'] },
    { id: 'stages' },
    { id: 'todos', limit: 4 },
    { id: 'rhythm' },
  ]);
  expect(resolveOverviewViewSections(undefined)).toEqual(DEFAULT_DOMAIN_VIEW.overview.sections);
});

test.each([
  ['todos', 10, 4],
  ['todos', 2, 2],
  ['todos', 0.5, 4],
  ['todos', undefined, 4],
  ['others', 9, 5],
])('of ten %s with the limit %s, %i are shown', (id, requested, shown) => {
  const { items, hidden } = capListItems(Array(10).fill(0), id, requested);
  expect([items.length, hidden]).toEqual([shown, 10 - shown]);
});

test('a shortened text ends with an ellipsis and splits no character', () => {
  expect(['一二三四五', '𠮷𠮷𠮷𠮷', '一二三', undefined].map((text) => clampText(text, 3))).toEqual(
    ['一二三…', '𠮷𠮷𠮷…', '一二三', ''],
  );
});
