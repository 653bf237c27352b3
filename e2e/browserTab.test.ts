import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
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
const pages: Readonly<Record<string, string>> = {
  '/': '<title>头版</title><a href="/next">下一页</a> <a href="/new" target="_blank">新窗口</a> <a href="/file">下载</a>',
  '/next': '<title>第二版</title>正文',
  '/new': '<title>号外</title>号外正文',
  '/hostile': HOSTILE,
};
const asked: string[] = [];
const site = createServer(({ url = '' }, response) => {
  asked.push(url);
  const isFile = url === '/file';
  response.writeHead(200, {
    'Content-Type': isFile ? 'application/octet-stream' : 'text/html; charset=utf-8',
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

async function openTab(path: string) {
  await button('新建标签页').click();
  await workbench.page.getByRole('menuitem', { name: '浏览器' }).click();
  const field = layer().getByRole('textbox', { name: '网址' });
  await field.fill(address + path);
  await field.press('Enter');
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

test('a hostile page reaches neither the bridge nor the window nor a file', async () => {
  const own = workbench.page.url();
  await openTab('/hostile');
  await tab('坏页').waitFor();
  await expect
    .poll(() => shown().locator('pre').textContent())
    .toBe('bridge: SecurityError window: SecurityError file: nothing');
  expect(workbench.page.url()).toBe(own);
});

test('the news of the day open inside the workbench, and count as read', async () => {
  const { page } = workbench;
  const dot = page.getByRole('img', { name: '每日情报今日未读' });
  await dot.waitFor();
  await page.locator('.side-row', { hasText: '每日情报' }).click();
  const news = page.locator('iframe').contentFrame();
  await news.getByRole('link', { name: '看全部征稿' }).click();
  await news.getByRole('heading', { name: '练手征稿' }).waitFor();
  expect(await dot.count()).toBe(0);
});
