import {
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { type BookImportJob, type BookImportProgress, hasEnded } from '../../shared/records/book';
import type { Page } from '../channels';
import { bookHandlers as books } from './handlers';
import { failInterruptedImports, writeImportJob } from './importJobs';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-books-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

const volume = (from: number, to: number, word: string) =>
  Array.from({ length: to - from + 1 }, (_, i) => `第${from + i}章 ${word}${i}\n　　${word}散了。`);

async function upload(name: string, lines: readonly string[]): Promise<string> {
  const path = join(folder, name);
  await writeFile(path, lines.join('\n'));
  return path;
}

/** Imports, waits for the end, and answers what the page heard. */
async function importBook(filePaths: readonly string[], bookName?: string) {
  const heard: BookImportProgress[] = [];
  const page = {
    isDestroyed: () => false,
    send: (_: string, progress: BookImportProgress) => heard.push(progress),
  } as unknown as Page;
  const { jobId } = await books.startBookImport({ filePaths, bookName }, page);
  await vi.waitFor(() => expect(heard.some(hasEnded)).toBe(true));
  expect(heard.every((progress) => progress.jobId === jobId)).toBe(true);
  return heard;
}

const bookOf = async (bookName: string) =>
  (await books.listBooks()).find((book) => book.bookName === bookName);
const pathsOf = async (bookName: string) =>
  ((await bookOf(bookName))?.assets ?? []).flatMap(({ filePath }) => filePath ?? []);
const sourceFolder = async (bookName: string) =>
  join(await books.bookLibraryRoot(), bookName, '原文');

test('three files become one book, a fourth one comes behind them', async () => {
  const files = [
    await upload('卷一.txt', volume(1, 3, '雾')),
    await upload('卷二.txt', volume(4, 5, '灯')),
    await upload('卷三.txt', volume(1, 2, '雪')),
  ];
  const heard = await importBook(files, '雾渡 Vol.1');
  expect(heard.map(({ stage, percent, doneAssets }) => [stage, percent, doneAssets])).toEqual([
    ['reading', 0, 0],
    ['reading', 3, 1],
    ['reading', 7, 2],
    ['reading', 10, 3],
    ['splitting', 15, 3],
    ['indexing', 90, 3],
    ['indexing', 99, 3],
    ['done', 100, 3],
  ]);
  expect(await bookOf('雾渡 Vol.1')).toMatchObject({
    title: '雾渡 Vol.1',
    chapterCount: 7,
    confidence: 1,
    cleaning: { applied: false },
    assets: [
      { assetId: '卷一', fileName: '卷一.txt', chapterCount: 3, analysisState: 'done' },
      { assetId: '卷二', chapterCount: 2 },
      { assetId: '卷三', chapterCount: 2 },
    ],
  });

  const more = [...(await pathsOf('雾渡 Vol.1')), await upload('卷四.txt', volume(3, 3, '雨'))];
  expect((await importBook(more, '雾渡 Vol.1')).at(-1)?.stage).toBe('done');
  expect(await bookOf('雾渡 Vol.1')).toMatchObject({ chapterCount: 8, assets: { length: 4 } });
  const ledger = await books.readBookLedger('雾渡 Vol.1');
  expect(ledger?.source).toMatchObject({
    mergeCount: 2,
    files: [{ batchNo: 1 }, { batchNo: 1 }, { batchNo: 1 }, { batchNo: 2, fromGlobalNo: 8 }],
  });
  expect(ledger?.deconstruction.uncoveredRanges).toEqual([{ from: 1, to: 8 }]);
  expect((await books.syncLedger('雾渡 Vol.1'))?.source.mergeCount).toBe(2);
  expect(await readdir(await sourceFolder('雾渡 Vol.1'))).toHaveLength(4);
});

test('a corrected file takes the place of the old copy, which stays', async () => {
  expect((await importBook([await upload('错.txt', ['雾散了。'])], '改')).at(-1)?.stage).toBe(
    'failed',
  );
  await importBook([await upload('错.txt', volume(1, 2, '雾'))], '改');
  // The same size, and other words.
  await importBook([await upload('错.txt', volume(1, 2, '云'))], '改');
  expect((await readdir(await sourceFolder('改'))).sort()).toEqual([
    '错-2.txt',
    '错-3.txt',
    '错.txt',
  ]);
  expect(await bookOf('改')).toMatchObject({ assets: [{ analysisState: 'done' }] });
  const chapter = join(await books.bookLibraryRoot(), '改', 'chapters', 'ch001.txt');
  expect(await readFile(chapter, 'utf8')).toContain('云散了');
  await importBook([join(folder, '错.txt')], '改');
  expect(await readdir(await sourceFolder('改'))).toHaveLength(3);
});

test('cleaning changes the copies and the chapters, never the file of the author', async () => {
  const lines = [
    '第1章 雾',
    '　　雾散了。',
    '请收藏本站：www.example.com',
    '第2章 灯',
    '　　灯灭了。',
  ];
  const own = await upload('脏.txt', lines);
  await importBook([own]);
  // A crash during the split leaves a whole book without its ledger.
  await rm(join(await books.bookLibraryRoot(), '脏', '拆书总控.json'));
  expect(await books.inspectBookSource('脏')).toMatchObject({
    chapterCount: 2,
    cleaning: { applied: false, removedByRule: { 'site-notice': 1 } },
    reasons: [],
  });
  // What was read of the chapters before is not outdated by it.
  const chapter = join(await books.bookLibraryRoot(), '脏', 'chapters', 'ch001.txt');
  await utimes(chapter, 1000, 1000);
  expect(await books.cleanBookSource('脏')).toMatchObject({ cleaning: { applied: true } });
  expect((await stat(chapter)).mtimeMs).toBe(1_000_000);
  expect(await readFile(chapter, 'utf8')).not.toContain('请收藏');
  expect((await books.readBookLedger('脏'))?.source.mergeCount).toBe(1);
  const copy = await readFile(join(await sourceFolder('脏'), '脏.txt'), 'utf8');
  expect(copy).toBe('第1章 雾\n　　雾散了。\n第2章 灯\n　　灯灭了。\n');
  expect(await readFile(own, 'utf8')).toBe(lines.join('\n'));
  expect((await books.inspectBookSource('脏')).cleaning?.removedLines).toBe(0);
  expect(await readdir(join(await books.bookLibraryRoot(), '脏'))).not.toContain('.clean-out');
});

test('a library that was copied cleans its own texts, and never those that it came from', async () => {
  const library = await books.bookLibraryRoot();
  const former = join(folder, '旧家');
  await importBook([
    await upload('搬.txt', [...volume(1, 2, '雾'), '请收藏本站：www.example.com']),
  ]);
  await cp(join(library, '搬'), join(former, '搬'), { recursive: true });
  for (const name of ['manifest.json', '拆书总控.json']) {
    const file = join(library, '搬', name);
    const record = await readFile(file, 'utf8');
    expect(record).toContain(library);
    await writeFile(file, record.replaceAll(library, former));
  }
  expect((await books.syncLedger('搬'))?.source.mergeCount).toBe(1);
  const copy = join(await sourceFolder('搬'), '搬.txt');
  expect(await pathsOf('搬')).toEqual([copy]);
  expect(await books.cleanBookSource('搬')).toMatchObject({ cleaning: { applied: true } });
  expect(await readFile(copy, 'utf8')).not.toContain('请收藏');
  expect(await readFile(join(former, '搬', '原文', '搬.txt'), 'utf8')).toContain('请收藏');
});

describe('an import that fails', () => {
  test.each([
    ['no files', [], '至少需要一个 TXT 文件。', 0],
    ['a missing file', ['卷一.txt', '无.txt', '卷二.txt'], '文件不存在：', 3],
    ['no chapters', ['散.txt'], '分章完成但一章都没解析出来', 90],
  ])('for %s says why', async (what, names, reason, percent) => {
    await upload('散.txt', ['雾散了。']);
    const heard = await importBook(
      names.map((name) => join(folder, name)),
      `坏-${what}`,
    );
    expect(heard.at(-1)).toMatchObject({ stage: 'failed', percent });
    expect(heard.at(-1)?.error).toContain(reason);
  });

  test('leaves the chapters that a book has', async () => {
    await importBook([await upload('好.txt', volume(1, 2, '雾'))], '好');
    const heard = await importBook([join(folder, '散.txt')], '好');
    expect(heard.at(-1)?.stage).toBe('failed');
    expect(await bookOf('好')).toMatchObject({ chapterCount: 2, assets: [{ assetId: '好' }, {}] });
  });

  test('keeps its book on the shelf until its files or the book are taken out', async () => {
    expect(await bookOf('坏-a missing file')).toMatchObject({
      title: '坏-a missing file',
      chapterCount: 0,
      assets: [
        { fileName: '卷一.txt', analysisState: 'failed', analysisError: expect.any(String) },
        { fileName: '无.txt' },
        { fileName: '卷二.txt' },
      ],
    });
    expect(await books.removeBookImportFile('坏-a missing file', join(folder, '无.txt'))).toBe(
      true,
    );
    expect(await bookOf('坏-a missing file')).toMatchObject({ assets: { length: 2 } });
    expect(await books.removeBookImportFile('坏-a missing file', '无.txt')).toBe(false);
    for (let i = 0; i < 2; i++) expect(await books.deleteBook('坏-a missing file')).toBe(true);
    expect(await bookOf('坏-a missing file')).toBeUndefined();
  });

  test('because the workbench ended can be repeated', async () => {
    const job: BookImportJob = {
      jobId: 'book-import-1-abc',
      bookName: '断',
      filePaths: [join(folder, '卷一.txt')],
      stage: 'splitting',
      percent: 15,
      doneAssets: 1,
      totalAssets: 1,
      createdAt: '2026-01-01T00:00:00.000Z',
      updatedAt: '2026-01-01T00:00:00.000Z',
    };
    await writeImportJob(job);
    expect((await bookOf('断'))?.assets[0]?.analysisState).toBe('pending');
    await failInterruptedImports();
    expect((await bookOf('断'))?.assets[0]).toMatchObject({
      analysisState: 'failed',
      analysisError: '导入被中断，请重试。',
    });
    await importBook(job.filePaths, '断');
    expect((await bookOf('断'))?.assets).toMatchObject([{ analysisState: 'done' }]);
  });

  test.each(['a/b', '..', '.雾', 'a..b', '\\雾'])(
    'the name %s is refused at once',
    async (name) => {
      await expect(
        books.startBookImport({ filePaths: [], bookName: name }, {} as Page),
      ).rejects.toThrow('书名不能包含路径分隔符');
    },
  );
});

test('a folder with an odd name fails nothing', async () => {
  await mkdir(join(await books.bookLibraryRoot(), 'a..b'), { recursive: true });
  await expect(books.listBooks()).resolves.toBeInstanceOf(Array);
  expect(await books.deleteBook('a..b')).toBe(false);
  await expect(async () => books.syncLedger('.雾')).rejects.toThrow('非法书名：.雾');
  expect(await books.readBookLedger('没有')).toBeNull();
});
