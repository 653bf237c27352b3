import { bridge } from '../../bridge/bridge';
import { type Draft, hasUnsavedDraft, type OpenFile } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import {
  agentBegins,
  forgetSaves,
  type OwnWords,
  overwrittenWords,
  pathsSavedMeanwhile,
} from './agentAtWork';
import {
  forgetDraft,
  forgetSaved,
  keepDraft,
  keptDraft,
  keptDrafts,
  renewKeptDraft,
} from './keptDrafts';
import { saveLeftDraft } from './leaveDocument';
import { canBeSaved, type SaveOutcome, saveDraft } from './saveDraft';
import { collectTyping } from './typing';
import { tellUnsaved } from './unsavedNotice';

const workspace = () => useWorkspaceStore.getState();

export const isShown = (projectId: string, path: string) =>
  workspace().selectedProjectId === projectId && workspace().selectedFile?.path === path;

const drafts = () => workspace().rightPanelTabs.filter((tab) => tab.kind === 'files');

/** The tab in which the author has typed into a document and not saved it. */
const typedDraft = (path: string) =>
  drafts().find((tab) => tab.selectedFile?.path === path && hasUnsavedDraft(tab));

/**
 * Shows a file as it is on disk, or with the text that the author has not saved in it: in another
 * tab, or the last time.
 */
export function showDocument(projectId: string, file: OpenFile): void {
  // It may be this very file that the author is typing into.
  collectTyping();
  const kept = keptDraft(projectId, file);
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
  forgetDraft(projectId, path);
  forgetSaves(projectId, path);
  workspace().reloadOpenFile(file);
  workspace().setPendingDiskFilePath(null);
}

/** The open document may have changed on disk: it follows, unless the author has typed into it. */
export async function followDisk(): Promise<void> {
  const { selectedProjectId: projectId, selectedFile: opened } = workspace();
  if (!projectId || !opened || !canBeSaved(projectId, opened)) return;
  const file = await bridge.readFile(projectId, opened.path);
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
function offerBack(projectId: string, path: string, { startedFrom, text }: OwnWords): void {
  const draft = { selectedFile: { path, content: startedFrom }, draftFileContent: text };
  keepDraft(projectId, draft);
  if (workspace().selectedProjectId !== projectId) return;
  workspace().reloadOpenFile(draft.selectedFile, text);
  if (isShown(projectId, path)) workspace().setPendingDiskFilePath(path);
}

/** Lets the agent work. What the author saved meanwhile and it wrote over is offered back. */
export async function whileAgentWorks<T>(projectId: string, work: () => Promise<T>): Promise<T> {
  const end = agentBegins(projectId);
  try {
    return await work();
  } finally {
    await Promise.all(
      pathsSavedMeanwhile(projectId).map(async (path) => {
        const file = await bridge.readFile(projectId, path).catch(() => undefined);
        const own = overwrittenWords(projectId, path, file?.content ?? '');
        collectTyping();
        // A text that is still being typed holds the words, and is not saved over others.
        const isTyped = typedDraft(path) !== undefined;
        if (own && !(isTyped && workspace().selectedProjectId === projectId)) {
          offerBack(projectId, path, own);
        }
      }),
    );
    end();
  }
}

async function save(
  projectId: string,
  draft: Draft,
  options?: Parameters<typeof saveDraft>[2],
): Promise<SaveOutcome> {
  renewKeptDraft(projectId, draft);
  const outcome = await saveDraft(projectId, draft, options);
  const path = draft.selectedFile?.path ?? '';
  if (outcome.kind === 'saved') {
    workspace().followSaves();
    forgetSaved(projectId, outcome.file);
  }
  if (outcome.kind === 'changed on disk' && workspace().selectedProjectId === projectId) {
    // It may stand unsaved for hours, and the power may fail.
    const tab = drafts().find(({ selectedFile }) => selectedFile?.path === path);
    if (tab) keepDraft(projectId, tab);
  }
  if (outcome.kind !== 'nothing to save' && isShown(projectId, path)) {
    workspace().setPendingDiskFilePath(outcome.kind === 'saved' ? null : path);
  }
  return outcome;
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
  const isOpen = new Set(drafts().map(({ selectedFile }) => selectedFile?.path));
  const left = keptDrafts(projectId).filter(({ selectedFile }) => !isOpen.has(selectedFile?.path));
  await Promise.all(
    left.map(async (draft) => {
      // The author has been told when it was left, and is asked when the document is opened again.
      const outcome = await saveLeftDraft(projectId, draft).catch(() => undefined);
      if (outcome?.kind === 'saved') forgetSaved(projectId, outcome.file);
    }),
  );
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

/** With the page everything in it ends: what is not saved yet is kept for the next time. */
export function keepDraftsWhenPageEnds(): () => void {
  const keepAll = () => {
    collectTyping();
    const projectId = workspace().selectedProjectId;
    if (projectId) for (const tab of drafts()) keepDraft(projectId, tab);
  };
  window.addEventListener('pagehide', keepAll);
  return () => window.removeEventListener('pagehide', keepAll);
}
