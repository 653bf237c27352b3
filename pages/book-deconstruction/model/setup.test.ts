/*
 * Pins down how a draft becomes a plan, when it is refused, and what earlier runs spare it. Most
 * cases start from one book of 120 + 96 chapters and one draft that may start, and change a single
 * thing about it, so a failing row points at that change. The plan is computed first and then
 * handed to the estimate, refusal or gap function under test. The last tests cover runs merged
 * from the library, book titles and the order of volumes.
 */
import { expect, test } from 'vitest';
import type { BookLedger, LedgerSourceFile } from '../../../shared/records/bookLedger';
import { applyAssetOrder, freeBookTitle, validateBookTitle } from './books';
import { buildChapterList } from './chapters';
import { mergeRuns } from './deconstructions';
import type { BookAsset, DeconstructionDraft, ReferenceBook } from './records';
import { estimateReuse } from './savedBatches';
import {
  DEFAULT_DRAFT,
  draftForGap,
  estimateDraftWork,
  planDraft,
  reconcileDraftAfterAnalysis,
  resetDraftForBook,
  volumeSelectionLabels,
} from './setup';
import { validateDraft } from './startRefusals';

/**
 * A flat 3000 words per chapter lets a test expect the words of a scope as its chapter count times
 * 3000.
 */
const volume = (
  assetId: string,
  chapterCount: number,
  more: Partial<BookAsset> = {},
): BookAsset => ({
  assetId,
  fileName: `${assetId}.txt`,
  volumeName: assetId,
  chapterCount,
  wordCount: chapterCount * 3000,
  fingerprint: '',
  uploadedAt: '',
  analysisState: 'done',
  ...more,
});

const bookOf = (...assets: readonly BookAsset[]): ReferenceBook => ({
  id: '北岭旧案',
  title: '北岭旧案',
  createdAt: '',
  assets,
});

const book = bookOf(volume('一', 120), volume('二', 96));
/**
 * Passes each check of `validateDraft`: the reset fills in the name, the volumes and the range
 * 'all', and the two fields below supply the confirmation and the focus that a reset leaves out.
 */
const ready: DeconstructionDraft = {
  ...resetDraftForBook(book),
  rangeConfirmed: true,
  focus: ['世界观'],
};

const file = (assetId: string, fromGlobalNo: number, toGlobalNo: number) =>
  ({ assetId, state: 'active', fromGlobalNo, toGlobalNo }) as LedgerSourceFile;

// Each row gives the change and the scope expected from it. Fractions are cut off (2.5 becomes 2),
// an empty count of 0 becomes 1, and ends outside the book are drawn in (-3 to 999 becomes 1 to
// 216). The second volume keeps its global numbers, so it starts at 121 and not at 1.
test.each<[string, Partial<DeconstructionDraft>, [start: number, end: number, chapters: number]]>([
  ['all', {}, [1, 216, 216]],
  ['only the second volume', { assetIds: ['二'] }, [121, 216, 96]],
  ['the first N', { range: 'first', firstCount: 2.5 }, [1, 2, 2]],
  ['the first N of an empty field', { range: 'first', firstCount: 0 }, [1, 1, 1]],
  [
    'a range beyond both ends',
    { range: 'custom', startChapter: -3, endChapter: 999 },
    [1, 216, 216],
  ],
  [
    'a range across both volumes',
    { range: 'custom', startChapter: 100, endChapter: 140 },
    [100, 140, 41],
  ],
  ['nothing', { assetIds: [] }, [0, 0, 0]],
])('the scope of %s', (_name, change, [start, end, chapterCount]) => {
  const draft = { ...ready, ...change };
  const plan = planDraft(draft, book);
  expect(plan.scope).toEqual({ start, end, chapterCount });
  // No ledger is passed, so the count is that of plain cuts of 30: 216 chapters make 8 batches and
  // 41 make 2. The empty scope still counts as 1.
  expect(plan.batches).toBe(Math.max(1, Math.ceil(chapterCount / 30)));
  expect(estimateDraftWork(draft, book, plan).words).toBe(chapterCount * 3000);
});

test('chapters keep the numbers of the last split, wherever the author moves their volumes', () => {
  const files = [file('一', 1, 120), file('二', 121, 216), file('三', 217, 240)];
  const moved = bookOf(volume('三', 24), volume('一', 120), volume('新', 30));
  // The result is sorted by chapter number, while `volumeOrdinal` tells the place in the book. The
  // new volume is not in the last split, so its 30 chapters are numbered after 240. Volume 二 has
  // left the book, and its numbers 121–216 stay unused.
  expect(buildChapterList(moved, files)).toMatchObject([
    { assetId: '一', from: 1, to: 120, volumeOrdinal: 2 },
    { assetId: '三', from: 217, to: 240, volumeOrdinal: 1 },
    { assetId: '新', from: 241, to: 270, volumeOrdinal: 3 },
  ]);
  // The first 130 chapters are the 120 of 一 and 10 of 三, which starts at 217, so the scope ends at
  // 226. It spans the hole, which is why `chapterCount` is not `end - start + 1`. The order in
  // which the volumes were selected plays no part.
  const plan = planDraft(
    { ...ready, assetIds: ['三', '一'], range: 'first', firstCount: 130 },
    moved,
    { source: { files }, deconstruction: {} } as unknown as BookLedger,
  );
  expect(plan.scope).toEqual({ start: 1, end: 226, chapterCount: 130 });
  expect(volumeSelectionLabels(moved, ['三', '新'])).toEqual(['第 1 卷', '第 3 卷']);
});

// The rows fix the order of the checks as well as their texts: a draft with two things wrong must
// give the refusal that comes first. They also mark the limits: 20 chapters may start and 19 may
// not, a confidence of 0.6 passes and 0.59 needs the override.
test.each<[string | undefined, Partial<DeconstructionDraft>, ReferenceBook | null]>([
  [undefined, {}, book],
  [undefined, { range: 'first', firstCount: 20 }, book],
  ['请先选择参考书', {}, null],
  ['请先为参考书上传 TXT', {}, bookOf()],
  ['资产仍在分析中，完成后可开始', {}, bookOf(volume('一', 0, { analysisState: 'pending' }))],
  [
    '参考书目录写不进去（应用没有写入权限），请先解决目录权限',
    {},
    bookOf(volume('一', 0, { analysisState: 'failed', analysisError: 'mkdir: eacces' })),
  ],
  [
    '有分卷解析失败，请先重试或移除后再开始',
    {},
    bookOf(volume('一', 0, { analysisState: 'failed', analysisError: '解析失败，请重试' })),
  ],
  ['请先选择参考书资产', { assetIds: [] }, book],
  ['请填写拆解名', { taskName: ' ' }, book],
  ['所选资产共 216 章，请调整拆解范围', { range: 'first', firstCount: 2.5 }, book],
  // The range is wrong before it is unconfirmed.
  [
    '章节范围必须在第 121–216 章之间',
    { assetIds: ['二'], range: 'custom', startChapter: 1, endChapter: 50, rangeConfirmed: false },
    book,
  ],
  ['请先选择拆解的章节范围', { rangeConfirmed: false }, book],
  ['请至少选择一个拆书重点', { focus: [] }, book],
  ['本次范围 19 章，少于 20 章', { range: 'first', firstCount: 19 }, book],
  [
    '分章可能不准，请先核对章节清单；确认无误可勾选「仍然强行拆解」继续',
    {},
    { ...book, confidence: 0.59 },
  ],
  [undefined, { qualityOverride: true }, { ...book, confidence: 0.59 }],
  [undefined, {}, { ...book, confidence: 0.6 }],
])('%s', (refusal, change, shown) => {
  const draft = { ...ready, ...change };
  expect(validateDraft(draft, shown, planDraft(draft, shown))).toBe(refusal);
});

/**
 * `as const` keeps 'custom' a literal; widened to a string it would not fit the draft's `range`.
 */
const custom = (startChapter: number, endChapter: number) =>
  ({ range: 'custom', startChapter, endChapter }) as const;

// Chapters count as saved when a planned batch has the same two ends as a read one. In thirties,
// 1–30, 31–60 and 121–150 match and give 90, while 181–200 does not match 181–210. The detailed
// speed cuts in twenties, so there 181–200 is the one that matches.
test.each<
  [Partial<DeconstructionDraft>, [reusable: number, added: number, batches: number], string]
>([
  [{}, [90, 126, 3], '范围内第 1–60 章、第 121–150 章已读过，直接复用（少 3 批）'],
  [custom(1, 60), [60, 0, 2], '范围内第 1–60 章已读过，直接复用（少 2 批）'],
  // Its first batch begins elsewhere, and what lies before the range spares nothing.
  [custom(40, 110), [0, 71, 0], '本次范围没有可复用的已拆章节，按首拆处理'],
  [{ speed: 'detailed' }, [20, 196, 1], '范围内第 181–200 章已读过，直接复用（少 1 批）'],
  [{ assetIds: [] }, [0, 0, 0], '—'],
])(
  'a draft saves the batches that are taken over: %o',
  (change, [reusable, added, savedBatches], text) => {
    const read = [
      { from: 1, to: 30, processingProfile: 'standard' },
      { from: 31, to: 60, processingProfile: 'standard' },
      { from: 121, to: 150, processingProfile: 'standard' },
      { from: 181, to: 200, processingProfile: 'deep' },
    ];
    const ledger = {
      source: { totalChapters: 216 },
      deconstruction: { readBatches: read },
    } as unknown as BookLedger;
    // Planned without the ledger, so the batches are cut from the start of the range and only the
    // estimate sees what was read.
    const plan = planDraft({ ...ready, ...change }, book);
    expect(estimateReuse(plan, ledger)).toEqual({ reusable, added, savedBatches, text });
  },
);

// Chapter 57 grows to its batch 31–60. The last batch, 211–216, has 6 chapters and takes 181–210
// along. A gap of 96 chapters is large enough and stays as it is.
test.each([
  [{ from: 57, to: 57 }, [31, 60]],
  [{ from: 3, to: 5 }, [1, 30]],
  [{ from: 211, to: 216 }, [181, 216]],
  [{ from: 121, to: 216 }, [121, 216]],
])('a gap becomes large enough to be a run: %o', (gap, range) => {
  const { startChapter, endChapter } = draftForGap(gap, planDraft(ready, book));
  expect([startChapter, endChapter]).toEqual(range);
});

test('after an analysis the range fits the chapters, and what was confirmed stays', () => {
  const before = { ...DEFAULT_DRAFT, assetIds: ['一', '二'] };
  const plan = planDraft(before, book);
  expect(reconcileDraftAfterAnalysis(before, plan)).toMatchObject({
    firstCount: 20,
    endChapter: 216,
  });
  // Unlike the draft above, whose end moves to 216, this confirmed custom range keeps its end at
  // 90.
  const confirmed = { ...before, range: 'custom' as const, rangeConfirmed: true, endChapter: 90 };
  expect(reconcileDraftAfterAnalysis(confirmed, plan)).toMatchObject({
    startChapter: 1,
    endChapter: 90,
  });
});

test('the library tells how far a run is, and leaves what the author called it', () => {
  const run = {
    runId: 'r',
    bookName: book.id,
    phase: 'cancelled',
    totalBatches: 8,
    completedBatches: 2,
    artifactLocation: '/书库/V1',
    createdAt: '2026-03-09T11:26:00.000Z',
    scope: { type: 'chapters', from: 1, to: 216 },
  } as const;
  const [found] = mergeRuns([], book, [run]);
  expect(found).toMatchObject({
    taskName: '北岭旧案 · 拆解',
    volumeLabels: ['全书'],
    status: 'stopped',
  });
  if (!found) return;
  // Set against the run on purpose: the merge must take the status and the batch count from the
  // run, but keep the author's name for it.
  const own = { ...found, taskName: '后半部', status: 'completed' as const, completedBatches: 0 };
  expect(mergeRuns([own], book, [run])).toMatchObject([
    { taskName: '后半部', status: 'stopped', completedBatches: 2 },
  ]);
});

test.each([
  ['云城来信', undefined],
  ['  ', '请填写参考书名称'],
  ['云'.repeat(41), '参考书名称不能超过 40 个字'],
  ['上/下', '书名不能包含 \\ / : * ? " < > | 这些字符'],
  ['.云城', '书名不能以点号开头'],
  ['我和她...', '书名不能包含连续的点号，省略号请写成 ……'],
])('the title %s is refused with: %s', (title, refusal) => {
  expect(validateBookTitle(title)).toBe(refusal);
});

// The number 2 is free although 3 is taken, so the lowest free number is proposed and not the one
// after the highest.
test('the name that is proposed for a new book is no other book’s', () => {
  const named = (title: string) => ({ ...book, id: title, title });
  expect(freeBookTitle([])).toBe('新参考书');
  expect(freeBookTitle(['新参考书', '新参考书 3', '雾'].map(named))).toBe('新参考书 2');
});

// The stored paths lie under another root than the book's files, so whole paths cannot match, yet
// the order is still found. Volume 二 is not in the stored order and drops out of the book shown.
test('the order of volumes holds when the library has moved', () => {
  const at = (folder: string, ...names: readonly string[]) =>
    names.map((name) => `${folder}/北岭旧案/原文/${name}.txt`);
  const [one, two, three] = at('/新家', '一', '二', '三');
  const moved = bookOf(
    volume('一', 9, { filePath: one }),
    volume('二', 9, { filePath: two }),
    volume('三', 9, { filePath: three }),
  );
  const [shown] = applyAssetOrder([moved], { 北岭旧案: at('D:\\旧家', '三', '一') });
  expect(shown?.assets.map(({ assetId }) => assetId)).toEqual(['三', '一']);
});
