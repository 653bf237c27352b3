import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { Frame } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DEVELOPMENT_ORIGIN } from '../shared/addresses';
import { startWorkbench, type Workbench } from './workbench';

const HOSTILE = `<title>坏页</title><pre></pre><script>
  const tries = {
    bridge: () => parent.quenda.listProjects(),
    window: () => { top.location = 'https://example.com/'; return 'moved'; },
    file: () => window.open('file:///etc/passwd') ?? 'nothing',
  };
  const results = Object.entries(tries).map(([name, attempt]) => {
    try { return name + ': ' + attempt(); } catch (error) { return name + ': ' + error.name; }
  });
  document.querySelector('pre').textContent = results.join(' ');
  location = 'file:///etc/passwd';
</script>`;
const frame = (address: string) => `<iframe src="${address}"></iframe>`;
const pages: Record<string, string> = {
  '/': '<title>头版</title><a href="/next">下一页</a> <a href="/new" target="_blank">新窗口</a> <a href="/file">下载</a>',
  '/next': '<title>第二版</title>正文',
  '/new': '<title>号外</title>号外正文',
  '/hostile': HOSTILE,
  '/program': frame('weixin://x'),
  '/away': '<script>location = "weixin://x"</script>',
  '/sent-away': frame('/redirect?weixin://x'),
  '/workbench': frame(DEVELOPMENT_ORIGIN),
  '/sent-home': frame(`/redirect?${DEVELOPMENT_ORIGIN}`),
  '/tidy': `<title>整理</title>正文<script>
    const tidy = () => history.replaceState({}, '', '/tidy?' + Date.now());
    addEventListener('load', () => setInterval(tidy, 100));
  </script>`,
  '/ahead': '<script>location = "/next"</script>',
  '/worker': `<title>常客</title><p></p><script>
    navigator.serviceWorker.register('/worker.js').then(async () => {
      await navigator.serviceWorker.ready;
      document.querySelector('p').textContent = '装好了';
    });
  </script>`,
  '/worker.js': `addEventListener('activate', (event) => event.waitUntil(clients.claim()));
    addEventListener('fetch', (event) => event.respondWith(fetch(event.request)));`,
  '/greedy':
    '<input><script>setInterval(() => document.querySelector("input").focus(), 50)</script>',
  '/form': `<title>投稿</title><textarea></textarea><audio></audio><div style="height: 3000px"></div><script>
    let drawn = 0;
    const draw = () => requestAnimationFrame(draw, drawn++);
    draw();
  </script>`,
  '/windows': '<script>for (const path of ["/", "/next"]) open(path)</script>',
};
const asked: string[] = [];
const site = createServer(({ url = '' }, response) => {
  asked.push(url);
  const [path = '', rest] = url.split('?');
  if (path === '/redirect') {
    response.writeHead(302, { Location: rest }).end();
    return;
  }
  if (path === '/inside') {
    // On another host name: the browser gives such a frame a process of its own.
    response.writeHead(200, { 'Content-Type': 'text/html' });
    response.end(pages[`/${rest}`]);
    return;
  }
  const isFile = url === '/file';
  response.writeHead(200, {
    'Content-Type': isFile
      ? 'application/octet-stream'
      : `text/${url.endsWith('.js') ? 'javascript' : 'html'}; charset=utf-8`,
    'X-Frame-Options': 'DENY',
    'Content-Security-Policy': "frame-ancestors 'none'",
    ...(isFile && { 'Content-Disposition': 'attachment; filename=surprise.bin' }),
  });
  response.end(pages[url] ?? '');
});
let address: string;
let workbench: Workbench;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  address = `localhost:${(site.address() as AddressInfo).port}`;
  workbench = await startWorkbench();
});
afterAll(async () => {
  await workbench?.stop();
  site.close();
});

const button = (name: string) => workbench.page.getByRole('button', { name, exact: true });
const tab = (name: string) => workbench.page.getByRole('tab', { name });
/** What is in sight; other tabs are inert. */
const layer = () => workbench.page.locator('.layer:not([inert])');
const shown = () => layer().locator('iframe').contentFrame();

async function openTab(path: string, host = address) {
  await button('新建标签页').click();
  await workbench.page.getByRole('menuitem', { name: '浏览器' }).click();
  // It is typed at once, without a click.
  await layer().locator('[aria-label="网址"]:focus').waitFor();
  await workbench.page.keyboard.insertText(host + path);
  await workbench.page.keyboard.press('Enter');
}

test('sites that refuse frames open, lead on and back, and stay while their tab exists', async () => {
  await openTab('/');
  await tab('头版').waitFor();
  await shown().getByText('下一页').click();
  await tab('第二版').waitFor();
  await button('后退').click();
  await tab('头版').waitFor();
  await shown().getByText('新窗口').click();
  await shown().getByText('号外正文').waitFor();
  await button('后退').click();
  await shown().getByText('下载').click();
  await expect.poll(() => asked).toContain('/file');
  await tab('头版').waitFor();

  const before = asked.filter((url) => url === '/').length;
  await openTab('/next');
  await tab('第二版').waitFor();
  await tab('头版').click();
  await shown().getByText('下一页').waitFor();
  expect(asked.filter((url) => url === '/')).toHaveLength(before);
});

test('an address that a page changes by itself is no step back, and takes no letter from its author', async () => {
  const field = layer().getByRole('textbox', { name: '网址' });
  // Whoever looks into a page with this tool has touched it.
  const leadTo = async (path: string, title: string) => {
    await shown().getByText('下一页').waitFor();
    await field.fill(address + path);
    await field.press('Enter');
    await tab(title).and(workbench.page.locator('[aria-selected=true]')).waitFor();
  };
  const back = () => layer().getByRole('button', { name: '后退' }).click();
  await openTab('/');
  await leadTo('/tidy', '整理');
  await expect.poll(() => field.inputValue()).toContain('?');
  await field.focus();
  await workbench.page.keyboard.type(`${address}/new`, { delay: 20 });
  expect(await field.inputValue()).toBe(`${address}/new`);
  await back();
  await leadTo('/ahead', '第二版');
  await back();
  await shown().getByText('下一页').waitFor();
});

test('a site opens again after it has left a worker', async () => {
  for (const _visit of [1, 2, 3]) {
    await openTab('/worker');
    await shown().getByText('装好了').waitFor();
  }
});

test('a hostile page reaches neither the bridge nor the window nor a file', async () => {
  const own = workbench.page.url();
  await openTab('/hostile');
  await tab('坏页').waitFor();
  await expect
    .poll(() => shown().locator('pre').textContent())
    .toBe('bridge: SecurityError window: SecurityError file: nothing');
  expect(workbench.page.url()).toBe(own);
});

/** A frame that the browser leaves empty holds a page of its own. */
const countRefused = () =>
  workbench.page.frames().filter((each) => each.url() === 'chrome-error://chromewebdata/').length;

test.each(['program', 'away', 'sent-away', 'workbench', 'sent-home'])(
  'no page shows another program or the workbench in a frame: %s',
  async (path) => {
    const port = address.split(':')[1];
    pages['/outer'] = frame(`http://b.localhost:${port}/inside?${path}`);
    const before = countRefused();
    await openTab(`/${path}`);
    await openTab('/outer');
    await expect.poll(countRefused).toBe(before + 2);
  },
);

test('nor does a document in the preview', async () => {
  const { page } = workbench;
  for (const path of ['/program', '/away']) {
    const before = countRefused();
    await page.evaluate((srcdoc) => {
      const preview = Object.assign(document.createElement('iframe'), { srcdoc, id: 'preview' });
      preview.setAttribute('sandbox', 'allow-forms allow-modals allow-popups allow-scripts');
      document.body.append(preview);
    }, pages[path] ?? '');
    await expect.poll(countRefused).toBe(before + 1);
    await page.evaluate(() => document.querySelector('#preview')?.remove());
    await expect.poll(countRefused).toBe(before);
  }
});

test('a page on this machine opens its windows in its tab', async () => {
  await openTab('/windows', address.replace('localhost', '127.0.0.1'));
  await tab('第二版').waitFor();
});

test('a site out of sight keeps all that was typed there, and gets no time, no sound and no letter', async () => {
  const { page } = workbench;
  await openTab('/greedy', address.replace('localhost', '127.0.0.1'));
  await openTab('/form');
  await tab('投稿').waitFor();
  await shown().getByRole('textbox').fill('雾渡，三十万字');
  const site = page.frames().find((each) => each.url().endsWith('/form')) as Frame;
  const look = () =>
    site.evaluate(`({
      text: document.querySelector('textarea').value,
      isMuted: document.querySelector('audio').muted,
      place: [scrollY, innerWidth, innerHeight],
    })`) as Promise<{ readonly isMuted: boolean }>;
  await site.evaluate('scrollTo(0, 700)');
  const before = await look();

  await page.locator('.side-row', { hasText: 'skill市场' }).click();
  const search = page.getByRole('textbox', { name: '搜索技能' });
  const letters = 'abcdefghijklmnopqrstuvwxyz';
  await search.pressSequentially(letters, { delay: 20 });
  expect(await search.inputValue()).toBe(letters);
  expect(await look()).toEqual({ ...before, isMuted: true });
  const drawn = await site.evaluate('drawn');
  await pause(200);
  expect(await site.evaluate('drawn')).toBe(drawn);

  await page.locator('.side-project .side-row').first().hover();
  await page.getByRole('button', { name: /中新建对话$/ }).click();
  await expect.poll(look).toEqual(before);
});

test('the news of the day open inside the workbench, and count as read', async () => {
  const { page } = workbench;
  const dot = page.getByRole('img', { name: '每日情报今日未读' });
  await dot.waitFor();
  await page.locator('.side-row', { hasText: '每日情报' }).click();
  const news = page.locator('.side-page iframe').contentFrame();
  await news.getByRole('link', { name: '看全部征稿' }).click();
  await news.getByRole('heading', { name: '练手征稿' }).waitFor();
  await expect.poll(() => dot.count()).toBe(0);
});
