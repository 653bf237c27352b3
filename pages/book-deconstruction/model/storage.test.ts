/*
 * Checks that stored values survive a round trip and that damaged ones are dropped or mended. Each
 * test writes through `store` or `keepAssetOrder` and reads back through the matching reader, over
 * a map that stands in for the browser's storage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  keepAssetOrder,
  readAssetOrder,
  readStoredBooks,
  readStoredDraft,
  readStoredImports,
  readStoredRecords,
  readWidths,
  store,
} from './storage';

// A new map for each test, so nothing stored in one is seen by the next. Absent keys give null, as
// the browser's own storage does.
beforeEach(() => {
  const entries = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => entries.set(key, text),
  };
  vi.stubGlobal('window', { localStorage });
});
afterEach(() => vi.unstubAllGlobals());

test('what was stored is read as far as it is whole', () => {
  store('imports', [{ id: 'a', filePaths: [] }, { id: 'b' }, null]);
  expect(readStoredImports()).toHaveLength(1);
  store('widths', { list: 500, outcome: 'x' });
  expect(readWidths()).toEqual({ list: 320, outcome: 300 });
  store('books', [
    { id: 'a', title: '雾', assets: [{ assetId: '一', fileName: '一.卷.txt' }], cleaning: {} },
    { id: 'b', title: '灯', assets: [{ assetId: '一', fileName: '一.txt' }, { assetId: '二' }] },
  ]);
  // Book b is dropped whole because one of its volumes has no file name.
  expect(readStoredBooks()).toMatchObject([{ id: 'a', assets: [{ volumeName: '一.卷' }] }]);
  store('records', [
    { id: 'r', bookId: 'a', status: 'failed', scope: { chapterCount: 61 } },
    { id: 'x' },
  ]);
  // No batch count was stored, so 61 chapters give 3 batches of up to 30, and a status other than
  // 'stopped' is read as completed.
  expect(readStoredRecords()).toMatchObject([
    { status: 'completed', totalBatches: 3, completedBatches: 3, volumeLabels: ['全书'] },
  ]);
});

test.each([
  ['without a confirmed range', { rangeConfirmed: false, taskId: 'r' }],
  ['that was never started', { rangeConfirmed: true, taskId: null }],
])('a run %s is none', (_name, change) => {
  store('draft', { step: 'running', progress: 40, focus: ['世界观', 'x', '世界观'], ...change });
  expect(readStoredDraft()).toMatchObject({
    step: 'setup',
    taskId: null,
    progress: 0,
    focus: ['世界观'],
  });
});

test('the order of volumes is kept for each book', () => {
  // 坏 holds a number among its paths, so its whole order is dropped, not just that entry.
  store('assetOrder', { 坏: ['a', 1], 灯: ['b'] });
  keepAssetOrder('雾', ['c', 'a']);
  keepAssetOrder('灯');
  expect(readAssetOrder()).toEqual({ 雾: ['c', 'a'] });
});
