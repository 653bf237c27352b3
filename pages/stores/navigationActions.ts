import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { type DeconstructionFocus, useDeconstructionRunsStore } from './deconstructionRunsStore';
import { type DialogRequest, noticeRequest } from './dialogRequest';
import { useSettingsStore } from './settingsStore';
import { useWorkspaceStore } from './workspaceStore';

/** Moves between the parts of the window, and asks or tells the author something. */
export interface NavigationActions extends Pick<SharedActions, 'showNotice' | 'openRightPanel'> {
  /** Puts a question to the author, in the one dialog for all of them. */
  ask(request: DialogRequest): void;
  handleDialogOpenChange(isOpen: boolean): void;
  openSettings(): void;
  toggleRightPanel(): void;
  /** Turns to the documents, with their tree. */
  openFiles(): void;
  openFileSearch(): void;
  openSkillsPage(): void;
  openBookDeconstructionPage(focus?: DeconstructionFocus | null): void;
}

export function navigationActions({ get, set }: ConversationStoreAccess): NavigationActions {
  const workspace = () => useWorkspaceStore.getState();
  const settings = () => useSettingsStore.getState();
  const showFileTree = () =>
    useWorkspaceStore.setState({ fileTreeOpenSignal: workspace().fileTreeOpenSignal + 1 });

  const openFiles = () => {
    get().openRightPanel();
    if (workspace().rightPanelTab !== 'files') workspace().setRightPanelTab('files');
    showFileTree();
  };

  return {
    ask: (dialogRequest) => set({ dialogRequest }),
    showNotice(title, text, askedAt) {
      const notice = noticeRequest(title, text, askedAt);
      if (askedAt === undefined) set({ dialogRequest: notice });
      else set({ waitingNotices: [...get().waitingNotices, notice] });
    },
    handleDialogOpenChange(isOpen) {
      if (isOpen) return;
      const { dialogRequest, waitingNotices } = get();
      set(dialogRequest ? { dialogRequest: null } : { waitingNotices: waitingNotices.slice(1) });
    },
    openSettings: () => settings().setSettingsPanelOpen(true),
    openRightPanel() {
      workspace().setActivePage('workspace');
      workspace().ensureDefaultRightPanelTab();
      settings().setRightPanelCollapsed(false);
    },
    toggleRightPanel() {
      if (settings().isRightPanelCollapsed) {
        workspace().ensureDefaultRightPanelTab();
        // Whoever opens the panel with no document in it wants to choose one.
        if (!workspace().selectedFile) showFileTree();
      }
      settings().toggleRightPanel();
    },
    openFiles,
    openFileSearch() {
      openFiles();
      workspace().incrementSearchFocusSignal();
    },
    openSkillsPage: () => workspace().setActivePage('skills'),
    openBookDeconstructionPage(focus = null) {
      useDeconstructionRunsStore.getState().focusRun(focus);
      workspace().setActivePage('book-deconstruction');
    },
  };
}
