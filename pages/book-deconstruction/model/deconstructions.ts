import type {
  ActiveDeconstruction,
  DeconstructionRunRecord,
  DeconstructionTask,
} from '../../../shared/records/deconstruction';
import { newestFirst } from '../../../shared/sorting';
import { anchorOf } from './chapters';
import type { DeconstructionDraft, DeconstructionRecord, ReferenceBook, RunKind } from './records';
import { type DraftPlan, focusLabels, resetDraftForBook, volumeSelectionLabels } from './setup';

/** The record of a run that begins. */
export function buildDeconstructionRecord(
  book: ReferenceBook,
  draft: DeconstructionDraft,
  { chapters, scope, batches }: DraftPlan,
  id: string,
  createdAt: string,
): DeconstructionRecord {
  return {
    id,
    bookId: book.id,
    bookTitle: book.title,
    taskName: draft.taskName.trim(),
    assetIds: draft.assetIds,
    volumeLabels: volumeSelectionLabels(book, draft.assetIds),
    scope,
    firstChapter: anchorOf(chapters, scope.start),
    lastChapter: anchorOf(chapters, scope.end),
    focus: draft.focus,
    createdAt,
    baseRecordId: draft.baseRecordId,
    runKind: draft.runKind,
    sourceFolder: `拆书/参考书/${book.id}/原文`,
    folder: `拆书/参考书/${book.id}/拆解/${id}`,
    status: 'completed',
    completedBatches: 0,
    totalBatches: batches,
  };
}

/** The record of a run that the page has not started itself. */
function recordFromRun(
  run: DeconstructionRunRecord,
  { id: bookId, title }: Pick<ReferenceBook, 'id' | 'title'>,
): DeconstructionRecord {
  const start = run.scope?.from ?? 1;
  const end = run.scope?.to ?? start;
  return {
    id: run.runId,
    bookId,
    bookTitle: title,
    taskName: `${title} · 拆解`,
    assetIds: [],
    volumeLabels: ['全书'],
    scope: { start, end, chapterCount: Math.max(0, end - start + 1) },
    firstChapter: null,
    lastChapter: null,
    focus: run.focusDimensions ?? [],
    createdAt: run.createdAt ?? new Date().toISOString(),
    baseRecordId: null,
    runKind: 'initial',
    sourceFolder: run.sourceLocation ?? '原文按上传位置原地保留',
    folder: run.artifactLocation || run.versionDir || run.bookName,
    status: run.phase === 'cancelled' || run.phase === 'failed' ? 'stopped' : 'completed',
    completedBatches: run.completedBatches,
    totalBatches: run.totalBatches,
  };
}

/** The library knows how far a run is and where its results lie; what the author gave it the page knows. */
export function mergeRuns(
  records: readonly DeconstructionRecord[],
  book: ReferenceBook,
  runs: readonly DeconstructionRunRecord[],
): readonly DeconstructionRecord[] {
  const known = new Map(records.map((record) => [record.id, record]));
  for (const run of runs) {
    const fresh = recordFromRun(run, book);
    const { status, completedBatches, totalBatches, scope, sourceFolder, folder } = fresh;
    const own = known.get(run.runId);
    const chapterCount = own ? Math.min(own.scope.chapterCount, scope.chapterCount) : 0;
    known.set(
      run.runId,
      own
        ? {
            ...own,
            ...{ status, completedBatches, totalBatches, sourceFolder, folder },
            scope: { ...scope, chapterCount },
          }
        : fresh,
    );
  }
  return [...known.values()].sort((a, b) => newestFirst(a.createdAt, b.createdAt));
}

/** The next deconstruction, made from one that is there: further chapters, or another look. */
export function draftFromRecord(
  record: DeconstructionRecord,
  book: ReferenceBook,
  runKind: Exclude<RunKind, 'initial'>,
  speed: DeconstructionDraft['speed'],
): DeconstructionDraft {
  const { start, end } = record.scope;
  const isExpanding = runKind === 'expand';
  const sameRange = start === 1 ? 'first' : 'custom';
  return {
    ...resetDraftForBook(book),
    taskName: `${book.title} · ${isExpanding ? '扩展章节' : '重点重拆'}`,
    focus: isExpanding ? focusLabels(record.focus) : [],
    range: isExpanding ? 'all' : sameRange,
    firstCount: end,
    startChapter: start,
    endChapter: end,
    // Only batches that were read as closely can be taken over.
    speed,
    baseRecordId: record.id,
    runKind,
  };
}

/** How closely a run has read, in the author's words. */
export const speedOf = ({
  processingProfile,
}: Partial<DeconstructionTask>): DeconstructionDraft['speed'] =>
  processingProfile === 'deep' ? 'detailed' : 'standard';

/** The draft that asks for the same as a run, as far as the page can tell. */
export function draftOfTask(
  task: Partial<DeconstructionTask>,
  book: ReferenceBook,
  record: DeconstructionRecord | undefined,
): DeconstructionDraft {
  const { scope, focusDimensions } = task;
  return {
    ...resetDraftForBook(book),
    ...(record && { taskName: record.taskName, runKind: record.runKind }),
    focus: focusLabels(focusDimensions),
    speed: speedOf(task),
    ...(scope && {
      range: 'custom',
      rangeConfirmed: true,
      startChapter: scope.from,
      endChapter: scope.to,
    }),
  };
}

/** The draft behind a run that goes on. */
export const draftOfRun = (
  run: ActiveDeconstruction,
  book: ReferenceBook,
  record: DeconstructionRecord | undefined,
): DeconstructionDraft => ({
  ...draftOfTask(run, book, record),
  taskId: run.runId,
  step: 'running',
  progress: run.progress,
});
