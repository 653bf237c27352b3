import { Hono } from 'hono';
import { html } from 'hono/html';
import { platformLabel } from '../../shared/platformLabel';
import { shelf } from '../library/books';
import { calls, drills, questions, terms } from './stock';

const DAY_MS = 86_400_000;
const BOOKS_A_DAY = 3;

/** Another piece of the stock every day, on the calendar of this machine. */
function piecesOf(day: Date) {
  const number = Math.floor((day.getTime() - day.getTimezoneOffset() * 60_000) / DAY_MS);
  const pick = <T>(list: readonly T[], at = 0) => list[(number + at) % list.length] as T;
  const books = Array.from({ length: BOOKS_A_DAY }, (_, at) => pick(shelf, number * 2 + at * 7));
  return {
    question: pick(questions),
    term: pick(terms),
    drill: pick(drills),
    call: pick(calls),
    books,
  };
}

const dateOf = (day: Date) =>
  day.toLocaleDateString('zh-CN', { month: 'long', day: 'numeric', weekday: 'long' });

/** The workbench says how it looks, for a page in a frame cannot know. */
const page = (title: string, theme: string, content: unknown) => html`<!doctype html>
  <html lang="zh-CN" data-theme="${theme}">
    <head>
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>${title}</title>
      <link rel="stylesheet" href="/daily/daily.css" />
    </head>
    <body>
      ${content}
    </body>
  </html>`;

const STYLE = `
:root { color-scheme: light dark; --ground: light-dark(#fdfaf5, #211b18); --text: light-dark(#3a302a, #ddd0c5); --quiet: light-dark(#7d7067, #9c8f85); --line: light-dark(#e4dcd3, #3d342e); --mark: light-dark(#b13806, #f5a88b); scrollbar-color: var(--line) var(--ground); scrollbar-width: thin; }
[data-theme="light"] { color-scheme: light; }
[data-theme="dark"] { color-scheme: dark; }
body { max-width: 680px; margin: 0 auto; padding: 48px 32px 80px; background: var(--ground); color: var(--text); font: 15px/1.9 system-ui, "Noto Sans SC", "Noto Sans CJK SC", sans-serif; }
h1, h2 { font-family: "Noto Serif SC", "Songti SC", "Noto Serif CJK SC", serif; line-height: 1.5; }
h1 { margin: 0; font-size: 30px; }
h2 { margin: 0 0 6px; font-size: 19px; }
header { padding-bottom: 20px; border-bottom: 2px solid var(--text); }
header p, small { margin: 0; color: var(--quiet); font-size: 13px; }
section { padding: 26px 0; border-bottom: 1px solid var(--line); }
section p { margin: 0; }
section > small { display: block; color: var(--mark); }
ul { margin: 10px 0 0; padding: 0; list-style: none; }
li + li { margin-top: 14px; }
a { color: var(--mark); text-underline-offset: 4px; }
footer { padding-top: 20px; color: var(--quiet); font-size: 13px; }
`;

function today(day: Date, theme: string) {
  const { question, term, drill, call, books } = piecesOf(day);
  return page(
    '每日情报',
    theme,
    html`<header><h1>每日情报</h1><p>${dateOf(day)}</p></header>
      <section><small>今天的难题</small><h2>${question[0]}</h2><p>${question[1]}</p></section>
      <section>
        <small>书架上的三本</small>
        <ul>
          ${books.map(
            (book) =>
              html`<li><b>《${book.title}》</b> <small>${book.category} · ${platformLabel(book.platform)}</small><br />${book.summary.split('\n')[0]}</li>`,
          )}
        </ul>
      </section>
      <section><small>一个行话</small><h2>${term[0]}</h2><p>${term[1]}</p></section>
      <section><small>十分钟练习</small><p>${drill}</p></section>
      <section>
        <small>练手征稿</small><h2>${call[0]}：${call[1]}</h2><p>${call[2]}。<a href="/daily/pitch?theme=${theme}">看全部征稿</a></p>
      </section>
      <footer>由本机服务每天从自带的资料里编排，书名和工作室都是虚构的。</footer>`,
  );
}

const allCalls = (theme: string) =>
  page(
    '练手征稿',
    theme,
    html`<header><h1>练手征稿</h1><p>工作室都是虚构的：按要求写一份，就当投过一次。</p></header>
    ${calls.map(([studio, taste, terms]) => html`<section><small>${studio}</small><h2>${taste}</h2><p>${terms}</p></section>`)}
    <footer><a href="/daily/?theme=${theme}">回到今天</a></footer>`,
  );

/** A page to read with the first coffee. */
export const dailyRoutes = new Hono()
  .get('/daily/', (c) => c.html(today(new Date(), c.req.query('theme') ?? '')))
  .get('/daily/pitch', (c) => c.html(allCalls(c.req.query('theme') ?? '')))
  .get('/daily/daily.css', (c) =>
    c.body(STYLE, 200, { 'Content-Type': 'text/css; charset=utf-8' }),
  );
