import { Hono } from 'hono';
import type { RankBookPage, RankFacets } from '../../shared/records/rankedBook';
import { refuse } from '../refusal';
import { type ShelvedBook, shelf } from './books';
import { coverOf } from './cover';
import { skeletons } from './skeletons';

const BOOKS_ON_A_PAGE = 20;
const MOST_ON_A_PAGE = 50;

/** Their figures look like those of real books, and few of them have anything to learn from. */
const noteOn = (title: string): string =>
  skeletons.has(title) ? '虚构的样例书，带骨架。' : '虚构的样例书，还没有骨架可以参考。';

const toRankBook =
  (service: string) =>
  ({ channel: _channel, ranks: _ranks, ...book }: ShelvedBook) => ({
    ...book,
    summary: `${book.summary}\n\n${noteOn(book.title)}`,
    // Who does not give a name has no cover either.
    ...(book.author && { coverUrl: new URL(`/library/${book.id}/cover.svg`, service).href }),
  });

type Query = Readonly<Record<string, string>>;

/** Every value that is asked for has to fit. */
const fits =
  ({ channel, rankType, category, platform, q = '' }: Query) =>
  (book: ShelvedBook) =>
    (!channel || book.channel === channel) &&
    (!rankType || book.ranks.some((rank) => rank === rankType)) &&
    (!category || book.category === category) &&
    (!platform || book.platform === platform) &&
    [book.title, book.author].some((text) => text.includes(q.trim()));

function pageOf(books: readonly ShelvedBook[], query: Query, service: string): RankBookPage {
  const wanted = Math.trunc(Number(query.perPage)) || BOOKS_ON_A_PAGE;
  const perPage = Math.min(MOST_ON_A_PAGE, Math.max(1, wanted));
  const start = (Math.max(1, Math.trunc(Number(query.page)) || 1) - 1) * perPage;
  const items = books.slice(start, start + perPage).map(toRankBook(service));
  return { items, total: books.length, perPage };
}

function facetsOf(books: readonly ShelvedBook[]): RankFacets {
  const categories = new Map<string, RankFacets['categories'][number]>();
  for (const { channel, category } of books) {
    const key = `${channel} ${category}`;
    const count = (categories.get(key)?.count ?? 0) + 1;
    categories.set(key, { channel, value: category, count });
  }
  return {
    categories: [...categories.values()],
    platforms: [...new Set(books.map(({ platform }) => platform))].map((value) => ({ value })),
  };
}

/** The ranked books, for whoever looks at what sells. */
export const rankRoutes = new Hono()
  .get('/facets', (c) => c.json(facetsOf(shelf)))
  .get('/books', (c) =>
    c.json(pageOf(shelf.filter(fits(c.req.query())), c.req.query(), c.req.url)),
  );

const stages = {
  seed: '种子：一句话与核心矛盾',
  world: '世界：规则与场所',
  character: '人物：欲望与关系',
  plot: '情节：节点与节奏',
  write: '写法：叙述与句子',
} as const;

export type Skeleton = Readonly<Record<keyof typeof stages, string>>;

const isStage = (name: string): name is keyof typeof stages => Object.hasOwn(stages, name);

function indexOf({ title, author, category, summary }: ShelvedBook): string {
  const entries = Object.entries(stages).map(([name, label]) => `- [${label}](${name}.md)`);
  const use = '按这一轮要做的事只读其中一段；学它的做法，不搬它的人名、设定和句子。';
  return `# 《${title}》骨架目录\n\n${author} · ${category} · 虚构的样例书\n\n${summary}\n\n${use}\n\n${entries.join('\n')}\n`;
}

/** How some of the books are made, for the agent to learn from: an index, and a text for each stage. */
export const skeletonRoutes = new Hono()
  .get('/:id/cover.svg', (c) => {
    const book = shelf.find(({ id }) => id === c.req.param('id'));
    const cover = book && coverOf(book);
    if (!cover) throw refuse(404, '这本书没有封面。');
    return c.body(cover, 200, { 'Content-Type': 'image/svg+xml' });
  })
  .get('/:id/:file{[a-z]+\\.md}', (c) => {
    const { id, file } = c.req.param();
    const book = shelf.find((candidate) => candidate.id === id);
    const skeleton = skeletons.get(book?.title ?? '');
    const stage = file.replace(/\.md$/, '');
    if (!book || !skeleton || !(stage === 'index' || isStage(stage))) {
      throw refuse(404, '图书馆里还没有这本书的骨架。');
    }
    const text = isStage(stage)
      ? `# 《${book.title}》 ${stages[stage]}\n\n${skeleton[stage]}\n`
      : indexOf(book);
    return c.body(text, 200, { 'Content-Type': 'text/markdown; charset=utf-8' });
  });
