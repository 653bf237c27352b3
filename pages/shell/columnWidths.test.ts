import { expect, test } from 'vitest';
import { type ColumnState, columnsFor, draggedWidth } from './columnWidths';

const state: ColumnState = {
  windowWidth: 1360,
  sidebarWidth: 220,
  panelWidth: 560,
  isSidebarCollapsed: false,
  isPanelCollapsed: false,
  isPreviewMaximized: false,
};

test.each<[string, Partial<ColumnState>, ReturnType<typeof columnsFor>]>([
  ['the stored widths', {}, { sidebar: 220, panel: 560 }],
  ['a narrow window shows less panel', { windowWidth: 1120 }, { sidebar: 220, panel: 470 }],
  [
    'but never less than its least width',
    { windowWidth: 1120, sidebarWidth: 360 },
    { sidebar: 360, panel: 380 },
  ],
  ['a collapsed panel', { isPanelCollapsed: true }, { sidebar: 220, panel: 0 }],
  ['a maximized one', { isPreviewMaximized: true }, { sidebar: 220, panel: 1140 }],
  ['an enlarged window shows one of both', { windowWidth: 640 }, { sidebar: 220, panel: 420 }],
  [
    'a collapsed one cannot be maximized',
    { isPanelCollapsed: true, isPreviewMaximized: true },
    { sidebar: 220, panel: 0 },
  ],
])('%s', (_name, change, columns) => {
  expect(columnsFor({ ...state, ...change })).toEqual(columns);
});

test.each([
  ['sidebar', 500, 1360, 360],
  ['sidebar', 500, 1120, 310],
  ['sidebar', 20, 1120, 240],
  ['sidebar', -500, 1360, 180],
  ['panel', -500, 1900, 880],
  ['panel', -500, 1360, 710],
  ['panel', 500, 1360, 380],
  ['panel', 10, 1120, 460],
  ['panel', -500, 900, 380],
] as const)(
  'dragging the %s by %i in a window of %i gives %i',
  (column, by, windowWidth, width) => {
    expect(draggedWidth(column, { ...state, windowWidth }, by)).toBe(width);
  },
);
