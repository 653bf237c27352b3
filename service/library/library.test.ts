import { expect, test } from 'vitest';
import type { RankBookPage, RankFacets } from '../../shared/records/rankedBook';
import { shelf } from './books';
import { coverOf } from './cover';
import { rankRoutes, skeletonRoutes } from './routes';

const books = async (query: string) =>
  (await (await rankRoutes.request(`/books?${query}`)).json()) as RankBookPage;

test('the shelf is narrowed by everything that is asked for, and read page by page', async () => {
  const all = await books('page=1');
  const last = await books(`page=${Math.ceil(all.total / all.perPage)}`);
  expect(all.items).toHaveLength(all.perPage);
  expect(last.items.at(-1)?.rankNo).toBe(all.total);

  const { categories } = (await (await rankRoutes.request('/facets')).json()) as RankFacets;
  expect(categories.reduce((total, { count }) => total + count, 0)).toBe(all.total);
  const [{ channel, value, count } = { channel: '', value: '', count: 0 }] = categories;
  const query = new URLSearchParams({ channel, category: value });
  expect((await books(`${query}`)).total).toBe(count);

  expect(await books('q=%E9%A9%BF%E4%B8%9E&perPage=6')).toMatchObject({
    items: [{ title: '长夜驿', author: '驿丞' }],
    total: 1,
    perPage: 6,
  });
  expect(await books('rankType=finished&platform=nobody')).toMatchObject({ items: [], total: 0 });
});

test('the skeleton of a book leads from its index to a text for each stage', async () => {
  const [book] = (await books('q=北岭旧案')).items;
  const index = await (await skeletonRoutes.request(`/${book?.id}/index.md`)).text();
  const stages = [...index.matchAll(/\]\((\w+\.md)\)/g)].map(([, file]) => file);
  expect(stages).toHaveLength(5);
  for (const file of stages) {
    const response = await skeletonRoutes.request(`/${book?.id}/${file}`);
    expect((await response.text()).length).toBeGreaterThan(60);
  }
  expect((await skeletonRoutes.request('/2/index.md')).status).toBe(404);
  expect((await skeletonRoutes.request(`/${book?.id}/constructor.md`)).status).toBe(404);
});

test('a book says itself whether there is a skeleton to learn from', async () => {
  for (const { id, summary } of (await books('perPage=50')).items) {
    const { status } = await skeletonRoutes.request(`/${id}/index.md`);
    expect([summary?.includes('还没有骨架'), status]).toEqual([status === 404, status]);
  }
});

test('every kind of story has a cover', () => {
  expect(shelf.filter((book) => !coverOf(book))).toEqual([]);
});
