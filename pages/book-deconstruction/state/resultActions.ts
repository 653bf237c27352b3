import { completedRuns } from '../../../shared/analysedFiles';
import { groupBy } from '../../../shared/groupBy';
import { parentPath } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { recordVersionDir, runOf } from '../model/artifacts';
import { isNamed, libraryNameOf } from '../model/books';
import { lossNote } from '../model/coverageTexts';
import { draftFromRecord, draftOfTask, speedOf } from '../model/deconstructions';
import { buildImportRecord } from '../model/imports';
import type { DeconstructionRecord, ReferenceBook, RunKind } from '../model/records';
import { buildRunLogMarkdown, fallbackRunLog } from '../model/runLog';
import { draftForGap, resetDraftForBook } from '../model/setup';
import { enterSetup, FAILURE_SHOWN, hasGone } from './bookActions';
import { readResults, refreshLibrary } from './library';
import { changeDraft, currentPlan, openDialog, shownBook, useWorkbench } from './workbench';

const { getState: get, setState: set } = useWorkbench;

/** Back to the form; what the author chose for the last run stays in it. */
export function backToSetup(selectedRecordId: string | null = null): void {
  changeDraft({ taskId: null, baseRecordId: null, runKind: 'initial', step: 'setup', progress: 0 });
  set({ view: 'setup', stop: null, selectedRecordId });
}

export function restart(): void {
  const book = shownBook(get());
  if (!book) {
    backToSetup();
    return;
  }
  set({ draft: resetDraftForBook(book) });
  enterSetup(book);
}

/** Sets up what a run was asked for once more: the batches that it has read are taken over. */
export async function repeatRun(runId: string | null): Promise<void> {
  await readResults();
  const book = shownBook(get());
  if (!book) {
    backToSetup();
    return;
  }
  const run = runOf(runId, get().ledger);
  const record = get().records.find(({ id }) => id === runId);
  enterSetup(book, run && draftOfTask(run, book, record));
}

/** The same for the chapters that no run has covered yet. */
export async function continueUncovered(runId: string | null): Promise<void> {
  await repeatRun(runId);
  const [gap] = get().ledger?.deconstruction.uncoveredRanges ?? [];
  changeDraft(draftForGap(gap, currentPlan()));
}

/** Sets up a deconstruction that builds on one that is there. */
export function continueRecord(
  record: DeconstructionRecord,
  kind: Exclude<RunKind, 'initial'>,
): void {
  const book = get().books.find(({ id }) => id === record.bookId);
  if (!book) return;
  const { activeRuns } = useDeconstructionRunsStore.getState();
  // Two runs would read the same chapters, and the page follows only one.
  if (activeRuns.some(({ bookName }) => isNamed(book, bookName))) {
    toast.warning('这本书正在拆解，等它结束后再继续。');
    return;
  }
  const speed = speedOf(runOf(record.id, get().ledger) ?? {});
  enterSetup(book, draftFromRecord(record, book, kind, speed));
}

export const selectRecord = (selectedRecordId: string | null): void =>
  set({ selectedRecordId, filePath: '索引.md' });

export const openReader = (record: DeconstructionRecord, filePath = '索引.md'): void =>
  set({ selectedRecordId: record.id, filePath, view: 'browse' });

const VIEWS = { setup: 'setup', running: 'setup', stopped: 'stopped', result: 'report' } as const;

/** Back to the form, or to the end of the run that has come meanwhile. */
export const closeReader = (): void => set({ view: VIEWS[get().draft.step] });

export const openSample = (): void => set({ isSampleOpen: true, filePath: '索引.md' });

export function openFolder(bookName: string, path = ''): void {
  bridge.openBookArtifactFolder(bookName, path).catch((error) => {
    const reason = errorText(error);
    toast.error(
      reason ? `打开文件夹失败：${reason.replace(/^打开文件夹失败：/, '')}` : '打开文件夹失败。',
      4200,
    );
  });
}

export async function openRunLog(record: DeconstructionRecord): Promise<void> {
  const title = `${record.taskName || '拆解'} · 运行日志`;
  const pending = { kind: 'run-log', title } as const;
  openDialog(pending);
  const text = await bridge.readBookDeconstructionRunEvents(record.id).then(
    (events) => (events.length > 0 ? buildRunLogMarkdown(events) : fallbackRunLog(record)),
    (error) => {
      const reason = errorText(error);
      toast.error(
        reason ? `读取运行日志失败：${reason}` : '读取运行日志失败，请稍后重试。',
        FAILURE_SHOWN,
      );
      return fallbackRunLog(record);
    },
  );
  if (get().dialog === pending) openDialog({ ...pending, text });
}

/** Copies results into one of the author's works; a refusal copies nothing. */
export async function importIntoProject(
  record: DeconstructionRecord,
  projectId: string,
  paths: readonly string[],
): Promise<void> {
  const project = useConversationStore.getState().projects.find(({ id }) => id === projectId);
  if (!project) throw new Error('目标写作项目不存在，请重新选择。');
  const root = await bridge.bookLibraryRoot();
  if (!root) throw new Error('当前环境不支持读写本地文件，无法导入。');
  const now = new Date().toISOString();
  const copy = buildImportRecord(record, project, paths, crypto.randomUUID(), now);
  const versionDir = recordVersionDir(record.id, get().ledger);
  const folder = [root, record.bookId, versionDir].filter(Boolean).join('/');
  try {
    // Their links lead from folder to folder.
    for (const [place, names] of groupBy(paths, parentPath)) {
      const sources = names.map((path) => `${folder}/${path}`);
      await bridge.copyExternalFiles(
        project.id,
        sources,
        [copy.folder, place].filter(Boolean).join('/'),
      );
    }
  } catch (error) {
    await bridge.deleteProjectFile(project.id, copy.folder).catch(() => {});
    throw error;
  }
  set({ imports: [copy, ...get().imports], dialog: null });
  toast.success(`已导入 ${paths.length} 份到《${project.name}》/ 拆书参考/${record.bookTitle}`);
}

async function deleteRecord({ id, bookId }: DeconstructionRecord): Promise<void> {
  const isGone = await hasGone(
    bridge.deleteDeconstruction(bookId, id),
    '删除失败：这次拆解的目录无法移除，它仍然存在。请检查文件是否被占用。',
    '删除失败，这次拆解仍然存在。',
  );
  if (!isGone) return;
  const { records, draft, selectedRecordId, view } = get();
  set({ records: records.filter((record) => record.id !== id) });
  if (draft.taskId === id) backToSetup();
  else if (draft.baseRecordId === id) changeDraft({ baseRecordId: null, runKind: 'initial' });
  if (selectedRecordId === id) {
    set({ selectedRecordId: null, ...(view === 'browse' && { view: 'setup' }) });
  }
  await readResults();
}

export const askDeleteRecord = (record: DeconstructionRecord): void =>
  useConversationStore.getState().ask({
    kind: 'confirm',
    title: '删除这次拆解',
    description: `「${record.taskName}」删除后不可恢复。已导入写作项目的快照是副本，不会被删除。${lossNote(get().ledger, [record.id])}`,
    confirmText: '删除',
    destructive: true,
    onConfirm: () => deleteRecord(record),
  });

async function deleteRuns(book: ReferenceBook, runIds: readonly string[]): Promise<void> {
  let failures = 0;
  for (const runId of runIds) {
    const isGone = await bridge.deleteDeconstruction(libraryNameOf(book), runId).catch(() => false);
    if (!isGone) failures += 1;
    else set({ records: get().records.filter(({ id }) => id !== runId) });
  }
  if (failures > 0) {
    toast.error(`有 ${failures} 次删除失败，它们仍然存在。请检查文件是否被占用。`, FAILURE_SHOWN);
  }
  if (runIds.includes(get().selectedRecordId ?? '')) set({ selectedRecordId: null });
  set({ sourceAction: null });
  await refreshLibrary();
}

/** Results name chapters by their numbers: a book cannot be split anew as long as it has any. */
export function askDeleteBlockingRuns(book: ReferenceBook): void {
  const { ledger } = get();
  const runIds = ledger ? completedRuns(ledger).map(({ runId }) => runId) : [];
  if (runIds.length === 0) return;
  useConversationStore.getState().ask({
    kind: 'confirm',
    title: `删除 ${runIds.length} 次拆解记录`,
    description: `《${book.title}》已有 ${runIds.length} 次拆解成品。删除后不可恢复（版本目录一并移除），之后才能重新分章并清洗源文本。${lossNote(ledger, runIds)}`,
    confirmText: '删除',
    destructive: true,
    onConfirm: () => deleteRuns(book, runIds),
  });
}
