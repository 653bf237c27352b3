import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { Markdown } from '../Markdown';
import { hideActionSigns } from './actionSigns';
import { formatDramaScript } from './dramaScript';
import { proseClass } from './proseClass';
import { readingPlugins } from './readingPlugins';
import { readingSections } from './sections';

test.each([
  [
    'a scene with one action line',
    '---\nep: 1\n---\n1-1 日 内 客厅\n△门开了。\n林夏：你来了。\n陈默：嗯。\n',
    '### 1-1 日 内 客厅\n\n> △门开了。\n\n**林夏**：你来了。\n\n**陈默**：嗯。\n',
  ],
  [
    'two speakers in one line',
    '△一\n△二\n△三\n林夏：走。陈默：等等！林夏：不等。',
    '> △一\n> △二\n> △三\n\n**林夏**：走。\n\n**陈默**：等等！\n\n**林夏**：不等。',
  ],
  [
    'a quotation, a time and a note in brackets',
    [
      '1-1\n△门开了。',
      '林夏：她说：“走。”他说：“好。陈默：嗯。”',
      '林夏：手机屏幕 12:30',
      '12:30',
      '顾寒州（攥紧笔，OS）：我不信。陈默（低声，对林夏）：走。',
      '顾寒州 OS：我不信。陈默 （低声） ：上午 9:30 见。',
    ].join('\n'),
    [
      '1-1\n\n> △门开了。',
      '**林夏**：她说：“走。”他说：“好。陈默：嗯。”',
      '**林夏**：手机屏幕 12:30',
      '12:30',
      '**顾寒州（攥紧笔，OS）**：我不信。',
      '**陈默（低声，对林夏）**：走。',
      '**顾寒州OS**：我不信。',
      '**陈默（低声）**：上午 9:30 见。',
    ].join('\n\n'),
  ],
  [
    'notes with colons, other signs and words that are no scene',
    [
      '1-2 会议室 夜/外',
      '1-3 會議室 日/內',
      '▲ 灯灭。',
      '【特写：合同】',
      '（字幕：三天后）',
      '2-3 天内',
      '【林夏】：走。（低声）陈默：嗯。（推门：一声）',
    ].join('\n'),
    [
      '### 1-2 会议室 夜/外\n### 1-3 會議室 日/內',
      '> ▲ 灯灭。',
      '【特写：合同】\n（字幕：三天后）\n2-3 天内',
      '**【林夏】**：走。',
      '**（低声）陈默**：嗯。（推门：一声）',
    ].join('\n\n'),
  ],
  [
    'what a hero of a novel has gained',
    '▲力量：10\n▲敏捷：8\n▲智力：9',
    '▲力量：10\n▲敏捷：8\n▲智力：9',
  ],
  [
    'a diary',
    '2027-01-01 晴\n▲获得经验+100\n他说：走。后来：没有后来。',
    '2027-01-01 晴\n▲获得经验+100\n他说：走。后来：没有后来。',
  ],
  ['two action lines and no scene', '△一\n△二\n林夏：走。', '△一\n△二\n林夏：走。'],
  ['a chapter', '他说：“走。”\n', '他说：“走。”\n'],
])('%s', (_what, script, formatted) => {
  expect(formatDramaScript(script)).toBe(formatted);
});

test('the page of a script hides its signs and leaves those in its sentences', () => {
  const text = '> △门**开**了△。\n> ▲ 灯灭。\n\n△是三角。';
  const drawn = renderToStaticMarkup(createElement(Markdown, { text, plugins: [hideActionSigns] }));
  expect(drawn.replace(/>\n/g, '>')).toBe(
    '<blockquote><p><span data-sign="△"></span>门<strong>开</strong>了△。\n<span data-sign="▲ "></span>灯灭。</p></blockquote><p>△是三角。</p>',
  );
});

test('a long text is cut between blocks only, and loses nothing', () => {
  const block = `雾。${'船'.repeat(1500)}`;
  const list = `- 甲\n\n  乙\n\n- ${'丙'.repeat(9000)}`;
  const code = `\`\`\`\n${'a\n\n'.repeat(4000)}b\n\`\`\``;
  const text = [...Array(20).fill(block), list, code, block].join('\n\n');
  const sections = readingSections(text);
  expect(sections.length).toBeGreaterThan(3);
  expect(sections.join('\n')).toBe(text);
  expect(sections.filter((section) => section.includes('- 甲'))).toEqual([
    expect.stringContaining(list),
  ]);
  expect(sections.filter((section) => section.includes('```'))).toEqual([
    expect.stringContaining(code),
  ]);
  expect(readingSections(`${text}\n\n[a]: b.md`)).toHaveLength(1);
});

test('a scene begins behind two blank lines, also where a long text is cut', () => {
  const scenes = Array.from({ length: 4 }, (_, i) => `${i}\n\n${'船'.repeat(5000)}`);
  const drawn = readingSections(scenes.join('\n\n\n')).map((text) =>
    renderToStaticMarkup(createElement(Markdown, { text, plugins: readingPlugins })),
  );
  expect(drawn.length).toBeGreaterThan(1);
  expect(drawn.join('').match(/<p class="scene-start">\d/g)).toHaveLength(3);
});

test('only the bold word that begins a line is who speaks', () => {
  const text = '**林夏**：我**不**签。\n\n（镜头推近**戒指**）';
  const drawn = renderToStaticMarkup(createElement(Markdown, { text, plugins: readingPlugins }));
  expect(drawn.match(/<strong[^>]*>/g)).toEqual([
    '<strong class="speaker">',
    '<strong>',
    '<strong>',
  ]);
});

test.each(['一  \n二', '一\\\n二', '一<br>二', '一<br>\n二'])('%j has no empty line', (text) => {
  const drawn = renderToStaticMarkup(createElement(Markdown, { text, plugins: readingPlugins }));
  expect(drawn).toBe('<p>一<br/>二</p>');
});

test('a sign on a line of its own stays what it is, and a list may have an empty item', () => {
  const text = '1.\n\n雾起。\n\n*\n\n#\n\n> 甲\n\n1.\n2. 乙';
  const drawn = renderToStaticMarkup(createElement(Markdown, { text, plugins: readingPlugins }));
  expect(drawn.replace(/>\n/g, '>')).toBe(
    '<p>1.</p><p>雾起。</p><p>*</p><p>#</p><blockquote><p>甲</p></blockquote><ol><li></li><li>乙</li></ol>',
  );
});

test('tags are left out, and what stands between them or only looks like one is not', () => {
  const text =
    '<div align="center">\n  第一章<br>\n  <SSS>\n</div>\n\n恭喜获得<SSS>级<u>装备</u>。<!-- 伏笔 -->\n\n<!--\n\n伏笔\n\n-->';
  const drawn = renderToStaticMarkup(createElement(Markdown, { text, plugins: readingPlugins }));
  expect(drawn).toBe('<p>第一章\n&lt;SSS&gt;</p>\n<p>恭喜获得&lt;SSS&gt;级装备。</p>');
});

test.each([
  ['# 第一章\n\n　　雾起。\n\n　　船来。\n', true],
  ['雾起。\n\n船来。\n\n　　灯灭。\n', false],
])('%j is indented by its author: %j', (text, isIndented) => {
  expect(proseClass('正文/第一章.md', text).includes('has-own-indent')).toBe(isIndented);
});

test.each([
  ['# The Lamp’s End\n\n“Don’t,” he said in 中文.\n', true],
  ['# 第一章 The End\n\n“Don’t,”他说。船来了，又走了。\n', false],
])('%j is set as Latin text: %j', (text, isLatin) => {
  expect(proseClass('英文版/Chapter 001.md', text).includes('is-latin')).toBe(isLatin);
});
