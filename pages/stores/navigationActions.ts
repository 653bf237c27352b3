import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { type DeconstructionFocus, useDeconstructionRunsStore } from './deconstructionRunsStore';
import { type DialogRequest, noticeRequest } from './dialogRequest';
import { useSettingsStore } from './settingsStore';
import { type ActivePage, useWorkspaceStore } from './workspaceStore';

/** Moves between the parts of the window, and asks or tells the author something. */
export interface NavigationActions extends Pick<SharedActions, 'showNotice' | 'openRightPanel'> {
  /** Puts a question to the author, in the one dialog for all of them. */
  ask(request: DialogRequest): void;
  handleDialogOpenChange(isOpen: boolean): void;
  openSettings(): void;
  toggleRightPanel(): void;
  openFileSearch(): void;
  openSkillsPage(): void;
  openAiImitationPage(): void;
  openDailyPage(): void;
  openAutomationPage(): void;
  openDetectPage(): void;
  openBookDeconstructionPage(focus?: DeconstructionFocus | null): void;
}

export function navigationActions({ get, set }: ConversationStoreAccess): NavigationActions {
  const workspace = () => useWorkspaceStore.getState();
  const settings = () => useSettingsStore.getState();
  const open = (page: ActivePage) => () => workspace().setActivePage(page);
  /** Whoever opens the panel with no document in it wants to choose one. */
  const offerFiles = () => {
    const { selectedFile, fileTreeOpenSignal } = workspace();
    if (!selectedFile) useWorkspaceStore.setState({ fileTreeOpenSignal: fileTreeOpenSignal + 1 });
  };

  return {
    ask: (dialogRequest) => set({ dialogRequest }),
    showNotice: (title, text) => set({ dialogRequest: noticeRequest(title, text) }),
    handleDialogOpenChange: (isOpen) => {
      if (!isOpen) set({ dialogRequest: null });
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
        offerFiles();
      }
      settings().toggleRightPanel();
    },
    openFileSearch() {
      get().openRightPanel();
      workspace().incrementSearchFocusSignal();
    },
    openSkillsPage: open('skills'),
    openAiImitationPage: open('ai-imitation'),
    openDailyPage: open('daily'),
    openAutomationPage: open('automation'),
    openDetectPage: open('detect'),
    openBookDeconstructionPage(focus = null) {
      useDeconstructionRunsStore.getState().focusRun(focus);
      workspace().setActivePage('book-deconstruction');
    },
  };
}
