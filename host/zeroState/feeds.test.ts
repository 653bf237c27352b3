import { expect, test, vi } from 'vitest';
import { booksFrom, searchQuery } from '../library/searchBooks';
import { promptShortcutsFrom } from '../promptShortcuts/shortcutRecords';
import { dramaPitchFrom } from './dramaPitch';
import { getZeroStateExamples, getZeroStateLabels } from './zeroState';

test.each([
  [0, '6'],
  [-3, '1'],
  [25, '10'],
  [Number.NaN, '6'],
])('a limit of %s asks for %s books', (limit, perPage) => {
  expect(searchQuery('  ', limit)).toEqual({ perPage });
});

test('books keep the order of the site, one for each title', () => {
  expect(searchQuery(` ${'雾'.repeat(50)}`).q).toBe('雾'.repeat(40));
  const books = booksFrom({
    items: [
      { id: 'b7', title: ' 北岭旧案 ', platform: 'qimao', reader_count: '32000' },
      { id: 9, title: '北岭旧案' },
      { id: 9, title: '星港', platform: 'zongheng' },
      { id: 'x' },
    ],
  });
  expect(books).toEqual([
    { id: 'b7', title: '北岭旧案', category: '', platform: '七猫', readerCount: 32_000 },
    { id: '', title: '星港', category: '', platform: 'zongheng', readerCount: 0 },
  ]);
});

test('shortcuts: what cannot be used is left out, the rest is put in order', () => {
  const shortcuts = promptShortcutsFrom({
    prompt_shortcuts: [
      { title: '润色', prompt_text: '润色这一段', page_type: 2 },
      { title: '续写', prompt: '接着写', page: 1, kind: 'Category', sort_order: 2 },
      { title: '开头', prompt: '写开头', page: 1, target: 'web' },
      { title: '停用', prompt: 'x', page: 1, is_enabled: 0 },
      { title: '别的页', prompt: 'x', page: 3 },
      { prompt: '没有名字', page: 1 },
    ],
    guide: [
      { id: 'g1', title: '找灵感', items: [{ title: '志怪', prompt: '写一个志怪开头' }] },
      { id: 'g2', title: '空的', items: [{ title: '没有提示词' }] },
    ],
  });
  expect(shortcuts.map(({ id, kind, parentId }) => [id, kind, parentId])).toEqual([
    ['g1', 'category', undefined],
    ['0:志怪', 'suggestion', 'g1'],
    ['1:开头', 'suggestion', undefined],
    ['1:续写', 'suggestion', undefined],
    ['2:润色', 'suggestion', undefined],
  ]);
});

test('pitches need a whole number as id, the rest has defaults', () => {
  const list = dramaPitchFrom({ items: [{ id: '7', pay: ' ' }, { id: 7.5 }, {}] });
  expect(list.items).toMatchObject([{ id: 7, pay: '价格面议', status: '在招' }]);
});

test('only the examples fail, and nothing is asked for an unknown task', async () => {
  const fetching = vi
    .spyOn(globalThis, 'fetch')
    .mockResolvedValue(new Response('', { status: 500 }));
  expect(await getZeroStateExamples('novel', 'nap' as 'daily')).toMatchObject({ examples: [] });
  expect(fetching).not.toHaveBeenCalled();
  await expect(getZeroStateExamples('novel', 'daily')).rejects.toThrow('零态案例请求失败（500）');
  expect(await getZeroStateLabels('novel')).toEqual({ labels: {} });
  fetching.mockRestore();
});
