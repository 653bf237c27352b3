import { expect, test, vi } from 'vitest';

const library = vi.hoisted(() => ({ titles: [] as readonly string[] }));
vi.mock('../bridge/bridge', () => ({
  bridge: {
    searchLibraryBooks: async (words: string) =>
      library.titles
        .map((title, at) => ({ id: `${at}`, title }))
        .filter(({ title }) => title.includes(words)),
  },
}));
vi.mock('../bridge/siteAddress', () => ({ siteAddress: () => 'https://a.cn' }));
const { expandLibraryMentions } = await import('./libraryBooks');

const noted = (name: string, id: number) =>
  `@图书馆/${name}（骨架目录：https://a.cn/library/${id}/index.md，先 curl 读完再动笔）`;

test('a book is found as soon as the library answers, wherever the text goes on', async () => {
  expect(await expandLibraryMentions('@图书馆/北岭旧案')).toBe('@图书馆/北岭旧案');
  library.titles = ['北岭旧案', '他的剑，很冷', '我的他'];
  for (const [text, expected] of [
    ['@图书馆/北岭旧案', noted('北岭旧案', 0)],
    ['参考 @图书馆/北岭旧案，写开头', `参考 ${noted('北岭旧案', 0)}，写开头`],
    ['@图书馆/北岭旧案的开头怎样', `${noted('北岭旧案', 0)}的开头怎样`],
    ['@图书馆/他的剑，很冷。写', `${noted('他的剑，很冷', 1)}。写`],
    ['@图书馆/北岭，写', `${noted('北岭', 0)}，写`],
    ['@图书馆/他的刀', '@图书馆/他的刀'],
  ] as const) {
    expect(await expandLibraryMentions(text)).toBe(expected);
  }
});
