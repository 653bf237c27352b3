import { create } from 'zustand';

interface PendingDraftStore {
  /** A text from a page beside the workspace, until the author says which conversation it is for. */
  readonly pendingDraft: string | null;
  setPendingDraft(text: string): void;
  clearPendingDraft(): void;
}

export const usePendingDraftStore = create<PendingDraftStore>()((set) => ({
  pendingDraft: null,
  setPendingDraft: (pendingDraft) => set({ pendingDraft }),
  clearPendingDraft: () => set({ pendingDraft: null }),
}));
