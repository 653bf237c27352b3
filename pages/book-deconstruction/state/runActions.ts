import {
  deconstructionProgress,
  isActiveDeconstructionPhase,
} from '../../../shared/bookDeconstructionProgress';
import type { ActiveDeconstruction } from '../../../shared/records/deconstruction';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import {
  pickDeconstructionRun,
  useDeconstructionRunsStore,
} from '../../stores/deconstructionRunsStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { isSplitDoubtful } from '../model/bookState';
import { isNamed, libraryNameOf } from '../model/books';
import { buildDeconstructionRecord, draftOfRun } from '../model/deconstructions';
import { sourceRepairIssue } from '../model/issueTexts';
import { type StopState, stopStateOf } from '../model/outcomeTexts';
import { buildRequestConfig } from '../model/setup';
import { validateDraft } from '../model/startRefusals';
import { FAILURE_SHOWN } from './bookActions';
import { readResults } from './library';
import { changeDraft, currentPlan, shownBook, useWorkbench, type Workbench } from './workbench';

const { getState: get, setState: set } = useWorkbench;

const WARNING_SHOWN = 6000;
const NO_OUTPUT =
  '主机把这次运行标成了已完成，但书库里找不到它产出的成品文件。请查看运行日志核对。';
const UNSEEN_END =
  '这次运行的终态是「已完成」，当前停在停止态（可能是刷新丢了上下文）。请用运行日志核对它实际产出了什么。';

const refreshRuns = () => useDeconstructionRunsStore.getState().refreshActiveRuns();

/** Reads again what a run that begins or ends has changed. */
const tellOthers = () => {
  void readResults();
  void refreshRuns();
};

/** What keeps a deconstruction from starting, if anything does. */
export function startGate(state: Workbench = get()): string | undefined {
  const book = shownBook(state);
  if (book?.assets.length === 0) return '请先上传 TXT';
  return (
    validateDraft(state.draft, book, currentPlan(state)) ??
    sourceRepairIssue(state.ledger?.source.warnings ?? [])?.title
  );
}

export async function startRun(): Promise<void> {
  const book = shownBook(get());
  // Nothing is forced once the book is split well.
  const qualityOverride = get().draft.qualityOverride && isSplitDoubtful(book);
  const draft = { ...get().draft, qualityOverride };
  const plan = currentPlan();
  const refusal = startGate();
  if (!book || refusal) {
    set({ error: refusal ?? '请先选择参考书' });
    return;
  }
  const chosen = book.assets.filter(({ assetId }) => draft.assetIds.includes(assetId));
  const filePaths = chosen.flatMap(({ filePath }) => filePath || []);
  if (filePaths.length === 0) {
    set({ error: '选中的资产尚未解析 TXT，请重新上传。' });
    return;
  }
  const begun = { ...draft, step: 'running', progress: 0, taskId: null } as const;
  set({ error: '', isSampleOpen: false, view: 'running', stop: null, draft: begun });
  const isStillMeant = () => {
    const now = get().draft;
    return now.bookId === book.id && now.step === 'running' && now.taskId === null;
  };
  try {
    const { runId } = await bridge.startBookDeconstruction({
      bookName: libraryNameOf(book),
      configJson: JSON.stringify(buildRequestConfig(draft, plan)),
      filePaths,
      skillNames: ['book-decon'],
    });
    const record = buildDeconstructionRecord(book, draft, plan, runId, new Date().toISOString());
    set({ records: [record, ...get().records] });
    if (isStillMeant()) changeDraft({ taskId: runId });
    tellOthers();
  } catch (error) {
    const reason = errorText(error, '拆解启动失败');
    toast.error(`拆解启动失败：${reason}`, FAILURE_SHOWN);
    if (!isStillMeant()) return;
    changeDraft({ step: 'setup' });
    set({ error: reason, view: 'setup' });
  }
}

/** Whoever reads results is not taken out of them: the end of a run waits until they are closed. */
const isReading = () => get().view === 'browse';

function endRun(stop: StopState): void {
  changeDraft({ step: 'stopped' });
  // What was refused while it ran may be done now.
  set({ stop, error: '', ...(!isReading() && { view: 'stopped' }) });
  tellOthers();
}

/** The report opens by itself once, when its run ends. */
async function openReport(runId: string): Promise<void> {
  await readResults();
  if (!isFollowed(runId)) return;
  changeDraft({ step: 'result', progress: 100 });
  const landing = { view: 'report', selectedRecordId: runId, filePath: '索引.md' } as const;
  set({ reportRunId: runId, error: '', ...(!isReading() && landing) });
  void refreshRuns();
}

/**
 * Whether a run that says it is through has written nothing. A run tells its end before the ledger has
 * it: that is made anew, for this question and for all who read it from now on.
 */
async function isOutputMissing(runId: string): Promise<boolean> {
  const book = shownBook(get());
  const ledger = book && (await bridge.syncLedger(libraryNameOf(book)).catch(() => null));
  const run = ledger?.deconstruction.runs.find((candidate) => candidate.runId === runId);
  return run !== undefined && !run.artifactCount;
}

const isFollowed = (runId: string) => {
  const { step, taskId } = get().draft;
  return step === 'running' && taskId === runId;
};

/** Asks how far the run is that the page follows, and turns to its end when it has come. */
export async function checkRun(runId: string): Promise<void> {
  const status = await bridge.getDeconstructionStatus(runId).catch(() => null);
  if (!status || !isFollowed(runId)) return;
  const { phase, completedBatches, totalBatches, stage, interrupted } = status;
  if (isActiveDeconstructionPhase(phase) && !interrupted) {
    changeDraft({ progress: deconstructionProgress(completedBatches, totalBatches, stage) });
    return;
  }
  const isMissing = await isOutputMissing(runId);
  if (!isFollowed(runId)) return;
  if (interrupted) {
    toast.warning('这次拆解已被中断：应用重启后运行进程已不存在，进度不会再更新。', WARNING_SHOWN);
  }
  if (interrupted || phase !== 'completed') endRun(stopStateOf(status));
  else if (isMissing) endRun(stopStateOf({ phase: 'failed', error: NO_OUTPUT }));
  else await openReport(runId);
}

/** Why the run of an earlier window stands still. */
export async function recallStop(): Promise<void> {
  const { draft, stop } = get();
  if (draft.step !== 'stopped' || !draft.taskId || stop) return;
  const status = await bridge.getDeconstructionStatus(draft.taskId).catch(() => null);
  if (!status || get().stop || get().draft.taskId !== draft.taskId) return;
  const error = status.phase === 'completed' ? UNSEEN_END : status.error;
  set({ stop: stopStateOf({ ...status, error }) });
}

/** Turns to a run that goes on. */
function followRun(run: ActiveDeconstruction): void {
  const { books, records, draft } = get();
  const book = books.find((candidate) => isNamed(candidate, run.bookName));
  if (!book) return;
  const isOther = draft.bookId !== book.id;
  const record = records.find(({ id }) => id === run.runId);
  set({
    draft: isFollowed(run.runId) ? draft : draftOfRun(run, book, record),
    view: 'running',
    selectedRecordId: null,
    stop: null,
    error: '',
    ...(isOther && { ledger: null, files: null }),
  });
  if (isOther) void readResults();
}

/**
 * Turns to the run that someone has pointed at. Whoever only opens the page lands on one that goes on, the
 * shown book's before others.
 */
export async function land(isOpening: boolean): Promise<void> {
  const { focus, focusRun } = useDeconstructionRunsStore.getState();
  if (!focus && !isOpening) return;
  const runs = await refreshRuns();
  if (useDeconstructionRunsStore.getState().focus !== focus) return;
  if (focus) focusRun(null);
  const { taskId, bookId } = get().draft;
  const run = pickDeconstructionRun(runs, focus ?? { runId: taskId ?? '', bookName: bookId });
  if (run) followRun(run);
}

async function stopRun(runId: string): Promise<void> {
  const isCancelled = await bridge.cancelDeconstruction(runId).catch(() => false);
  if (!isCancelled) {
    toast.error(
      '没能确认这次运行已停止，界面保持运行中。请稍后在运行面板里再试一次。',
      WARNING_SHOWN,
    );
    void refreshRuns();
    return;
  }
  const status = await bridge.getDeconstructionStatus(runId).catch(() => null);
  set({
    records: get().records.map((record) => {
      if (record.id !== runId) return record;
      const { completedBatches } = status ?? record;
      return { ...record, status: 'stopped', completedBatches };
    }),
  });
  if (isFollowed(runId)) endRun(stopStateOf({ phase: 'cancelled' }));
}

export function askStopRun(): void {
  const { taskId } = get().draft;
  if (!taskId) return;
  useConversationStore.getState().ask({
    kind: 'confirm',
    title: '停止这次拆解？',
    description:
      '正在进行的批次会中断。已通过的批次、检查点与已产出的文件都会保留，之后可以从检查点继续。',
    confirmText: '停止',
    destructive: true,
    onConfirm: () => stopRun(taskId),
  });
}
