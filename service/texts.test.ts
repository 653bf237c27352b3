import { expect, test, vi } from 'vitest';
import { readPage } from './aiTools';
import { mechanicalScore, rateText } from './aiTraces';
import { toMarkdown } from './webPage';

const MECHANICAL =
  '他仿佛看见了一丝希望的微光。她不禁感到了某种莫名的温暖。空气仿佛凝固在了这个瞬间。他深吸一口气缓缓睁开双眼。';
const LIVELY =
  '门没锁。老陈在灶台边蹲着，往炉膛里塞一本账簿，塞到一半停下来，抬头看我：“吃了没？”我说没有。他又塞。';

test('even sentences and stock phrases read as mechanical', () => {
  expect(mechanicalScore(MECHANICAL)).toBeGreaterThan(0.7);
  expect(mechanicalScore(LIVELY)).toBeLessThan(0.3);
  expect(mechanicalScore('……')).toBe(0);
  const parts = [LIVELY.repeat(10), MECHANICAL.repeat(12)];
  const text = parts.join('\n\n');
  const { overall, segments } = rateText(text);
  expect(segments.map(({ position }) => text.slice(...position))).toEqual(parts);
  const [lively = 1, mechanical = 0] = segments.map(({ aigcScore }) => aigcScore);
  expect(lively).toBeLessThan(0.1);
  expect(mechanical).toBeGreaterThanOrEqual(0.99);
  expect(overall.aigcScore).toBeGreaterThan(lively);
});

test('a web page becomes its title and its readable text', () => {
  const html = `<html><head><title>灯塔 &amp; 雾</title><style>p{}</style></head>
    <nav><a href="https://a.cn">首页</a></nav><h2>第一<b>章</b></h2>
    <p>雾散了&#xff0c;<a class="x" href="https://b.cn/1">灯塔</a>还在。</p>
    <script>if (a < b) alert('x')</script><ul><li>一</li><li>二</li></ul>`;
  expect(toMarkdown(html)).toEqual({
    title: '灯塔 & 雾',
    markdown: '## 第一章\n\n雾散了，[灯塔](https://b.cn/1)还在。\n\n- 一\n- 二',
  });
});

test.each([
  ['text/html', '<meta charset="gb2312">'],
  ['text/html; charset=GBK', ''],
])('a page in GBK that says so: %s %s', async (type, head) => {
  const title = Buffer.from('b6c9bfdad6be', 'hex');
  const page = Buffer.concat([Buffer.from(`${head}<title>`), title, Buffer.from('</title>')]);
  const answer = new Response(page, { headers: { 'content-type': type } });
  const fetching = vi.spyOn(globalThis, 'fetch').mockResolvedValue(answer);
  expect((await readPage('http://a.cn')).title).toBe('渡口志');
  fetching.mockRestore();
});

test('a page that was made to be slow is read as quickly as any other', () => {
  const began = process.cpuUsage();
  for (const piece of ['<', '<!--', '<svg ', '<svg>', '<a ', '<li', '<div>', 'url(', ' ']) {
    toMarkdown(piece.repeat(1_000_000 / piece.length));
  }
  // Whoever looked at each beginning anew would need minutes.
  expect(process.cpuUsage(began).user).toBeLessThan(20_000_000);
});
