import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { Converter } from 'opencc-js';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';

const SCRIPT = resolve('skills/tool-split-chapters/scripts/split-chapters.mjs');
const TEXT = '　　雾从山脚漫上来，石阶湿得发亮，他提着灯一步一步往上走。\n　　“到了。”她说。';

const chapters = (...headings: string[]) =>
  headings.map((name) => `${name}\n\n${TEXT}`).join('\n\n');
const plain = ['第一章 山门', '第二章 初见', '第三章 夜雨'];
const contents = ['第一章 山门', '第二章 初见', '第三章 夜雨', '第四章 归途'];

/** Texts as they are found, and the chapters that an author would see in them. */
const texts: readonly (readonly [what: string, text: string, headings: readonly string[]])[] = [
  ['Chinese figures', chapters(...plain), plain],
  ['Arabic figures', chapters('第1章 山门', '第2章 初见'), ['第1章 山门', '第2章 初见']],
  ['wide figures', chapters('第１章　山门', '第２章　初见'), ['第１章　山门', '第２章　初见']],
  ['leading zeros', chapters('第001章：山门', '第002章：初见'), ['第001章：山门', '第002章：初见']],
  ['no titles', chapters('第一章', '第二章', '第三章'), ['第一章', '第二章', '第三章']],
  ['no blank before the title', chapters('第九章山门', '第十章初见'), ['第九章山门', '第十章初见']],
  [
    'titles that ask and shout',
    chapters('第一章 你是谁？', '第二章 杀！'),
    ['第一章 你是谁？', '第二章 杀！'],
  ],
  [
    'titles that end like sentences, and sentences like titles',
    `${chapters('第一章 山门。', '第二章 原来是你。')}\n第一章 写的是他。\n第三章 明天再写。\n${chapters('第三章 夜雨', '第四章 归途。')}`,
    ['第一章 山门。', '第二章 原来是你。', '第三章 夜雨', '第四章 归途。'],
  ],
  [
    'titles that begin as an end would',
    chapters('第一章 终于', '第二章 完美', '第三章 结束与开始'),
    ['第一章 终于', '第二章 完美', '第三章 结束与开始'],
  ],
  [
    'ends that are told, and one that is a title',
    `${chapters('第一章 山门')}\n第一章 完\n${chapters('第二章 终')}`,
    ['第一章 山门', '第二章 终'],
  ],
  [
    'numbers that grow longer than their zeros',
    chapters('08山门', '09初见', '10夜雨', '11归途'),
    ['08山门', '09初见', '10夜雨', '11归途'],
  ],
  [
    'numbers in the middle of numbered chapters',
    `${chapters('1、山门', '2、初见')}\n1:0\n${chapters('3、夜雨', '4、归途', '5、渡口')}`,
    ['1、山门', '2、初见', '3、夜雨', '4、归途', '5、渡口'],
  ],
  [
    'chapters of other books in numbered ones',
    `${chapters('1、山门', '2、初见')}\n　　第三章\n${chapters('3、夜雨')}\n　　第三章\n${chapters('4、归途', '5、渡口')}`,
    ['1、山门', '2、初见', '3、夜雨', '4、归途', '5、渡口'],
  ],
  [
    'a heading that is written in another way',
    chapters('第一章 山门', '2章 初见', '第三章夜雨', '第四节 归途', '第五章 渡口'),
    ['第一章 山门', '2章 初见', '第三章夜雨', '第四节 归途', '第五章 渡口'],
  ],
  [
    'parts of numbered chapters',
    chapters(...['1、山门', '2、初见', '3、夜雨'].flatMap((name) => [name, '一', '二', '三'])),
    ['1、山门', '2、初见', '3、夜雨'],
  ],
  [
    'titles with sentences in them',
    chapters('第一章 “到了。”', '第二章 我来了。你呢？', '第三章 雾，'),
    ['第一章 “到了。”', '第二章 我来了。你呢？', '第三章 雾，'],
  ],
  [
    'titles that go on like sentences, behind a gap',
    `${chapters('第九章山门')}\n第十一章里会写到他\n${chapters('第十一章来者不善', '第十二章上山')}`,
    ['第九章山门', '第十一章来者不善', '第十二章上山'],
  ],
  [
    'several chapters in one',
    chapters('第12-13章 渡口', '第十四、十五章 归途', '第16、17、18章 雪', '第19章 灯'),
    ['第12-13章 渡口', '第十四、十五章 归途', '第16、17、18章 雪', '第19章 灯'],
  ],
  [
    'sections in each chapter',
    chapters('第一章 山门', '第一节 石阶', '第二章 初见', '第一节 灯'),
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'old novels',
    chapters('第一回 雾锁山门', '第二回 灯照石阶'),
    ['第一回 雾锁山门', '第二回 灯照石阶'],
  ],
  ['episodes', chapters('第1话 山门', '第2话 初见'), ['第1话 山门', '第2话 初见']],
  [
    'sentences that begin like headings',
    `${chapters('第一章 山门')}\n第一章的故事到此为止。\n第二回合开始了\n第三节课\n${chapters('第二章 初见')}`,
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'a line of signs that never ends',
    `${chapters('第一章 山门')}\n${'-'.repeat(500_000)}\n${chapters('第二章 初见')}`,
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'volumes that begin again',
    chapters('第一卷 雾', '第一章 山门', '第二章 初见', '第二卷 灯', '第一章 下山', '第二章 入城'),
    ['第一章 山门', '第二章 初见', '第一章 下山', '第二章 入城'],
  ],
  [
    'the volume in each heading',
    chapters('第一卷 雾 第一章 山门', '第一卷 雾 第二章 初见'),
    ['第一卷 雾 第一章 山门', '第一卷 雾 第二章 初见'],
  ],
  [
    'a word before',
    chapters('正文 第一章 山门', '正文 第二章 初见'),
    ['正文 第一章 山门', '正文 第二章 初见'],
  ],
  [
    'the name of the book before',
    chapters('《雾渡》第一章 山门', '《雾渡》第二章 初见'),
    ['《雾渡》第一章 山门', '《雾渡》第二章 初见'],
  ],
  [
    'ornaments',
    chapters('☆、第一章 山门', '【第二章 初见】', '=== 第三章 夜雨 ==='),
    ['☆、第一章 山门', '【第二章 初见】', '=== 第三章 夜雨 ==='],
  ],
  [
    'prologue, epilogue, side stories',
    chapters('楔子', '第一章 山门', '尾声', '番外 灯', '番外二 雾', '番外之雪'),
    ['楔子', '第一章 山门', '尾声', '番外 灯', '番外二 雾', '番外之雪'],
  ],
  [
    'the same, as their chapters are written',
    chapters(
      '☆、楔子',
      '正文 第一章 山门',
      '正文 尾声',
      '【番外】灯',
      '番外第一章 雾',
      '《雾渡》后记',
    ),
    ['☆、楔子', '正文 第一章 山门', '正文 尾声', '【番外】灯', '番外第一章 雾', '《雾渡》后记'],
  ],
  ['traditional characters', chapters('第一節 山門', '尾聲'), ['第一節 山門', '尾聲']],
  ['a table of contents', `目录\n${contents.join('\n')}\n\n${chapters(...contents)}`, contents],
  [
    'a table and a summary',
    `${contents.join('\n')}\n内容简介：一个守灯人的故事。\n${chapters(...contents)}`,
    contents,
  ],
  ['a table in one line', `${contents.join('  ')}\n${chapters(...contents)}`, contents],
  [
    'a table that promises more',
    `${[...contents, '第五章 雪'].join('\n')}\n${chapters(...contents)}`,
    contents,
  ],
  [
    'a heading above each page',
    chapters('第一章 山门(1/2)', '第一章 山门(2/2)', '第二章 初见'),
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'a page that came twice',
    chapters('第一章 山门', '第一章 山门', '第二章 初见'),
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'a heading that is said again',
    `第一章 山门\n第一章 山门\n${TEXT}\n${chapters('第二章 初见')}`,
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'one number for two chapters',
    chapters('第一章 山门', '第一章 初见'),
    ['第一章 山门', '第一章 初见'],
  ],
  ['numbers alone', chapters('1', '2', '3'), ['1', '2', '3']],
  [
    'numbers with titles',
    chapters('1、山门', '2、初见', '3、夜雨'),
    ['1、山门', '2、初见', '3、夜雨'],
  ],
  [
    'numbers in brackets',
    chapters('【001】山门', '【002】初见', '【003】夜雨'),
    ['【001】山门', '【002】初见', '【003】夜雨'],
  ],
  [
    'numbers with zeros',
    chapters('001山门', '002初见', '003夜雨'),
    ['001山门', '002初见', '003夜雨'],
  ],
  ['Chinese numbers alone', chapters('一', '二', '三'), ['一', '二', '三']],
  [
    'English headings',
    chapters('Chapter 1 Gate', 'Chapter 2 Rain', 'Chapter 3'),
    ['Chapter 1 Gate', 'Chapter 2 Rain', 'Chapter 3'],
  ],
  [
    'titles alone',
    chapters('楔子', '山门', '初见', '夜雨').replaceAll(TEXT, `${TEXT}\n`.repeat(6)),
    ['楔子', '山门', '初见', '夜雨'],
  ],
  [
    'what is left of a web page',
    chapters('<h1>第一章 山门</h1>', '&nbsp;&nbsp;第二章 初见'),
    ['第一章 山门', '第二章 初见'],
  ],
  ['marks alone', chapters('☆、山门', '☆、初见', '☆、夜雨'), ['☆、山门', '☆、初见', '☆、夜雨']],
  [
    'votes asked for in titles',
    chapters('第一章 山门（求月票！）', '第二章 初见【第一更，求订阅】'),
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'pages named in the table',
    `${contents.map((name, i) => `${name}......${i}`).join('\n')}\n${chapters(...contents)}`,
    contents,
  ],
  [
    'the end of each chapter told',
    chapters('第一章 山门', '第二章 初见').replaceAll('说。', '说。\n第一章 完'),
    ['第一章 山门', '第二章 初见'],
  ],
  [
    'volumes without an ordinal',
    chapters('卷一 雾', '第一章 山门', '卷二', '第一章 下山'),
    ['第一章 山门', '第一章 下山'],
  ],
  ['line ends of Windows', chapters(...plain).replaceAll('\n', '\r\n'), plain],
  ['line ends of old machines', chapters(...plain).replaceAll('\n', '\r'), plain],
  [
    'notices of a site',
    `请收藏本站：www.example.com\n${chapters(...plain).replaceAll('说。', '说。（本章未完，请翻页）')}\n感谢书友打赏，求月票`,
    plain,
  ],
  [
    'a script that never ends',
    `第一章 山门\n<script>\n${TEXT}\n${chapters('第二章 初见')}`,
    ['第一章 山门', '第二章 初见'],
  ],
  ['a text without any heading', TEXT, ['一个没有标题的文件']],
];

let folder: string;
const fileOf = (index: number) =>
  `${texts[index]?.[1] === TEXT ? '一个没有标题的文件' : index}.txt`;
const json = async (path: string) => JSON.parse(await readFile(join(folder, path), 'utf8'));

async function split(...args: string[]) {
  const { stdout } = await promisify(execFile)(process.execPath, [SCRIPT, ...args, '--json']);
  return JSON.parse(stdout);
}
const inputs = (...paths: string[]) => paths.flatMap((path) => ['--input', join(folder, path)]);

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-split-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

const headingsOf = async (out: string): Promise<string[][]> =>
  (await json(`${out}/章节索引.json`)).assets.map(
    ({ chapters }: { chapters: { heading: string }[] }) => chapters.map(({ heading }) => heading),
  );

describe('texts of many kinds', () => {
  let found: string[][];
  let cleaned: string[][];
  let again: string[][];
  beforeAll(async () => {
    // Each tells something else: a file that holds another would take its place.
    const own = (text: string, i: number) => `${text.replaceAll('发亮', `发亮${i}`)}\n${i}`;
    await Promise.all(texts.map(([, text], i) => writeFile(join(folder, fileOf(i)), own(text, i))));
    const all = inputs(...texts.map((_, i) => fileOf(i)));
    await split(...all, '--out', join(folder, 'raw'), '--title', '众书');
    const copies = join(folder, 'copies');
    await split(...all, '--out', join(folder, 'clean'), '--clean', '--clean-out', copies);
    await split(
      ...inputs(...texts.map((_, i) => `copies/${i}.txt`)),
      '--out',
      join(folder, 'again'),
    );
    [found, cleaned, again] = (await Promise.all(['raw', 'clean', 'again'].map(headingsOf))) as [
      string[][],
      string[][],
      string[][],
    ];
  });
  test.each(texts.map(([what, , headings], index) => [what, index, headings] as const))(
    '%s',
    (_, index, headings) => {
      expect(found[index]).toEqual(headings);
      expect(cleaned[index]).toEqual(headings);
      if (headings.length > 1) expect(again[index]).toEqual(headings);
    },
  );
});

const TWO = '第一章 山门\r\n　　雾从山脚漫上来。\r\n第二章 初见\r\n　　“到了。”她说。\r\n';
const GB18030 =
  'tdrSu9XCIMm9w8UNCqGhoaHO7bTTyb29xcL+yc/AtKGjDQq12rb+1cIgs/W8+w0KoaGhoaGwtb3By6GjobHL/cu1oaMNCg==';
const UTF16 = Buffer.from(TWO, 'utf16le');

test.each([
  ['UTF-8 with a mark', Buffer.from(`\uFEFF${TWO}`)],
  ['GB18030', Buffer.from(GB18030, 'base64')],
  ['UTF-16 with a mark', Buffer.concat([Buffer.from([0xff, 0xfe]), UTF16])],
  ['UTF-16 without one', UTF16],
  ['UTF-8 with zeros behind it', Buffer.concat([Buffer.from(TWO), Buffer.alloc(9)])],
  ['UTF-16 the other way round', Buffer.concat([Buffer.from([0xff, 0xfe]), UTF16]).swap16()],
  ['UTF-8 with a torn character', Buffer.concat([Buffer.from(TWO), Buffer.from([0xe9, 0x9b])])],
])('reads %s', async (name, bytes) => {
  await writeFile(join(folder, `${name}.txt`), bytes);
  await split(...inputs(`${name}.txt`), '--out', join(folder, name));
  const { chapters } = await json(`${name}/manifest.json`);
  expect(chapters).toMatchObject([
    { globalNo: 1, number: 1, title: '山门', heading: '第一章 山门', chars: 8 },
    { globalNo: 2, number: 2, title: '初见', file: 'chapters/ch002.txt' },
  ]);
  const text = await readFile(join(folder, name, 'chapters/ch001.txt'), 'utf8');
  expect(text).toBe('第一章 山门\n\n　　雾从山脚漫上来。\n');
});

test('Chinese that is full of zeros is read the right way round', async () => {
  // Blanks that indent, and the most usual numeral, have theirs in the other half.
  const text = `${TWO}第三章 夜雨\n${'　　一步，一步，一步。\n'.repeat(99)}`;
  await writeFile(join(folder, '宽.txt'), Buffer.from(text, 'utf16le'));
  expect(await split(...inputs('宽.txt'), '--dry-run')).toMatchObject({ totalChapters: 3 });
});

test('a program that does not know GB18030 reads it all the same', async () => {
  await writeFile(join(folder, '旧.txt'), Buffer.from(GB18030, 'base64'));
  const ignorant = `const T = TextDecoder; globalThis.TextDecoder = class extends T {
    constructor(name, options) { if (/gb/.test(name)) throw new RangeError(name); super(name, options); }
  };`;
  const args = ['--import', `data:text/javascript,${encodeURIComponent(ignorant)}`, SCRIPT];
  const out = join(folder, '旧');
  await promisify(execFile)(process.execPath, [...args, ...inputs('旧.txt'), '--out', out]);
  const text = await readFile(join(out, 'chapters/ch002.txt'), 'utf8');
  expect(text).toBe('第二章 初见\n\n　　“到了。”她说。\n');
});

test('chapters in parts leave no doubt where they begin, and lost ones do', async () => {
  const parts = chapters(
    '第一章 雾（上）',
    '第一章 雾（下）',
    '第二章 灯（上）',
    '第二章 灯（下）',
  );
  await writeFile(join(folder, '上下.txt'), parts);
  expect(await split(...inputs('上下.txt'), '--dry-run')).toMatchObject({ confidence: 1 });
  await writeFile(join(folder, '上下.txt'), parts.replaceAll('第二章', '第九章'));
  expect(await split(...inputs('上下.txt'), '--dry-run')).toMatchObject({ confidence: 0.5 });
});

/** No encoder writes Big5 here, so its table is read from the decoder. */
function toBig5(text: string): Buffer {
  const decoder = new TextDecoder('big5');
  const table = new Map<string, readonly number[]>();
  for (let lead = 0xa1; lead < 0xfa; lead++) {
    for (let trail = 0x40; trail < 0xff; trail++) {
      table.set(decoder.decode(Uint8Array.of(lead, trail)), [lead, trail]);
    }
  }
  return Buffer.from(Array.from(text).flatMap((sign) => table.get(sign) ?? sign.charCodeAt(0)));
}

test('a text that would be garbage is refused, with a way out', async () => {
  const verse = '第一章 山門\n霧從山腳漫上來，他提著燈一步一步往上走，心裡想的是那個人的話。\n';
  await writeFile(join(folder, '繁.txt'), toBig5(verse.repeat(99)));
  const splitting = split(...inputs('繁.txt'), '--out', join(folder, '繁'));
  await expect(splitting).rejects.toThrow(/「繁.txt」.*Big5.*另存为 UTF-8/);
  for (const begin of ['PK\x03\x04', '\xd0\xcf\x11\xe0', '{\\rtf1']) {
    await writeFile(join(folder, '卷.txt'), begin, 'latin1');
    const document = split(...inputs('卷.txt'), '--dry-run');
    await expect(document).rejects.toThrow(/「卷.txt」.*Word.*纯文本/);
  }
  // An old poem has few of the usual words, and enough of them.
  const poem = '第一章 靜夜思\n床前明月光，疑是地上霜。舉頭望明月，低頭思故鄉。\n';
  await writeFile(join(folder, '詩.txt'), poem.repeat(50));
  expect(await split(...inputs('詩.txt'), '--dry-run')).toMatchObject({ ok: true });
});

const volume = (from: number, to: number, word: string) =>
  Array.from({ length: to - from + 1 }, (_, i) => {
    const number = from + i;
    return `第${number}章 ${word}${number}\n　　他提着灯，走到第${number}级石阶，说起了${word}。`;
  }).join('\n');

/** A chapter of which one sentence has stayed. */
const RETOLD = '$&\n　　第$1盏灯在风里晃了三下才灭。\n　　第$1个人没有回头，也没有说话。';

describe('several files', () => {
  beforeAll(async () => {
    const files = {
      '卷一.txt': volume(1, 3, '雾'),
      '-2.txt': volume(4, 5, '灯'),
      '同.txt': volume(1, 3, '雾'),
      '重.txt': volume(1, 2, '雪'),
      '叠.txt': volume(2, 4, '雪'),
      '断.txt': volume(9, 9, '雨'),
      '退.txt': volume(7, 7, '霜'),
      '外.txt': '番外 灯\n灯灭了。',
    };
    for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  });

  test('become one book, whose numbers run on', async () => {
    const names = [
      '卷一.txt',
      '-2.txt',
      '同.txt',
      '重.txt',
      '叠.txt',
      '断.txt',
      '退.txt',
      '外.txt',
    ];
    const options = ['--title', '--out', '--reference-book-id', '-书'];
    const said = await split(...inputs(...names), '--out', join(folder, '书'), ...options);
    expect(said).toMatchObject({ ok: true, totalChapters: 12, cleaning: { applied: false } });
    const manifest = await json('书/manifest.json');
    expect(manifest).toMatchObject({
      referenceBookId: '-书',
      book: { name: '--out', source: names, sourcePaths: names.map((name) => join(folder, name)) },
      ignoredInputs: [
        { assetId: '同', fileName: '同.txt', reason: expect.stringContaining('卷一') },
      ],
      crossAsset: {
        assets: [
          { assetId: '卷一', fromGlobalNo: 1, toGlobalNo: 3, volumeNos: [1], lastNumber: 3 },
          { assetId: '-2', fromGlobalNo: 4, toGlobalNo: 5, chapterCount: 2, firstNumber: 4 },
          { assetId: '重', fromGlobalNo: 6 },
          { assetId: '叠', fromGlobalNo: 8 },
          { assetId: '断', fromGlobalNo: 10 },
          { assetId: '退', fromGlobalNo: 11 },
          { assetId: '外', fromGlobalNo: 12, toGlobalNo: 12, firstNumber: null },
        ],
        relations: [
          { kind: 'first' },
          { kind: 'continues', previousAssetId: '卷一', assetId: '-2' },
          { kind: 'restarts' },
          { kind: 'continues', previousLastNumber: 2, currentFirstNumber: 3 },
          { kind: 'gap' },
          { kind: 'gap', previousLastNumber: 9, currentFirstNumber: 7 },
          { kind: 'unnumbered' },
        ],
        duplicates: [],
      },
    });
    expect(
      (await json('书/章节索引.json')).assets.map((a: { assetId: string }) => a.assetId),
    ).toEqual(['卷一', '-2', '同', '重', '叠', '断', '退', '外']);
    expect((await json('书/批次计划.json')).tiers.deep).toEqual({
      batchSize: 20,
      batches: [{ fromGlobalNo: 1, toGlobalNo: 12, volumeNos: [1, 2, 3, 4, 5, 6, 7] }],
    });
  });

  test.each([
    ['a prologue and a title', `楔子\n霜。\n${volume(1, 1, '霜')}\n${volume(2, 20, '雷')}`, 0],
    ['the titles alone', volume(1, 20, '霜').replaceAll('石阶', '山路'), 0],
    ['much of it, told anew', volume(1, 20, '霜').replace(/第(\d+)级.*/g, RETOLD), 20],
  ])('share %s: whether they are copies', async (_, text, count) => {
    await writeFile(join(folder, '原.txt'), `楔子\n雾。\n${volume(1, 20, '霜')}`);
    await writeFile(join(folder, '再.txt'), text);
    await split(...inputs('原.txt', '再.txt', '外.txt'), '--out', join(folder, '双'));
    const { relations, duplicates } = (await json('双/manifest.json')).crossAsset;
    expect(duplicates).toHaveLength(count);
    expect(relations[1].kind).toBe(count > 0 ? 'overlaps' : 'restarts');
  });

  test('tell a chapter once that comes again in a later one', async () => {
    const foreword = '前言\n这本书写了三年，断过两次更。';
    const files = {
      站一: `${foreword}\n${volume(1, 6, '霜')}`,
      站二: volume(1, 9, '霜'),
      站三: volume(5, 8, '霜'),
      站四: `${foreword}\n${volume(4, 6, '霜')}`,
    };
    for (const [name, text] of Object.entries(files)) {
      await writeFile(join(folder, `${name}.txt`), text);
    }
    await split(...inputs('站一.txt', '站二.txt', '站三.txt'), '--out', join(folder, '站'));
    expect(await json('站/manifest.json')).toMatchObject({
      totalChapters: 10,
      ignoredInputs: [{ assetId: '站三' }],
      crossAsset: {
        assets: [{ toGlobalNo: 7 }, { fromGlobalNo: 8, toGlobalNo: 10, firstNumber: 7 }],
        relations: [{ kind: 'first' }, { kind: 'continues' }],
        duplicates: [],
      },
    });
    // Its first chapters would stand behind the others.
    await split(...inputs('站四.txt', '站二.txt'), '--out', join(folder, '站'));
    expect((await json('站/manifest.json')).crossAsset.relations[1].kind).toBe('overlaps');
  });

  test.each([
    [
      'a sentence that all chapters share',
      /级石阶/g,
      '级石阶，脚印已经看不清了。\n　　她在石阶上等到',
    ],
    [
      'the notice of a site, twice behind each sentence',
      /第(\d+)级.*/g,
      `${RETOLD}\n`.replaceAll('\n', '\n一秒记住本站地址，随时回来接着看。\n'.repeat(2)),
    ],
  ])('give way to a longer one that begins with them: %s', async (_, sentence, told) => {
    const story = (to: number) => volume(1, to, '霜').replace(sentence, told);
    await writeFile(join(folder, '旧文.txt'), story(9));
    await writeFile(join(folder, '新文.txt'), story(12));
    await split(...inputs('旧文.txt', '新文.txt'), '--out', join(folder, '续'));
    expect(await json('续/manifest.json')).toMatchObject({
      totalChapters: 12,
      ignoredInputs: [{ assetId: '旧文' }],
      crossAsset: { duplicates: [] },
    });
  });

  test('give a new package in place of the old one, and none in a dry run', async () => {
    const out = join(folder, '换');
    await split(...inputs('卷一.txt'), '--out', out);
    await split(...inputs('-2.txt'), '--out', out);
    expect(await readdir(join(out, 'chapters'))).toEqual(['ch001.txt', 'ch002.txt']);
    expect((await readdir(out)).sort()).toEqual(
      [
        'chapters',
        'manifest.json',
        '合并章节索引.json',
        '批次计划.json',
        '指纹.json',
        '章节索引.json',
      ].sort(),
    );
    const before = await readdir(folder);
    expect(await split(...inputs('卷一.txt'), '--dry-run')).toMatchObject({ totalChapters: 3 });
    expect(await readdir(folder)).toEqual(before);
  });
});

test('what a site left in a text is told, and taken out on demand', async () => {
  const lines = [
    '目录',
    '第1章 雾',
    '第2章 灯',
    '第3章 雪',
    '手机用户请访问 m.example.com 阅读最新章节',
    '第1章 雾',
    '　　“求月票！”他对着镜头喊。',
    '　　他把灯放下。（本章未完，请点击下一页继续阅读）',
    '<script>',
    'show_ads();',
    '</script>',
    'www.example.com',
    '------------------------',
    '章节错误，点此举报',
    '第1章 雾',
    '　　她在 www.shan.com 上找到了那盏灯的来历，字小得看不清。“走。”',
    '第2章 灯',
    '　　灯灭了。',
    '求推荐票，求收藏！',
    '第3章 雪',
    '　　***',
    '　　雪停了。',
  ];
  await writeFile(join(folder, '杂.txt'), lines.join('\n'));
  const said = await split(...inputs('杂.txt'), '--dry-run');
  expect(said.cleaning).toMatchObject({
    applied: false,
    removedLines: 8,
    removedByRule: {
      'site-notice': 1,
      'error-overlay': 1,
      'script-block': 3,
      'url-only': 1,
      'promo-line': 1,
      'decoration-only': 1,
      trim: 1,
    },
    trimmedLines: 1,
    mergedPageDuplicates: 1,
    droppedTocBlocks: 1,
    droppedTocLines: 4,
    suspicion: [{ line: 7 }, { line: 16 }],
  });
  const inTraditional = Converter({ from: 'cn', to: 'tw' });
  await writeFile(join(folder, '雜.txt'), inTraditional(lines.join('\n')));
  const { removedByRule } = (await split(...inputs('雜.txt'), '--dry-run')).cleaning;
  expect(removedByRule).toEqual(said.cleaning.removedByRule);
  const copies = ['--clean', '--clean-out', join(folder, '净')];
  await split(...inputs('杂.txt', '杂.txt'), '--out', join(folder, '洗'), ...copies);
  expect(await readFile(join(folder, '净/1.txt'), 'utf8')).toBe(
    [
      lines[5],
      lines[6],
      '　　他把灯放下。',
      lines[15],
      lines[16],
      lines[17],
      ...lines.slice(19),
      '',
    ].join('\n'),
  );
  expect((await json('洗/manifest.json')).cleaning.applied).toBe(true);
});

test('readers, streamers and collectors in a novel keep every sentence', async () => {
  const story = [
    '他四处求人收藏那幅画，没有一个人答应。',
    '主播求大家打赏，弹幕一片安静。',
    '读者求更新，书友投月票，她只是刷新页面。',
    '感谢榜上第一名的打赏，林夏对着镜头鞠躬。',
    '【首发：林夏、沈青】',
    '纸条夹在书里（记住，别回头），下一页继续写着他的名字。',
    '这本书首发于1987年，未经许可不得转载，印了三千册。',
    '浏览器弹出不支持的提示，内容加载失败，她把网址加入书签。',
    '收藏家把 www.shan.com 记在手机上。',
    '评价：<A>，获得称号<Lv3 藏家>。',
    '他在黑板上写下 document.write(1)，全班都笑了。',
  ];
  const notices = [
    '最新章节请到 www.example.com 阅读《藏家》',
    '新书上传，求收藏，求推荐票！',
    'document.write(ads);',
    // Only a site says this in every chapter.
    ...Array<string>(20).fill('章节错误,点此举报(免注册),我们会尽快处理.举报后请耐心等待。'),
  ];
  const text = ['第一章 求什么（求而不得）', ...story, ...notices, '第二章 灯', ...story].join(
    '\n',
  );
  await writeFile(join(folder, '藏家.txt'), text);
  const copies = ['--clean', '--clean-out', join(folder, '藏')];
  await split(...inputs('藏家.txt'), '--out', join(folder, '藏家'), ...copies);
  const left = text.split('\n').filter((line) => !notices.includes(line));
  expect((await readFile(join(folder, '藏/0.txt'), 'utf8')).trimEnd().split('\n')).toEqual(left);
});

const ink = (text: string) => text.replace(/\s+/g, '');
const wholeText = async (out: string, count: number) => {
  const files = Array.from({ length: count }, (_, i) => `ch${String(i + 1).padStart(3, '0')}.txt`);
  const texts = await Promise.all(
    files.map((name) => readFile(join(folder, out, 'chapters', name), 'utf8')),
  );
  return ink(texts.join(''));
};

test('no title makes a chapter vanish, whatever it begins and ends with', async () => {
  const decoder = new TextDecoder('gb18030');
  const rows = Array.from({ length: 40 }, (_, row) => 0xb0 + row);
  // The most common characters, as their encoding has them.
  const signs = rows.flatMap((row) =>
    Array.from({ length: 94 }, (_, i) => decoder.decode(Uint8Array.of(row, 0xa1 + i))),
  );
  const usual = signs.filter((sign) => /^[\u4e00-\u9fff]$/.test(sign));
  expect(usual).toHaveLength(3755);
  const forms = [
    (n: number, title: string) => `第${n}章 ${title}`,
    (n: number, title: string) => `第${n}回${title}`,
    (n: number, title: string) => `${n}、${title}`,
    (n: number, title: string) => `${String(n).padStart(3, '0')}${title}`,
  ];
  const texts = forms.map((heading, form) =>
    usual
      .map((sign, i) => {
        const title = `${sign}${i % 2 ? '' : usual.at(-i)}`;
        return `${heading(i + 1, title)}\n　　这是第${form}本书里的第${i}盏灯。\n`;
      })
      .join(''),
  );
  const names = texts.map((_, form) => `字${form}.txt`);
  await Promise.all(names.map((name, i) => writeFile(join(folder, name), texts[i] ?? '')));
  const said = await split(...inputs(...names), '--out', join(folder, '字'));
  expect(said).toMatchObject({ totalChapters: forms.length * usual.length, confidence: 1 });
  expect(await wholeText('字', said.totalChapters)).toBe(ink(texts.join('')));
});

test('nothing of a book is outside its chapters', async () => {
  const text = `书名：考核\n简介：一盏灯。\n第一卷 雾\n第一章 山门\n灯。\n第二部分：考核\n他往上走。\n第二章 初见\n灯。\n第二卷 灯\n写在前面。\n第三章 夜雨\n灯。\n第八册\n完。`;
  await writeFile(join(folder, '考核.txt'), text);
  const said = await split(...inputs('考核.txt'), '--out', join(folder, '考核'));
  expect(await wholeText('考核', said.totalChapters)).toBe(ink(text));
  expect((await json('考核/manifest.json')).volumes).toMatchObject([
    { name: '第一卷 雾', chapterCount: 2 },
    { name: '第二卷 灯', chapterCount: 1 },
  ]);
});

test('a chapter that the book had keeps its time under another number', async () => {
  const lines = ['　　他把最后一盏灯放在门外的石阶上。', '　　天亮以前，门里的人都睡着了。'];
  const text = `${volume(1, 4, '霜')}\n第5章 门\n${lines.join('\n第二节 夜\n')}`;
  await writeFile(join(folder, '时.txt'), text);
  const out = join(folder, '时');
  const chapter = (number: number) => join(out, `chapters/ch00${number}.txt`);
  await mkdir(join(out, 'chapters'), { recursive: true });
  // An older splitter took the first two for one, and a part for a chapter; a site had put its notice in.
  const [one, two, three, four, five, part] = text.split(/\n(?=第)/);
  const former = [`${one}\n${two}`, three, `${four}\n本书由某站整理。`, five, part];
  for (const [i, found] of former.entries()) {
    await writeFile(chapter(i + 1), `${found}\n`);
    await utimes(chapter(i + 1), i + 1, i + 1);
  }
  await split(...inputs('时.txt'), '--out', out);
  const found = await Promise.all([1, 2, 3, 4, 5].map((number) => stat(chapter(number))));
  expect(found.map(({ mtimeMs }) => mtimeMs)).toEqual([1000, 1000, 2000, 3000, 5000]);
  const moves = [
    [1, 1, 1],
    [2, 5, 1],
    [5, 5, 5],
  ];
  expect((await json('时/章号变动.json')).renumberings).toEqual([moves]);
});

test('a file that is not there is told in words, with a code', async () => {
  await expect(split(...inputs('无.txt'), '--dry-run')).rejects.toMatchObject({
    code: 1,
    stdout: '',
    stderr: expect.stringContaining('无.txt'),
  });
});
