import { baseName } from '../../../shared/paths';
import type { Draft } from '../rightPanelTabs';
import { toast } from '../toastStore';
import { forgetSaved, keepDraft } from './keptDrafts';
import { type SaveOutcome, saveDraft } from './saveDraft';
import { tellUnsaved } from './unsavedNotice';

/**
 * Saves what was typed into a document that is no longer open. Where the file has been moved or deleted
 * meanwhile it is written anew: nobody would ever open it again and find the words.
 */
export async function saveLeftDraft(projectId: string, draft: Draft): Promise<SaveOutcome> {
  const outcome = await saveDraft(projectId, draft);
  const { selectedFile, draftFileContent } = draft;
  if (outcome.kind !== 'changed on disk' || !selectedFile) return outcome;
  const missing = { ...selectedFile, content: '' };
  const again = await saveDraft(projectId, { selectedFile: missing, draftFileContent });
  if (again.kind === 'saved') {
    toast.warning(`「${baseName(missing.path)}」已被移走或删除，你刚写的内容已存回原处。`, 0);
  }
  return again;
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
  const isKept = keepDraft(projectId, draft);
  try {
    const outcome = await saveLeftDraft(projectId, draft);
    if (outcome.kind !== 'saved') return;
    forgetSaved(projectId, outcome.file);
    onSaved();
  } catch (error) {
    const consolation = isKept ? '，你的修改会在下次打开它时恢复' : '';
    tellUnsaved(draft.selectedFile?.path ?? '', error, consolation);
  }
}
