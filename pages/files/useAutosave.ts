import { useEffect, useState } from 'react';
import { useConversationStore } from '../stores/conversationStore';
import { errorText } from '../stores/errorText';
import { hasUnsavedDraft, type OpenFile } from '../stores/rightPanelTabs';

export type SaveStatus =
  | { readonly kind: 'idle' | 'pending' | 'saving' | 'saved' }
  | { readonly kind: 'error'; readonly reason: string };

const QUIET_MS = 900;
const [idle, pending, saving, saved] = (['idle', 'pending', 'saving', 'saved'] as const).map(
  (kind): SaveStatus => ({ kind }),
) as [SaveStatus, SaveStatus, SaveStatus, SaveStatus];

/** Saves the open document once the author pauses, and tells how that went. */
export function useAutosave(
  file: OpenFile | null,
  draft: string,
  isEditable: boolean,
  isChangedOnDisk: boolean,
): SaveStatus {
  const [status, setStatus] = useState<SaveStatus>(idle);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what could not be saved before now may be.
  useEffect(() => {
    if (!isEditable || !file) return setStatus(idle);
    const isUnsaved = hasUnsavedDraft({ selectedFile: file, draftFileContent: draft });
    if (!isUnsaved) return setStatus(saved);
    setStatus(pending);
    let isLatest = true;
    const settle = (next: SaveStatus) => isLatest && setStatus(next);
    const timer = setTimeout(() => {
      settle(saving);
      useConversationStore
        .getState()
        .saveSelectedFile({ showNotice: false })
        .then(() => settle(pending))
        .catch((error) => settle({ kind: 'error', reason: errorText(error, '自动保存失败') }));
    }, QUIET_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [file, draft, isEditable, isChangedOnDisk]);
  return status;
}
