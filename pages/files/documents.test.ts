import { describe, expect, test } from 'vitest';
import { stripFrontMatter } from '../../lib/frontMatter';
import { isExternalUrl, normalizeWebUrl, pictureAddress } from '../reading/document/addresses';
import {
  formatWanCount,
  markdownCharacterCount,
  markdownTitle,
  readingMinutes,
  stripFirstHeading,
} from '../reading/document/documentText';
import { splitName } from './MiddleTruncatedName';

test.each([
  ['---\ntitle: 雾\n---\n正文', '正文'],
  ['---\ntitle: 雾\n---', ''],
  ['\uFEFF---\ntitle: 雾\n---\n正文', '正文'],
  ['\uFEFF# 第一章', '# 第一章'],
  ['---\ntitle: 雾\n没有结束', '---\ntitle: 雾\n没有结束'],
  ['---\r\ntitle: 雾\r\ntags:\r\n  - 河\r\n\r\nnote: "x"\r\n---\r\n正文', '正文'],
  ...[
    '正文\n---\n',
    '---\n\n雾起。\n\n---\n\n船来。',
    '---\n林夏：走。\n---\n',
    '---\n时间: 夜\n林夏来了。\n---\n',
  ].map((text) => [text, text]),
])('front matter of %j', (text, body) => {
  expect(stripFrontMatter(text)).toBe(body);
});

test.each([
  ['---\na: 1\n---\n\n# 第十二夜 **卖伞人**\n\n雾', '第十二夜 卖伞人'],
  ['# 第1-3集 ~~旧~~_新_稿_v2 5*3 \\*注\\* #', '第1-3集 旧_新_稿_v2 5*3 *注*'],
  ['```\n# 不是标题\n```\n# 是标题', '是标题'],
  ['## 第二级\n　　正文', ''],
])('the title of %j', (text, title) => {
  expect(markdownTitle(text)).toBe(title);
});

test.each([
  ['\n# 题目\n\n  　缩进\n后面', '  　缩进\n后面'],
  ['# 只有题目', ''],
  ['---\n\n# 题目\n\n---\n正文', '---\n正文'],
  ['## 第二级\n正文', '## 第二级\n正文'],
])('the body of %j', (text, body) => {
  expect(stripFirstHeading(text)).toBe(body);
});

test('counts for readers', () => {
  expect(markdownCharacterCount('# 雾\n\n[渡口](a.md) ![图](b.png) `灯`')).toBe(4);
  expect([100, 1000].map((count) => readingMinutes('雾'.repeat(count)))).toEqual([1, 2]);
  expect([9999, 10_000, 12_345].map(formatWanCount)).toEqual(['9999', '1.0 万', '1.2 万']);
});

test.each([
  ['第一章-开端.md', 'file', '.md'],
  ['.gitignore', 'file', ''],
  ['没有扩展名的一个很长的文件', 'file', '展名的一个很长的文件'],
  ['十四个字以内的文件夹不截断', 'directory', ''],
  ['第一卷.雾渡三十六夜的全部草稿', 'directory', '三十六夜的全部草稿'.padStart(10, '渡')],
] as const)('what stays visible of %s', (name, kind, end) => {
  expect(splitName(name, kind)[1]).toBe(end);
});

describe('addresses', () => {
  test.each([
    [' example.com/a ', 'https://example.com/a'],
    ['localhost:3000', 'https://localhost:3000/'],
    ['http://a.cn', 'http://a.cn/'],
    ['ftp://a.cn', ''],
    ['javascript:alert(1)', ''],
    ['', ''],
  ])('%j becomes %j', (typed, url) => {
    expect(normalizeWebUrl(typed)).toBe(url);
  });

  test.each([
    ['//a.cn/x.png?w=3', 'https://a.cn/x.png?w=3'],
    ['\\\\nas\\x.png', 'https://nas/x.png'],
    ['file:////nas/x.png', 'https://nas/x.png'],
    ['file:///C:/x.png', 'file:///C:/x.png'],
    ['图/a b.png', '图/a b.png'],
  ])('a page looks for the picture %j at %j', (reference, address) => {
    expect(pictureAddress(reference)).toBe(address);
  });

  test('references that leave the project', () => {
    const references = ['#伏笔', '//a.cn/x.png', 'HTTPS://a.cn', '图/a.png', '../a.md'];
    expect(references.map(isExternalUrl)).toEqual([true, true, true, false, false]);
  });
});
