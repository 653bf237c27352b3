import { beforeEach, expect, test, vi } from 'vitest';
import type { ReferenceBookSummary } from '../../../shared/records/book';
import type { BookLedger } from '../../../shared/records/bookLedger';
import type {
  ActiveDeconstruction,
  DeconstructionStatus,
} from '../../../shared/records/deconstruction';
import { bridge } from '../../bridge/bridge';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import { createBook, selectBook } from './books';
import { refreshLibrary } from './library';
import { backToSetup, continueUncovered } from './results';
import { checkRun, land, startRun } from './runs';
import { addTxtFiles, takeImportProgress } from './volumes';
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

test('a start that is refused leaves the form as it was, with the reason', async () => {
  vi.mocked(bridge.startBookDeconstruction).mockRejectedValue(new Error('磁盘已满'));
  await start();
  expect(get()).toMatchObject({ view: 'setup', error: '磁盘已满', records: [] });
  expect(get().draft).toMatchObject({ step: 'setup', taskName: '前半部', rangeConfirmed: true });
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
