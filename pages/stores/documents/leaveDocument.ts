import { baseName } from '../../../shared/paths';
import type { Draft } from '../rightPanelTabs';
import { toast } from '../toastStore';
import { beginSave, keepDraft } from './keptDrafts';
import { type SaveOutcome, saveDraft } from './saveDraft';
import { tellUnsaved } from './unsavedNotice';

/**
 * Saves what was typed into a document that is no longer open. Where the file has been moved or deleted
 * meanwhile it is written anew: nobody would ever open it again and find the words.
 */
export async function saveLeftDraft(projectId: string, draft: Draft): Promise<SaveOutcome> {
  const { selectedFile, draftFileContent } = draft;
  const forgetKept = beginSave(projectId, draft);
  let outcome = await saveDraft(projectId, draft);
  if (outcome.kind === 'changed on disk' && selectedFile) {
    const missing = { ...selectedFile, content: '' };
    outcome = await saveDraft(projectId, { selectedFile: missing, draftFileContent });
    if (outcome.kind === 'saved') {
      toast.warning(`「${baseName(missing.path)}」已被移走或删除，你刚写的内容已存回原处。`, 0);
    }
  }
  if (outcome.kind === 'saved') await forgetKept();
  return outcome;
}

/**
 * The author turns away from a document: what is not saved yet is saved now. Where that may not or
 * cannot be, it is kept, and comes back when the document is opened again.
 */
export async function leaveDocument(
  projectId: string,
  draft: Draft,
  onSaved: () => void,
): Promise<void> {
  const keeping = keepDraft(projectId, draft).catch(() => false);
  try {
    // At once, in its turn: what is typed next into another tab of this document is saved after it.
    const outcome = await saveLeftDraft(projectId, draft);
    if (outcome.kind === 'saved') onSaved();
  } catch (error) {
    const consolation = (await keeping)
      ? '，你的修改会在下次打开它时恢复'
      : '，你的修改暂时只留在这个窗口里';
    tellUnsaved(draft.selectedFile?.path ?? '', error, consolation);
  }
}
