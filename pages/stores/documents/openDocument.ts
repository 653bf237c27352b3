import { isEditableTextPath } from '../../../shared/fileKinds';
import { joinTexts } from '../../../shared/joinTexts';
import { parentPath } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { type Draft, hasUnsavedDraft, type OpenFile } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import {
  agentBegins,
  forgetSaves,
  hasAgent,
  leaveSaves,
  type OwnWords,
  overwrittenWords,
  pathsSavedMeanwhile,
  recallSaves,
  runsAtWork,
  withoutOwn,
} from './agentAtWork';
import { begunIn, forgetDraft, keepDraft, keptDraft, keptDrafts } from './keptDrafts';
import { saveLeftDraft } from './leaveDocument';
import { canBeSaved, readOnlyReason, savesUnderWay } from './saveDraft';
import { collectTyping } from './typing';
import { tellUnsaved } from './unsavedNotice';

const workspace = () => useWorkspaceStore.getState();

export const isShown = (projectId: string, path: string) =>
  workspace().selectedProjectId === projectId && workspace().selectedFile?.path === path;

const filesTabs = () => workspace().rightPanelTabs.filter((tab) => tab.kind === 'files');

/** The open documents. With its last tab closed, the files view still holds one, and saves it. */
export function drafts(): readonly Draft[] {
  const { selectedFile } = workspace();
  const tabs = filesTabs();
  const isInTab = tabs.some((tab) => tab.selectedFile?.path === selectedFile?.path);
  return isInTab ? tabs : [...tabs, workspace()];
}

/** What waits unsaved for documents that are in no tab. */
export async function leftDrafts(projectId: string): Promise<readonly Draft[]> {
  const kept = await keptDrafts(projectId).catch(() => []);
  const isOpen = new Set(filesTabs().map(({ selectedFile }) => selectedFile?.path));
  return kept.filter(({ selectedFile }) => !isOpen.has(selectedFile?.path));
}

/** The tab in which the author has typed into a document and not saved it. */
export const typedDraft = (path: string) =>
  drafts().find((tab) => tab.selectedFile?.path === path && hasUnsavedDraft(tab));

/**
 * The author's words in the file that lacks them. Where they do not find their place in its text, it is for the author to
 * decide between the two.
 */
function withOwn(file: OpenFile, own: OwnWords): Draft {
  const begun = begunIn(file, own);
  const text = begun.isBroughtBack ? undefined : joinTexts(own.startedFrom, own.text, file.content);
  return text === undefined
    ? { selectedFile: begun, draftFileContent: own.text }
    : { selectedFile: file, draftFileContent: text };
}

/** What waits for its author: with unsaved words also those saved before them that the agent has left out. */
const waitingWords = (file: OpenFile, left: OwnWords | undefined, unsaved = left) =>
  left && unsaved && unsaved.startedFrom !== file.content
    ? { ...unsaved, startedFrom: withoutOwn(left, unsaved.startedFrom) }
    : unsaved;

/**
 * Shows a file as it is on disk, or with the text that the author has not saved in it: in another
 * tab, or the last time. What an agent has just written over is such a text again.
 */
export async function showDocument(projectId: string, file: OpenFile): Promise<void> {
  const kept = await keptDraft(projectId, file);
  if (workspace().selectedProjectId !== projectId) return;
  // It may be this very file that the author is typing into.
  collectTyping();
  const own = waitingWords(file, overwrittenWords(projectId, file), kept);
  const { selectedFile, draftFileContent } =
    typedDraft(file.path) ??
    (own ? withOwn(file, own) : { selectedFile: file, draftFileContent: file.content });
  workspace().setSelectedFile(selectedFile);
  workspace().setDraftFileContent(draftFileContent);
  const isChanged = selectedFile?.content !== file.content;
  workspace().setPendingDiskFilePath(isChanged ? file.path : null);
}

/** Takes the file's text from disk, in the place of what the author has typed. */
export async function loadFromDisk(projectId: string, path: string): Promise<void> {
  const file = await bridge.readFile(projectId, path);
  if (!isShown(projectId, path)) return;
  // Those of the author's words that it still holds may yet be written over.
  if (overwrittenWords(projectId, file)) forgetSaves(projectId, path);
  workspace().reloadOpenFile(file);
  workspace().setPendingDiskFilePath(null);
  await forgetDraft(projectId, path);
}

/** The open document follows what changes where it lies. Where its author types as well, they are asked. */
export async function followDisk(read = bridge.readFile): Promise<void> {
  const { selectedProjectId: projectId, selectedFile: opened } = workspace();
  if (!projectId || !opened || !isEditableTextPath(opened.path)) return;
  const file = await read(projectId, opened.path);
  if (file.lacksSaved) await recallSaves(projectId).catch(() => {});
  const isComposing = collectTyping();
  if (!isShown(projectId, opened.path)) return;
  // Saved meanwhile: what was read is not the news.
  const saving = savesUnderWay(projectId, opened);
  if (saving) await saving;
  if (saving || workspace().selectedFile !== opened) return followDisk();
  // In another encoding, the same text may be written to.
  const isChanged =
    file.content !== opened.content || readOnlyReason(file) !== readOnlyReason(opened);
  if (!isChanged) return workspace().setPendingDiskFilePath(null);
  const { draftFileContent: shown } = workspace();
  const isUnsaved = hasUnsavedDraft(workspace());
  // An undo may have brought just this text back.
  const isOther = file.content !== shown;
  // Nobody is asked before a half typed word is there: then both texts may join.
  if (isOther && isComposing) return;
  if (isOther && opened.isBroughtBack) return workspace().setPendingDiskFilePath(opened.path);
  const left = isOther ? overwrittenWords(projectId, file) : undefined;
  const { content } = opened;
  // What was saved may belong to another text than the one that shows: then its author is asked.
  const startedFrom = left ? joinTexts(left.text, left.startedFrom, content) : content;
  const isOwn = isUnsaved || left !== undefined;
  const join = () =>
    startedFrom === undefined ? undefined : joinTexts(startedFrom, shown, file.content);
  const text = isOwn ? join() : file.content;
  // What an agent writes is taken back below its answer, and is no step of the author's.
  const isJoined = isOwn || hasAgent(projectId);
  if (text !== undefined) workspace().reloadOpenFile({ ...file, isJoined }, text);
  // Until an agent has ended, what has no place here may find it in another file.
  const isAsked = text === undefined && !hasAgent(projectId);
  workspace().setPendingDiskFilePath(isAsked ? opened.path : null);
  // All that was typed is in the file already: kept any longer, it would hide what comes there next.
  if (isUnsaved && text === file.content) await forgetDraft(projectId, opened.path);
}

/** Whether nothing stands at a path any more. Fails when the disk does not tell. */
export async function isGone(projectId: string, path: string): Promise<boolean> {
  // A mere list of files is empty as well while the work is away with its disk.
  const [folder] = await bridge.awaitFolderNews(projectId, [parentPath(path)], true);
  return !folder?.entries.some((file) => file.path === path);
}

/** Where the open document is gone, only the page still shows it: what becomes of it, its author says. */
export async function noticeGone(): Promise<void> {
  const { selectedProjectId: projectId, selectedFile: opened } = workspace();
  if (!projectId || !opened || !canBeSaved(projectId, opened)) return;
  // Where an agent has put it, and whether its answer can bring it back, is known at its end.
  if (hasAgent(projectId)) return;
  const isLast = (await isGone(projectId, opened.path)) && isShown(projectId, opened.path);
  if (isLast) workspace().setPendingDiskFilePath(opened.path);
}

/** A file as it is now, without a text where there is none. Fails when the disk does not tell. */
async function fileNow(projectId: string, path: string): Promise<OpenFile> {
  try {
    return await bridge.readFile(projectId, path);
  } catch (error) {
    if (await isGone(projectId, path)) return { path, content: '' };
    throw error;
  }
}

async function offerOverwritten(projectId: string, path: string): Promise<void> {
  const file = await fileNow(projectId, path);
  const kept = await keptDraft(projectId, file);
  const isComposing = collectTyping();
  // The author may have taken the agent's text while this was read.
  const left = overwrittenWords(projectId, file);
  // A word that is half typed would go with the text around it: both texts join once it is there.
  const isTyped = (tab: Draft) => isComposing || hasUnsavedDraft(tab);
  const typed =
    workspace().selectedProjectId === projectId
      ? drafts().find((tab) => tab.selectedFile?.path === path && isTyped(tab))
      : undefined;
  const opened = typed?.selectedFile;
  const unsaved = opened ? { startedFrom: opened.content, text: typed.draftFileContent } : kept;
  const own = waitingWords(file, left, unsaved);
  if (!own || own === unsaved) return;
  // What is being typed stays as it is: its author may be in the middle of a word.
  const draft = opened
    ? { selectedFile: { ...opened, content: own.startedFrom }, draftFileContent: own.text }
    : withOwn({ ...file, isJoined: true }, own);
  const { selectedFile, draftFileContent } = draft;
  const isAsked = selectedFile?.content !== file.content;
  if (selectedFile && workspace().selectedProjectId === projectId) {
    workspace().reloadOpenFile(selectedFile, draftFileContent);
    if (isShown(projectId, path))
      workspace().setPendingDiskFilePath(isAsked && !isComposing ? path : null);
  }
  await keepDraft(projectId, draft).catch((error) => tellUnsaved(path, error));
  // Where it is not open, nobody else saves it.
  if (!isAsked && !typedDraft(path)) await saveLeftDraft(projectId, draft);
}

/** Lets the agent work. What the author saved meanwhile and it left out goes back into its text, or is offered. */
export async function whileAgentWorks<T>(projectId: string, work: () => Promise<T>): Promise<T> {
  const end = agentBegins(projectId);
  try {
    return await work();
  } finally {
    // Its last step belongs to its work as well.
    await followDisk().catch(() => {});
    // What was saved before it began, the host alone knows.
    await recallSaves(projectId).catch(() => {});
    await Promise.all(
      pathsSavedMeanwhile(projectId).map((path) =>
        // Looked at again when the project is next opened.
        offerOverwritten(projectId, path).catch(() => leaveSaves(projectId, path)),
      ),
    );
    end();
    // What had to wait for that, since its document was gone.
    const left = hasAgent(projectId) ? [] : await leftDrafts(projectId);
    await Promise.all(left.map((draft) => saveLeftDraft(projectId, draft).catch(() => {})));
  }
}

/** Waits for the end of an agent that another page has set to work, and guards what was saved since then. */
export const untilAgentEnds = (projectId: string, over: Promise<unknown>): Promise<unknown> =>
  whileAgentWorks(projectId, async () => {
    await recallSaves(projectId).catch(() => {});
    return over;
  });

/** Offers back what an agent wrote over whose end a crash has hidden. */
export async function offerLeftWords(projectId: string): Promise<void> {
  const runs = await runsAtWork().catch(() => []);
  // Whoever follows it looks once it is over.
  if (runs.some((run) => run.projectId === projectId)) return;
  await whileAgentWorks(projectId, async () => {});
}
