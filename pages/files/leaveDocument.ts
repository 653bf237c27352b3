import { baseName } from '../../shared/paths';
import { errorText } from '../stores/errorText';
import type { Draft } from '../stores/rightPanelTabs';
import { toast } from '../stores/toastStore';
import { forgetSaved, keepDraft } from './keptDrafts';
import { saveDraft } from './saveDraft';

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
    const outcome = await saveDraft(projectId, draft);
    if (outcome.kind !== 'saved') return;
    forgetSaved(projectId, outcome.file);
    onSaved();
  } catch (error) {
    const name = baseName(draft.selectedFile?.path ?? '');
    const consolation = isKept ? '你的修改会在下次打开它时恢复。' : '';
    toast.error(`「${name}」没有保存：${errorText(error)}${consolation}`, 0);
  }
}
