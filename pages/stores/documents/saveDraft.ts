import { isTooLong } from '../../../shared/documentLimit';
import { isEditableTextPath } from '../../../shared/fileKinds';
import { inTurn, turnsLeft } from '../../../shared/inTurn';
import { baseName } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { useProjectSiteStore } from '../projectSiteStore';
import { type Draft, hasUnsavedDraft, type OpenFile, openedAs } from '../rightPanelTabs';
import { toast } from '../toastStore';
import { hasAgent, noteSave } from './agentAtWork';
import { isReplaced } from './whereabouts';

export type SaveOutcome =
  | { readonly kind: 'nothing to save' }
  /** Someone else has written to the file since the author's editor opened it. */
  | { readonly kind: 'changed on disk' }
  | { readonly kind: 'saved'; readonly file: OpenFile };

/** Why a document can be read and not written; nothing for the others. */
export const readOnlyReason = ({ isOutside, isReadOnly }: OpenFile): string | undefined => {
  if (isOutside) return '这个文件是指向作品文件夹之外的链接，在这里只能查看。';
  if (!isReadOnly) return undefined;
  return '这个文件不是 UTF-8 编码，保存会毁掉原有的文字。把它另存为 UTF-8 编码以后就能编辑。';
};

/** What a document became when the author's text was saved over it, its file was found elsewhere, or it was read anew. */
const savedAs = new WeakMap<OpenFile, OpenFile>();

/** The document as its last save left it; that save may have begun after this one was asked for. */
export function lastSaved(file: OpenFile): OpenFile {
  let last = file;
  for (let next: OpenFile | undefined = file; next; next = savedAs.get(next)) last = next;
  // An editor holds the first one all day: it need not hold the text of every save since.
  if (last !== file) savedAs.set(file, last);
  return last;
}

/** A document was found somewhere else: whoever has it open goes on there. */
export function foundAt(path: string, file: OpenFile): OpenFile {
  const before = lastSaved(file);
  const found = { ...before, path, openedAs: openedAs(before), isBroughtBack: false };
  savedAs.set(before, found);
  return found;
}

/** A document was read anew, and says what its editor shows: what is undone there from now on belongs to it. */
export function goesOnAs(file: OpenFile, next: OpenFile): void {
  const [before, now] = [lastSaved(file), lastSaved(next)];
  if (before !== now) savedAs.set(before, now);
}

/**
 * The document that a text from an editor belongs to. An undo may bring one back that others have written over since:
 * saved as what is open now, it would take the place of their text, or of another chapter that has come there.
 */
export function documentOf(opened: OpenFile, written: OpenFile): OpenFile {
  const before = lastSaved(written);
  if (before === lastSaved(opened)) return opened;
  const file = { ...opened, content: before.content, isBroughtBack: true };
  savedAs.set(before, file);
  return file;
}

export const canBeSaved = (projectId: string, file: OpenFile): boolean =>
  projectCapabilities(projectId).editFiles &&
  isEditableTextPath(file.path) &&
  !readOnlyReason(file);

/** An open document may grow as it likes. Whoever hears of the limit only at its next opening is locked out. */
function warnOfLength(path: string, before: string, content: string): void {
  if (!isTooLong(content) || isTooLong(before)) return;
  toast.warning(
    `「${baseName(path)}」超过了 1 MB，关闭以后就不能再在这里打开。请趁现在把它分成几个文件。`,
    0,
  );
}

const turnOf = (projectId: string, file: OpenFile) => `${projectId}:${lastSaved(file).path}`;

/** The end of the saves that are on their way into a file, if any: what stands there may be the author's own. */
export const savesUnderWay = (projectId: string, file: OpenFile): Promise<unknown> | undefined =>
  turnsLeft(turnOf(projectId, file));

/**
 * Writes what the author typed to the file that it belongs to. The newer text of someone else stays,
 * unless the author has asked to save over it: then a text that nobody has changed is written too, for its
 * file may be gone. Saves of one file take turns.
 */
export async function saveDraft(
  projectId: string,
  draft: Draft,
  { overwrites = false } = {},
): Promise<SaveOutcome> {
  const { selectedFile, draftFileContent: content } = draft;
  const isWanted = overwrites || hasUnsavedDraft(draft);
  if (!selectedFile || !canBeSaved(projectId, selectedFile) || !isWanted) {
    return { kind: 'nothing to save' };
  }
  return inTurn(turnOf(projectId, selectedFile), async () => {
    const before = lastSaved(selectedFile);
    const { path } = before;
    const isSaved = before.content === content && !before.isBroughtBack;
    if (!overwrites && isSaved) return { kind: 'saved', file: before };
    // Numbering chapters anew, the agent puts one in the place of another. Which one went where is known at
    // the end of its work: saved over before that, the one that came here would be lost.
    if (overwrites && hasAgent(projectId) && (await isReplaced(projectId, before))) {
      throw new Error('这里现在是另一篇文字。等写作助手做完再保存，你的修改先留着。');
    }
    const started = overwrites ? [] : [before.content];
    if (!(await bridge.writeFile(projectId, path, content, ...started))) {
      return { kind: 'changed on disk' };
    }
    useProjectSiteStore.getState().noteChange(projectId);
    // It may have been moved meanwhile.
    const present = lastSaved(before);
    const updatedAt = new Date().toISOString();
    const file = { ...present, content, updatedAt, isBroughtBack: false };
    savedAs.set(present, file);
    warnOfLength(path, before.content, content);
    await noteSave(projectId, path, { startedFrom: before.content, text: content });
    return { kind: 'saved', file };
  });
}
