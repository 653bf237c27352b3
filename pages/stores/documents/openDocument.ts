import { parentPath } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { type Draft, hasUnsavedDraft, type OpenFile } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import {
  agentBegins,
  forgetSaves,
  leaveSaves,
  type OwnWords,
  overwrittenWords,
  pathsSavedMeanwhile,
  recallSaves,
} from './agentAtWork';
import { beginSave, forgetDraft, keepDraft, keptDraft, keptDrafts } from './keptDrafts';
import { saveLeftDraft } from './leaveDocument';
import { canBeSaved, type SaveOutcome, saveDraft } from './saveDraft';
import { collectTyping } from './typing';
import { tellUnsaved } from './unsavedNotice';

const workspace = () => useWorkspaceStore.getState();

export const isShown = (projectId: string, path: string) =>
  workspace().selectedProjectId === projectId && workspace().selectedFile?.path === path;

const drafts = () => workspace().rightPanelTabs.filter((tab) => tab.kind === 'files');

/** The tab in which the author has typed into a document and not saved it. */
export const typedDraft = (path: string) =>
  drafts().find((tab) => tab.selectedFile?.path === path && hasUnsavedDraft(tab));

/**
 * Shows a file as it is on disk, or with the text that the author has not saved in it: in another
 * tab, or the last time.
 */
export async function showDocument(projectId: string, file: OpenFile): Promise<void> {
  const kept = await keptDraft(projectId, file);
  if (workspace().selectedProjectId !== projectId) return;
  // It may be this very file that the author is typing into.
  collectTyping();
  const typed = typedDraft(file.path);
  const startedFrom = typed?.selectedFile ?? (kept ? { ...file, content: kept.startedFrom } : file);
  const text = typed?.draftFileContent ?? kept?.text;
  workspace().setSelectedFile(startedFrom);
  if (text !== undefined) workspace().setDraftFileContent(text);
  const isChanged = text !== undefined && startedFrom.content !== file.content;
  workspace().setPendingDiskFilePath(isChanged ? file.path : null);
}

/** Takes the file's text from disk, in the place of what the author has typed. */
export async function loadFromDisk(projectId: string, path: string): Promise<void> {
  const file = await bridge.readFile(projectId, path);
  if (!isShown(projectId, path)) return;
  forgetSaves(projectId, path);
  workspace().reloadOpenFile(file);
  workspace().setPendingDiskFilePath(null);
  await forgetDraft(projectId, path);
}

/** The open document may have changed on disk: it follows, unless the author has typed into it. */
export async function followDisk(read = bridge.readFile): Promise<void> {
  const { selectedProjectId: projectId, selectedFile: opened } = workspace();
  if (!projectId || !opened || !canBeSaved(projectId, opened)) return;
  const file = await read(projectId, opened.path);
  const isComposing = collectTyping();
  if (!isShown(projectId, opened.path)) return;
  // Saved meanwhile: what was read is not the news.
  if (workspace().selectedFile !== opened) return followDisk();
  const isChanged = file.content !== opened.content;
  const isTyped = isComposing || hasUnsavedDraft(workspace());
  if (isChanged && !isTyped) {
    const own = overwrittenWords(projectId, opened.path, file.content);
    if (own) return offerBack(projectId, opened.path, own);
    workspace().reloadOpenFile(file);
  }
  workspace().setPendingDiskFilePath(isChanged && isTyped ? opened.path : null);
}

/** What the agent has written over is an unsaved text again, for the author to decide about. */
async function offerBack(
  projectId: string,
  path: string,
  { startedFrom, text }: OwnWords,
): Promise<void> {
  const draft = { selectedFile: { path, content: startedFrom }, draftFileContent: text };
  if (workspace().selectedProjectId === projectId) {
    workspace().reloadOpenFile(draft.selectedFile, text);
    if (isShown(projectId, path)) workspace().setPendingDiskFilePath(path);
  }
  await keepDraft(projectId, draft).catch((error) => tellUnsaved(path, error));
}

/** Whether nothing stands at a path any more. Fails when the disk does not tell. */
export async function isGone(projectId: string, path: string): Promise<boolean> {
  const files = await bridge.listFiles(projectId, parentPath(path), true);
  return !files.some((file) => file.path === path);
}

/** What a file says now; nothing, where there is none. Fails when the disk does not tell. */
async function textNow(projectId: string, path: string): Promise<string> {
  try {
    return (await bridge.readFile(projectId, path)).content;
  } catch (error) {
    if (await isGone(projectId, path)) return '';
    throw error;
  }
}

async function offerOverwritten(projectId: string, path: string): Promise<void> {
  const own = overwrittenWords(projectId, path, await textNow(projectId, path));
  const kept = await keptDrafts(projectId);
  collectTyping();
  // A text that is still being typed, or waits, holds the words; it is not saved over others.
  const isTyped = workspace().selectedProjectId === projectId && typedDraft(path) !== undefined;
  const isKept = kept.some(({ selectedFile }) => selectedFile?.path === path);
  if (own && !isTyped && !isKept) await offerBack(projectId, path, own);
}

/** Lets the agent work. What the author saved meanwhile and it wrote over is offered back. */
export async function whileAgentWorks<T>(projectId: string, work: () => Promise<T>): Promise<T> {
  const end = agentBegins(projectId);
  try {
    return await work();
  } finally {
    await Promise.all(
      pathsSavedMeanwhile(projectId).map((path) =>
        // Looked at again when the project is next opened.
        offerOverwritten(projectId, path).catch(() => leaveSaves(projectId, path)),
      ),
    );
    end();
  }
}

/** Offers back what an agent wrote over whose end a crash has hidden. */
export const offerLeftWords = (projectId: string): Promise<void> =>
  whileAgentWorks(projectId, () => recallSaves(projectId));

async function save(
  projectId: string,
  draft: Draft,
  options?: Parameters<typeof saveDraft>[2],
): Promise<SaveOutcome> {
  if (!hasUnsavedDraft(draft)) return { kind: 'nothing to save' };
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
  if (outcome.kind !== 'nothing to save' && isShown(projectId, path)) {
    workspace().setPendingDiskFilePath(outcome.kind === 'saved' ? null : path);
  }
  return outcome;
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

/** What was typed into documents that are no longer open, and could not be saved at the time. */
async function saveLeftDrafts(projectId: string): Promise<void> {
  const kept = await keptDrafts(projectId).catch(() => []);
  const isOpen = new Set(drafts().map(({ selectedFile }) => selectedFile?.path));
  const left = kept.filter(({ selectedFile }) => !isOpen.has(selectedFile?.path));
  // The author has been told when it was left, and is asked when the document is opened again.
  await Promise.all(left.map((draft) => saveLeftDraft(projectId, draft).catch(() => {})));
}

/** Writes every document that the author has typed into: the agent shall read what the author sees. */
export async function flushEdits(): Promise<void> {
  collectTyping();
  const projectId = workspace().selectedProjectId;
  if (!projectId) return;
  await Promise.all([
    saveLeftDrafts(projectId),
    ...drafts().map((tab) =>
      save(projectId, tab).catch((error) => tellUnsaved(tab.selectedFile?.path ?? '', error)),
    ),
  ]);
}

/** The tabs as they were when they were last looked at. */
const seen = new WeakSet<Draft>();
/** The documents of which something unsaved was kept. */
const begun = new WeakSet<OpenFile>();

/** Keeps what stands unsaved in the open documents, however short a time. */
export async function keepOpenDrafts(): Promise<void> {
  collectTyping();
  const projectId = workspace().selectedProjectId;
  if (!projectId) return;
  const look = async (tab: Draft) => {
    const { selectedFile } = tab;
    if (!selectedFile || seen.has(tab)) return;
    seen.add(tab);
    if (hasUnsavedDraft(tab)) {
      begun.add(selectedFile);
      await keepDraft(projectId, tab).catch(() => seen.delete(tab));
    } else if (begun.delete(selectedFile)) {
      // The author has taken it back.
      await forgetDraft(projectId, selectedFile.path);
    }
  };
  await Promise.all(drafts().map(look));
}
