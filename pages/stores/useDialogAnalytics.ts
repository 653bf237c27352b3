import { useEffect } from 'react';
import { track } from './analytics';

/** Reports that a dialog of some kind was opened, and after how long it was gone again. */
export function useDialogAnalytics(dialogKind: string | undefined, isOpen: boolean): void {
  useEffect(() => {
    if (!dialogKind || !isOpen) return;
    const openedAt = Date.now();
    track('dialog_opened', { dialogKind });
    return () => track('dialog_dismissed', { dialogKind, durationMs: Date.now() - openedAt });
  }, [dialogKind, isOpen]);
}
