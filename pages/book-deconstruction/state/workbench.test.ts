import { beforeEach, expect, test, vi } from 'vitest';
import type { ReferenceBookSummary } from '../../../shared/records/book';
import type { BookLedger } from '../../../shared/records/bookLedger';
import type {
  ActiveDeconstruction,
  ChapterRange,
  DeconstructionStatus,
} from '../../../shared/records/deconstruction';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import type { ConfirmRequest } from '../../stores/dialogRequest';
import type { ReferenceBook } from '../model/records';
import { createBook, selectBook } from './bookActions';
import { refreshLibrary } from './library';
import {
  backToSetup,
  closeReader,
  continueRecord,
  continueUncovered,
  openReader,
} from './resultActions';
import { checkRun, land, startRun } from './runActions';
import { addTxtFiles, askRemoveVolume, reorderVolumes, takeImportProgress } from './volumeActions';
import { changeDraft, shownBook, useWorkbench } from './workbench';

// The conversation behind the pages watches its thread.
vi.hoisted(() => vi.stubGlobal('ResizeObserver', class {}));

const get = useWorkbench.getState;
const initial = get();

const summaryOf = (bookName: string, ...chapters: readonly number[]) =>
  ({
    bookName,
    title: bookName,
    assets: chapters.map((chapterCount, index) => ({
      assetId: `卷${index}`,
      fileName: `卷${index}.txt`,
      chapterCount,
      wordCount: 0,
      filePath: `/书库/${bookName}/${index}.txt`,
      analysisState: 'done',
    })),
  }) as unknown as ReferenceBookSummary;

const ledgerWith = (artifactCount: number) =>
  ({
    source: { totalChapters: 100, files: [], warnings: [] },
    deconstruction: {
      runs: [{ runId: 'r', phase: 'cancelled', focusDimensions: ['世界观'], artifactCount }],
      coveredRanges: [],
      uncoveredRanges: [{ from: 61, to: 100 }],
    },
  }) as unknown as BookLedger;

const answer = (status: Partial<DeconstructionStatus>) =>
  vi.mocked(bridge.getDeconstructionStatus).mockResolvedValue({
    runId: 'r',
    totalBatches: 4,
    completedBatches: 1,
    outputDir: '',
    phase: 'running',
    ...status,
  });

beforeEach(async () => {
  vi.restoreAllMocks();
  useWorkbench.setState(initial, true);
  vi.spyOn(bridge, 'listBooks').mockResolvedValue([summaryOf('灯', 60, 40), summaryOf('雾', 50)]);
  vi.spyOn(bridge, 'readBookLedger').mockResolvedValue(ledgerWith(3));
  vi.spyOn(bridge, 'syncLedger').mockResolvedValue(ledgerWith(3));
  vi.spyOn(bridge, 'startBookDeconstruction').mockResolvedValue({ runId: 'r' });
  vi.spyOn(bridge, 'getDeconstructionStatus').mockResolvedValue(null);
  await refreshLibrary();
});

async function start(): Promise<void> {
  changeDraft({ rangeConfirmed: true, focus: ['世界观'], taskName: '前半部' });
  await startRun();
}

test('a book made on the page stays the one that is shown when the library has taken it over', async () => {
  createBook('新书');
  const started = vi.spyOn(bridge, 'startBookImport').mockResolvedValue({ jobId: 'j' });
  const made = shownBook(get());
  if (made) await addTxtFiles(made, [{ fileName: '一.txt', filePath: '/a/一.txt' }]);
  expect(started).toHaveBeenCalledWith({ bookName: '新书', filePaths: ['/a/一.txt'] });
  expect(get().draft).toMatchObject({ bookId: made?.id, assetIds: ['/a/一.txt'] });

  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('灯', 60), summaryOf('新书', 30)]);
  const done = { jobId: 'j', bookName: '新书', percent: 100, doneAssets: 1, totalAssets: 1 };
  takeImportProgress({ ...done, stage: 'done' });
  await vi.waitFor(() => expect(get().draft.bookId).toBe('新书'));
  await vi.waitFor(() => expect(get().draft).toMatchObject({ assetIds: ['卷0'], endChapter: 30 }));
  expect(get().books.map(({ id }) => id)).toEqual(['灯', '新书']);
});

test.each([
  ['新参考书', '/a/旧港灯塔.txt', '旧港灯塔'],
  ['新参考书 2', '/a/雾.txt', '雾 2'],
  ['新参考书', '/a/..txt', '新参考书'],
  ['我的参考', '/a/旧港灯塔.txt', '我的参考'],
])('a book made as %s and given %s is %s', async (proposed, filePath, title) => {
  createBook(proposed);
  vi.spyOn(bridge, 'startBookImport').mockResolvedValue({ jobId: 'j' });
  const made = shownBook(get());
  if (made) await addTxtFiles(made, [{ fileName: filePath.slice(3), filePath }]);
  expect(shownBook(get())?.title).toBe(title);
  expect(get().draft.taskName).toBe(`${title} · 拆解`);
  expect(bridge.startBookImport).toHaveBeenCalledWith({ bookName: title, filePaths: [filePath] });
});

test('a book of a known name is the one that is there', () => {
  createBook(' 雾.txt');
  expect(get()).toMatchObject({ books: { length: 2 }, draft: { bookId: '雾' } });
});

test('a run is followed to its report, which opens once', async () => {
  await start();
  expect(get()).toMatchObject({ view: 'running', draft: { step: 'running', taskId: 'r' } });
  expect(get().records).toMatchObject([{ id: 'r', taskName: '前半部', totalBatches: 4 }]);
  answer({});
  await checkRun('r');
  expect(get().draft.progress).toBe(21);
  answer({ phase: 'completed' });
  await checkRun('r');
  expect(get()).toMatchObject({ view: 'report', reportRunId: 'r' });
  backToSetup('r');
  changeDraft({ taskName: '后半部' });
  await checkRun('r');
  expect(get()).toMatchObject({ view: 'setup', draft: { step: 'setup', taskId: null } });
});

test.each([
  ['failed', { phase: 'failed', error: '断号' }, 3, '断号'],
  ['failed', { phase: 'completed' }, 0, expect.stringContaining('找不到它产出的成品')],
  ['interrupted', { interrupted: true }, 3, '进度停在 1/4 批。'],
] as const)('a run that ended badly is told as %s: %o', async (kind, status, count, detail) => {
  await start();
  vi.mocked(bridge.syncLedger).mockResolvedValue(ledgerWith(count));
  answer(status);
  await checkRun('r');
  expect(get()).toMatchObject({ view: 'stopped', stop: { kind, detail } });
  await continueUncovered('r');
  expect(get().draft).toMatchObject({
    step: 'setup',
    range: 'custom',
    startChapter: 61,
    endChapter: 100,
    focus: ['世界观'],
  });
});

test.each(['cancelled', 'completed'] as const)(
  'what a run has kept from being done is no longer refused once it is %s',
  async (phase) => {
    await start();
    vi.spyOn(bridge, 'startBookImport').mockRejectedValue(new Error('这本书正在拆解'));
    const book = shownBook(get());
    if (book) await addTxtFiles(book, [{ fileName: '三.txt', filePath: '/a/三.txt' }]);
    expect(get().error).toBe('这本书正在拆解');
    answer({ phase });
    await checkRun('r');
    expect(get().error).toBe('');
  },
);

test('a start that is refused leaves the form as it was, with the reason', async () => {
  vi.mocked(bridge.startBookDeconstruction).mockRejectedValue(new Error('磁盘已满'));
  await start();
  expect(get()).toMatchObject({ view: 'setup', error: '磁盘已满', records: [] });
  expect(get().draft).toMatchObject({ step: 'setup', taskName: '前半部', rangeConfirmed: true });
});

test.each([
  ['report', { phase: 'completed' }],
  ['stopped', { phase: 'failed' }],
] as const)('whoever reads results finds the %s of a run behind them', async (view, status) => {
  await start();
  const [record] = get().records;
  if (record) openReader(record, '世界观/总纲.md');
  answer(status);
  await checkRun('r');
  expect(get()).toMatchObject({ view: 'browse', filePath: '世界观/总纲.md' });
  closeReader();
  expect(get().view).toBe(view);
});

test('a book that is being taken apart is not set up for the same chapters again', async () => {
  await start();
  const run = { runId: 'r', bookName: '灯' } as ActiveDeconstruction;
  useDeconstructionRunsStore.setState({ activeRuns: [run] });
  const [record] = get().records;
  if (record) continueRecord(record, 'expand');
  expect(get().draft).toMatchObject({ step: 'running', taskId: 'r' });
  useDeconstructionRunsStore.setState({ activeRuns: [] });
});

test('a book that vanishes during its run gives way to another one', async () => {
  await start();
  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('雾', 50)]);
  await refreshLibrary();
  expect(get()).toMatchObject({ view: 'setup', draft: { bookId: '雾', step: 'setup' } });
});

test('an answer about a run that the author has left is dropped', async () => {
  await start();
  answer({ phase: 'completed' });
  const checking = checkRun('r');
  const other = get().books[1];
  if (other) selectBook(other);
  await checking;
  expect(get()).toMatchObject({ view: 'setup', draft: { bookId: '雾', step: 'setup' } });
});

test('the page opens on the run that goes on, and stays where the author went from there', async () => {
  const run = { runId: 'x', bookName: '雾', progress: 40, scope: { from: 1, to: 50 } };
  const runs = [run as ActiveDeconstruction];
  vi.spyOn(bridge, 'listActiveDeconstructions').mockResolvedValue(runs);
  await land(true);
  const followed = { view: 'running', draft: { bookId: '雾', taskId: 'x', progress: 40 } };
  expect(get()).toMatchObject(followed);
  const [first, second] = get().books;
  if (first) selectBook(first);
  await land(false);
  expect(get()).toMatchObject({ view: 'setup', draft: { bookId: '灯' } });
  if (second) selectBook(second);
  expect(get()).toMatchObject({ ...followed, view: 'setup' });
  useDeconstructionRunsStore.getState().focusRun({ runId: 'x', bookName: '雾', bookTitle: '雾' });
  await land(false);
  expect(get()).toMatchObject(followed);
  expect(useDeconstructionRunsStore.getState().focus).toBeNull();
});

/** Confirms what the author is asked, and answers it. */
async function confirming(action: () => void): Promise<string | undefined> {
  const questions: ConfirmRequest[] = [];
  useConversationStore.setState({
    ask: (request) => {
      if (request.kind === 'confirm') questions.push(request);
    },
  } as Partial<ReturnType<typeof useConversationStore.getState>>);
  action();
  for (const { onConfirm } of questions) await onConfirm();
  return questions[0]?.description;
}
const remove = (assetId: string) => confirming(() => askRemoveVolume(assetId));
const move = (moved: string, target: string) => confirming(() => reorderVolumes(moved, target));

const pathsOf = (...numbers: readonly number[]) => numbers.map((n) => `/书库/灯/${n}.txt`);

async function openVolumes(analysedTo = 0, readBatches: readonly ChapterRange[] = []) {
  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('灯', 20, 30, 40)]);
  const files = [1, 21, 51].map((fromGlobalNo, index) => {
    const toGlobalNo = [20, 50, 90][index];
    return { assetId: `卷${index}`, state: 'active', fromGlobalNo, toGlobalNo };
  });
  const runs = analysedTo ? [{ phase: 'completed', scope: { from: 1, to: analysedTo } }] : [];
  vi.mocked(bridge.readBookLedger).mockResolvedValue({
    source: { totalChapters: 90, files, warnings: [] },
    deconstruction: { runs, coveredRanges: [], uncoveredRanges: [], readBatches },
  } as unknown as BookLedger);
  await refreshLibrary();
  return vi.spyOn(bridge, 'startBookImport').mockResolvedValue({ jobId: 'j' });
}
const shownFiles = () => shownBook(get())?.assets.map(({ filePath }) => filePath);

test('volumes that are moved or taken out are split anew, and what is read again is told before', async () => {
  const split = await openVolumes(0, [
    { from: 1, to: 30 },
    { from: 51, to: 90 },
  ]);
  const taken = (...left: readonly number[]) => {
    expect(split).toHaveBeenLastCalledWith({ bookName: '灯', filePaths: pathsOf(...left) });
    expect(shownFiles()).toEqual(pathsOf(...left));
    return refreshLibrary();
  };
  expect(await move('卷2', '卷1')).toContain('1 批要重新读');
  await taken(0, 2, 1);
  expect(await remove('卷0')).toContain('1 批要重新读');
  await taken(1, 2);
  // What was read of one volume alone goes with it, or stays as it is.
  expect(await remove('卷2')).not.toContain('重新读');
  await taken(0, 1);
  expect(get().books[0]?.assets.every((asset) => asset.analysisState === 'done')).toBe(true);

  await openVolumes();
  expect(await move('卷2', '卷0')).toBeUndefined();
  await taken(2, 0, 1);
});

test('a volume stays when the library refuses, and where results speak of it', async () => {
  const split = await openVolumes(50);
  split.mockRejectedValue(new Error('这本书正在拆解'));
  expect(await remove('卷1')).toBeUndefined();
  await move('卷2', '卷0');
  expect(await remove('卷2')).toBeDefined();
  expect(get().error).toBe('这本书正在拆解');
  expect(shownFiles()).toEqual(pathsOf(0, 1, 2));
});

test('a text that is taken out during its import does not come back with it', async () => {
  const split = await openVolumes();
  const [book] = get().books;
  if (book) await addTxtFiles(book, [{ fileName: '错.txt', filePath: '/a/错.txt' }]);
  split.mockResolvedValue({ jobId: 'k' });
  await remove('/a/错.txt');
  expect(split).toHaveBeenLastCalledWith({ bookName: '灯', filePaths: pathsOf(0, 1, 2) });
  const done = { bookName: '灯', stage: 'done', percent: 100, doneAssets: 4 } as const;
  vi.mocked(bridge.listBooks).mockClear();
  takeImportProgress({ ...done, jobId: 'j', totalAssets: 4 });
  expect(bridge.listBooks).not.toHaveBeenCalled();
  takeImportProgress({ ...done, jobId: 'k', totalAssets: 3 });
  expect(bridge.listBooks).toHaveBeenCalled();
});

test('volumes that are added one right after the other all stay', async () => {
  const taken = vi.spyOn(bridge, 'startBookImport').mockResolvedValue({ jobId: 'j' });
  const add = (book: ReferenceBook | null, name: string) =>
    book && addTxtFiles(book, [{ fileName: name, filePath: `/a/${name}` }]);
  createBook('灯塔');
  const made = shownBook(get());
  await add(made, '上.txt');
  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('灯塔', 30)]);
  await refreshLibrary();
  // Its dialog was opened before the library had the book.
  await add(made, '中.txt');
  expect(shownFiles()).toEqual(['/书库/灯塔/0.txt', '/a/中.txt']);

  // The library answers what it was asked before it was given the next one.
  const late = refreshLibrary();
  await add(shownBook(get()), '下.txt');
  await late;
  const all = ['/书库/灯塔/0.txt', '/a/中.txt', '/a/下.txt'];
  expect(taken).toHaveBeenLastCalledWith({ bookName: '灯塔', filePaths: all });
  expect(shownFiles()).toEqual(all);
  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('灯塔', 30, 30, 30)]);
  await refreshLibrary();
  expect(shownFiles()).toEqual([0, 1, 2].map((n) => `/书库/灯塔/${n}.txt`));
});

test('a book whose only text has failed stays for the next one', async () => {
  createBook('新书');
  const [made] = get().books.slice(-1);
  vi.spyOn(bridge, 'startBookImport').mockResolvedValue({ jobId: 'j' });
  if (made) await addTxtFiles(made, [{ fileName: '一.txt', filePath: '/a/一.txt' }]);
  const failed = { ...summaryOf('新书', 0), assets: [{ ...summaryOf('新书', 0).assets[0] }] };
  Object.assign(failed.assets[0] as object, { analysisState: 'failed' });
  vi.mocked(bridge.listBooks).mockResolvedValue([failed as ReferenceBookSummary]);
  await refreshLibrary();
  vi.spyOn(bridge, 'removeBookImportFile').mockResolvedValue(true);
  vi.mocked(bridge.listBooks).mockResolvedValue([summaryOf('雾', 50)]);
  await remove('卷0');
  expect(shownBook(get())).toMatchObject({ title: '新书', assets: [], local: true });
});
