import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { describe, expect, test } from 'vitest';
import type { ProjectFileEntry } from '../../../shared/records/file';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  buildProjectFileAliases,
  fileAddressFrom,
  resolveProjectFileLink,
  resolveProjectLink,
} from '../../reading/fileLinks';
import { Markdown } from '../../reading/Markdown';
import type { Plugins } from '../../reading/MarkdownText';
import { cleanPathToken, extractImagePaths, formatByteSize, imagePathKey } from './imagePaths';
import { linkFileAliasesPlugin, removeImagesPlugin } from './markdownPlugins';
import { collectImages } from './replyImages';
import { splitStreamingMarkdown } from './streamingBlocks';

const file = (path: string): ProjectFileEntry => ({
  kind: 'file',
  path,
  name: path.split('/').at(-1) ?? path,
  updatedAt: '',
});
const files = [
  '设定.md',
  '设定/人物.md',
  '旧稿/人物.md',
  '章节/第一章.md',
  '章节/第二章 夜渡.md',
].map(file);
const aliases = buildProjectFileAliases(files, 'D:\\books\\novel\\');

const render = (text: string, ...plugins: Plugins) =>
  renderToStaticMarkup(createElement(Markdown, { text, plugins }));

describe('names of files in a reply', () => {
  const linked = (text: string) =>
    render(text, linkFileAliasesPlugin(aliases)).replace(
      /<a href="[^"]*"(?: title="([^"]*)")?>(.*?)<\/a>/g,
      (_, path, label) => `[${label}→${path}]`,
    );

  test.each([
    ['见设定.md，再看设定/人物.md', '见[设定.md→设定.md]，再看[设定/人物.md→设定/人物.md]'],
    ['**第一章.md**改好了', '<strong>[第一章.md→章节/第一章.md]</strong>改好了'],
    ['人物.md 有两份', '人物.md 有两份'],
    ['a设定.md 与 设定.md.bak', 'a设定.md 与 设定.md.bak'],
    ['[设定.md](https://a.cn)', '[设定.md→undefined]'],
    [
      '写进 `设定/人物.md:12` 和 `npm`',
      '写进 [<code>设定/人物.md:12</code>→设定/人物.md] 和 <code>npm</code>',
    ],
  ])('%s', (text, expected) => {
    expect(linked(text)).toBe(`<p>${expected}</p>`);
  });

  test('are found quickly among thousands', () => {
    const many = Array.from({ length: 3000 }, (_, i) => file(`正文/第${i}章 夜渡.md`));
    const table = buildProjectFileAliases(many, '/home/x/小说');
    const reply = '他把正文里第三章的灯提高了一寸，等客人自己开口。'.repeat(20_000);
    const start = process.cpuUsage();
    render(reply, linkFileAliasesPlugin(table));
    // It takes a quarter of a second; looking for each name at each place would take minutes.
    expect(process.cpuUsage(start).user).toBeLessThan(15_000_000);
  });
});

test.each([
  ['D:\\books\\novel\\章节\\第一章.md', '章节/第一章.md'],
  ['file:///D:/books/novel/%E7%AB%A0%E8%8A%82/第一章.md#开头', '章节/第一章.md'],
  ['D:%5Cbooks%5Cnovel%5C设定.md', '设定.md'],
  ['./设定/人物.md', '设定/人物.md'],
  ['设定/人物.md:12', '设定/人物.md'],
  ['D:\\books\\novel\\设定.md:3:7', '设定.md'],
  ['https://a.cn:80', undefined],
  ['D:\\other\\章节\\第一章.md', undefined],
  ['https://a.cn/设定.md', undefined],
  ['quenda-file:%', undefined],
])('the link %s means %s', (href, expected) => {
  expect(resolveProjectLink(aliases, href)?.path).toBe(expected);
});

test.each([
  ['设定/人物.md', '../正文/第一章.md?x#y', '正文/第一章.md'],
  ['设定/人物.md', '/大纲.txt', '大纲.txt'],
  ['设定/人物.md', './%E9%97%BB%E8%8B%87.md', '设定/闻苇.md'],
  ['设定.md', '../../a.md', undefined],
  ['设定.md', '封面.png', undefined],
  ['设定.md', '#开头', undefined],
  ['设定.md', 'mailto:a@b.cn', undefined],
])('from %s, %s leads to %s', (base, target, expected) => {
  expect(resolveProjectFileLink(base, target)).toBe(expected);
});

test.each([
  ['出处.md', '正文/第一卷/第三章.md', '正文/第一卷/第三章.md'],
  ['正文/第一卷/第三章.md', '出处.md', '../../出处.md'],
  ['正文/第一卷/第三章.md', '正文/第一卷/第九章.md', '第九章.md'],
  ['正文/第一卷/第三章.md', '正文/第二卷/../第二卷/50%#.md', '../第二卷/50%25%23.md'],
])('%s names %s as %s', (from, path, address) => {
  expect(fileAddressFrom(from, encodeURIComponent(path))).toBe(address);
  expect(resolveProjectFileLink(from, address)).toBe(path.replace('第二卷/../', ''));
});

describe('pictures in a reply', () => {
  test.each([
    ['![封面](assets/封 面.png)', ['assets/封 面.png']],
    ['![灯](设定/灯(1).png) ![渡](设定/%E6%B8%A1.png "渡口")', ['设定/灯(1).png', '设定/渡.png']],
    ['封面放在成品/图片/雾渡.png，请看。', ['成品/图片/雾渡.png']],
    ['存在 `成品/图片/a.png` 与 /home/x/b.JPG。', ['成品/图片/a.png', '/home/x/b.JPG']],
    ['见 https://a.cn/b/c.png 或 封面.png', []],
  ])('%s', (text, expected) => {
    expect(extractImagePaths(text)).toEqual(expected);
  });

  test('leave the text where they are embedded; a path in a sentence stays', () => {
    const text = [
      '封面在 成品/封面/雾港.png，还有 `成品/图片/a.png`。',
      '',
      '- ![b](成品/图片/b.png)',
      '- ![图](设定/图 一.png)',
    ].join('\n');
    expect(render(text, removeImagesPlugin)).toBe(
      '<p>封面在 成品/封面/雾港.png，还有 <code>成品/图片/a.png</code>。</p>',
    );
  });

  test('are its run’s own only where that has written them', () => {
    const events = [
      { type: 'generated-image', files: [{ path: '成品/图片/a.png', name: 'a.png' }] },
      {
        type: 'file-change',
        changes: [
          { action: 'create', path: '封面/b.png' },
          { action: 'delete', path: '封面/c.png' },
        ],
      },
    ] as unknown as readonly RunEvent[];
    const text = '见 /home/x/封面/b.png、成品/图片/a.png 和 成品/封面/雾港.png。![c](封面/c.png)';
    const { made, named } = collectImages(text, events);
    expect(made.map(({ path }) => path)).toEqual(['成品/图片/a.png', '封面/b.png']);
    expect(named.map(({ path }) => path)).toEqual(['封面/c.png', '成品/封面/雾港.png']);
  });

  test('are known again by path, and tell their size', () => {
    expect(imagePathKey('D:\\x\\openrouter-gpt-image-2\\image\\A.png')).toBe(
      'openrouter-gpt-image-2/image/a.png',
    );
    expect(cleanPathToken('`<a/b.png>`')).toBe('a/b.png');
    expect([undefined, 1023, 1536, 5_242_880].map(formatByteSize)).toEqual([
      '',
      '1023 B',
      '2 KB',
      '5.0 MB',
    ]);
  });
});

test('a growing text is cut at blank lines, but not inside code', () => {
  expect(splitStreamingMarkdown('\n一\n二\n\n```\na\n\nb')).toEqual({
    completed: ['一\n二'],
    active: '```\na\n\nb',
  });
  expect(splitStreamingMarkdown('~~~~\na\n~~~\n\n~~~~\n\n完').completed).toEqual([
    '~~~~\na\n~~~\n\n~~~~',
  ]);
});
