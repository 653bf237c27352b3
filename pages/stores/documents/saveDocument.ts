import { type Draft, hasUnsavedDraft } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import { beginSave, keepDraft } from './keptDrafts';
import { saveLeftDraft } from './leaveDocument';
import { drafts, followDisk, isShown, leftDrafts, noticeGone } from './openDocument';
import { type SaveOutcome, saveDraft } from './saveDraft';
import { collectTyping } from './typing';
import { isToldUnsaved, tellUnsaved } from './unsavedNotice';

const workspace = () => useWorkspaceStore.getState();

async function save(
  projectId: string,
  draft: Draft,
  options?: Parameters<typeof saveDraft>[2],
): Promise<SaveOutcome> {
  if (!options?.overwrites && !hasUnsavedDraft(draft)) return { kind: 'nothing to save' };
  const path = draft.selectedFile?.path ?? '';
  const forgetKept = beginSave(projectId, draft);
  const outcome = await saveDraft(projectId, draft, options).catch((error) => {
    saveAgainSoon();
    throw error;
  });
  if (outcome.kind === 'saved') {
    workspace().followSaves();
    await forgetKept();
  }
  if (!isShown(projectId, path)) return outcome;
  if (outcome.kind === 'saved') workspace().setPendingDiskFilePath(null);
  if (outcome.kind !== 'changed on disk') return outcome;
  // Both texts tell whether there is anything to settle, or become one.
  await followDisk().catch(noticeGone);
  const { selectedFile, pendingDiskFilePath } = workspace();
  const isOne = selectedFile !== draft.selectedFile && pendingDiskFilePath === null;
  return isOne && isShown(projectId, path) ? saveDocument() : outcome;
}

const AGAIN_AFTER_MS = 5000;
let willSaveAgain = false;

/** The disk may have room again by then, or another program have let go of the file. */
function saveAgainSoon(): void {
  if (willSaveAgain) return;
  willSaveAgain = true;
  setTimeout(() => {
    willSaveAgain = false;
    const projectId = workspace().selectedProjectId;
    if (projectId) for (const tab of drafts()) save(projectId, tab).catch(() => {});
  }, AGAIN_AFTER_MS);
}

/** Saves the open document; with `overwrites` also over the newer text of someone else. */
export async function saveDocument(options?: {
  readonly overwrites: boolean;
}): Promise<SaveOutcome> {
  collectTyping();
  const { selectedProjectId, selectedFile, draftFileContent } = workspace();
  if (!selectedProjectId) return { kind: 'nothing to save' };
  return save(selectedProjectId, { selectedFile, draftFileContent }, options);
}

/**
 * Writes all that was typed: the agent shall read what the author sees, or the author hear of it. Who only turns to another
 * document hears of it once.
 */
export async function flushEdits(isOnTurning = false): Promise<void> {
  collectTyping();
  const projectId = workspace().selectedProjectId;
  if (!projectId) return;
  const flush = (saveIt: typeof saveLeftDraft) => async (draft: Draft) => {
    const path = draft.selectedFile?.path ?? '';
    const tell = (why: unknown) =>
      isOnTurning && isToldUnsaved(path) ? undefined : tellUnsaved(path, why);
    const outcome = await saveIt(projectId, draft).catch(tell);
    const isKeptOut = outcome?.kind === 'changed on disk';
    if (isKeptOut) tell(new Error('磁盘上的文件有了别的改动，请打开它确认。'));
  };
  const left = leftDrafts(projectId).then((all) => Promise.all(all.map(flush(saveLeftDraft))));
  await Promise.all([left, ...drafts().map(flush(save))]);
}

/** The tabs as they were when they were last looked at. */
const seen = new WeakSet<Draft>();

/** Keeps what stands unsaved in the open documents, however short a time. */
export async function keepOpenDrafts(): Promise<void> {
  collectTyping();
  const projectId = workspace().selectedProjectId;
  if (!projectId) return;
  const look = async (tab: Draft) => {
    if (seen.has(tab)) return;
    seen.add(tab);
    await keepDraft(projectId, tab).catch(() => seen.delete(tab));
  };
  await Promise.all(drafts().map(look));
}
