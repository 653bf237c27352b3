import { expect, test, vi } from 'vitest';

const files: Record<string, string> = {
  '页/样式/a.css': 'body{background:url(../img/b.png)} /* $& </style> */',
  '页/外面.css': '钥匙',
  '页/../正文/第一章.md': '雾从河心起来。',
};
vi.mock('../../bridge/bridge', () => ({
  bridge: {
    async readFile(_projectId: string, path: string) {
      if (!(path in files)) throw new Error('没有');
      return { path, content: files[path], updatedAt: '', isOutside: path.includes('外面') };
    },
    async readImageDataUrl(_projectId: string, path: string) {
      if (!path.endsWith('.png')) throw new Error('不是图片');
      return `data:${path}`;
    },
  },
}));

const { injectViewportMeta, prepareHtmlPage } = await import('./htmlAssets');
const { resolveHtmlAssetPath } = await import('../../reading/document/assetPaths');

test.each([
  ['img/a.png?v=2', '页/img/a.png'],
  ['../图%20一.png#x', '页/../图 一.png'],
  ['/assets/a.png', 'assets/a.png'],
  ['C:\\图\\a.png', 'C:/图/a.png'],
  ['file:///D:/%E5%9B%BE/a.png', 'D:/图/a.png'],
  ['a&amp;b.png', '页/a&b.png'],
  ['100%.png', '页/100%.png'],
  ['https://a.cn/a.png', undefined],
  ['//a.cn/a.png', undefined],
  ['#top', undefined],
  [' ', undefined],
])('%j is read from %j', (reference, path) => {
  expect(resolveHtmlAssetPath('页/index.html', reference)).toBe(path);
});

test('pictures and styles stand in the page, and only where they were named', async () => {
  const html = `<html><head><link rel="stylesheet" href='样式/a.css'><link rel="icon" href="a.png"></head>
<img src="a.png" data-src="a.png" srcset="a.png 1x, img/a.png 2x"><p>a.png</p><video poster='c.mp4'></video></html>`;
  const page = await prepareHtmlPage(html, 'p', '页/index.html');
  expect(page).toContain('<base href="about:srcdoc">');
  expect(page.replace(/<base.*?<\/script>/s, '')).toBe(
    `<html><head><meta name="viewport" content="width=device-width, initial-scale=1"><style>body{background:url(data:页/样式/../img/b.png)} /* $& <\\/style> */</style><link rel="icon" href="a.png"></head>
<img src="data:页/a.png" data-src="a.png" srcset="data:页/a.png 1x, data:页/img/a.png 2x"><p>a.png</p><video poster='c.mp4'></video></html>`,
  );
});

test.each([
  [
    '<html lang="zh"><header>雾</header></html>',
    '<html lang="zh"><head>META</head><header>雾</header></html>',
  ],
  [
    '<header>雾</header>',
    '<!doctype html><html><head>META</head><body><header>雾</header></body></html>',
  ],
])('the viewport goes into %s', (html, expected) => {
  expect(injectViewportMeta(html).replace(/<meta[^>]*>/, 'META')).toBe(expected);
});

test('a page of a stranger gets stylesheets and nothing else of the work, however it asks', async () => {
  for (const href of [
    '../正文/第一章.md',
    '../正文/第一章.md?a.css',
    '外面.css',
    '../正文/第一章.md#.css',
  ]) {
    const html = `<head><link rel="stylesheet" href="${href}"></head>`;
    expect(await prepareHtmlPage(html, 'p', '页/index.html')).toContain(`href="${href}"`);
  }
  const began = process.cpuUsage();
  for (const piece of ['<', '<!--', '<link ', '<head ', '<a ', 'src="', 'rel=', 'url(', ' ']) {
    await prepareHtmlPage(piece.repeat(1_000_000 / piece.length), 'p', 'index.html');
  }
  expect(process.cpuUsage(began).user).toBeLessThan(20_000_000);
});
