import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, test } from 'vitest';
import { Markdown } from './Markdown';

const link = (address: string) => `<a href="${address}">${address}</a>`;

test.each([
  [
    'a chat',
    '[林夏]: 在吗？\n[系统]:\n任务**完成**！',
    '[林夏]: 在吗？\n[系统]:\n任务<strong>完成</strong>！',
  ],
  ['a chat with few signs', '[林夏]: ...ok\n\n[林夏]笑了。', '[林夏]: ...ok</p>\n<p>[林夏]笑了。'],
  [
    'addresses that links refer to, and a note that nobody sees',
    '[渡口][d]，[灯]\n\n[d]: https://a.com/b "雾"\n[灯]: <正文/第 1 章，灯.md>\n[//]: # (伏笔)',
    '<a href="https://a.com/b" title="雾">渡口</a>，<a href="%E6%AD%A3%E6%96%87/%E7%AC%AC%201%20%E7%AB%A0%EF%BC%8C%E7%81%AF.md">灯</a>',
  ],
  ['a panel', '<SSS>\n**力量**：<???>', '&lt;SSS&gt;\n<strong>力量</strong>：&lt;???&gt;'],
  [
    'addresses in a sentence',
    '见https://a.com/b，**再**看（http://a.com/c(d)）和www.a.com。',
    `见${link('https://a.com/b')}，<strong>再</strong>看（${link('http://a.com/c(d)')}）和<a href="http://www.a.com">www.a.com</a>。`,
  ],
  [
    'an address with words of its own',
    '[雾](https://a.com/，b)',
    '<a href="https://a.com/%EF%BC%8Cb">雾</a>',
  ],
  [
    'links to chapters whose names hold a blank',
    '[**9** 章](../9 火(上).md#a)，[注](见 上文)，[c](a "b.md")',
    '<a href="../9%20%E7%81%AB(%E4%B8%8A).md#a"><strong>9</strong> 章</a>，[注](见 上文)，<a href="a" title="b.md">c</a>',
  ],
  [
    'lines that are drawn between scenes',
    '雾起。\n船来。\n---\n第二天。\n====\n~~~~\n第三天。',
    '雾起。\n船来。</p>\n<hr/>\n<p>第二天。\n====\n~~~~\n第三天。',
  ],
  ['line breaks', '一<br>\n二<BR />三<u>', '一<br/>二<br/>三&lt;u&gt;'],
])('%s', (_what, text, drawn) => {
  expect(renderToStaticMarkup(createElement(Markdown, { text }))).toBe(`<p>${drawn}</p>`);
});

test('a table shows each cell of its longest row', () => {
  const text = '| 姓名 | 性格 |\n| - | - |\n| 林夏 | 冷静 | 果断 |';
  expect(renderToStaticMarkup(createElement(Markdown, { text }))).toContain('<td>果断</td>');
});

describe('what a model writes that is caught in a loop is read at once', () => {
  const draw = (text: string) => {
    const start = process.cpuUsage();
    const html = renderToStaticMarkup(createElement(Markdown, { text }));
    // About a second of a processor, and not a minute as when each sign was read with all before it.
    expect(process.cpuUsage(start).user).toBeLessThan(10_000_000);
    return html;
  };

  test.each(['*a_', '**好**，', '~~a', ']', '[a]', '[a](b c', '<!--', '……', 'a@b.com，'])(
    '%s',
    (sign) => {
      expect(draw(`好${sign.repeat(100_000 / sign.length)}`)).toMatch(/^<p>好/);
    },
  );
  test('thousands of addresses', () => {
    const text = 'https://a.com/b，'.repeat(6000);
    expect(draw(text).split(link('https://a.com/b'))).toHaveLength(6001);
  });
  test('dots behind an address', () => {
    expect(draw(`https://a.com/${'.'.repeat(100_000)}b`)).toContain('<a href="https://a.com/');
  });
});
