import { create } from 'zustand';
import { DEFAULT_EXPERT_ID } from '../../shared/builtInExperts';
import { conversationKey } from '../../shared/conversationKey';
import { isRecord } from '../../shared/jsonValues';
import type { ProjectFileChange, ProjectSearchHit } from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { externalReferenceKey, withReferences } from './externalReferences';
import { readJsonEntry, writeEntry } from './pageStorage';
import {
  type BrowserTab,
  emptyFilesView,
  type FilesView,
  moveTab,
  newBrowserTab,
  newFilesTab,
  normalizeRightPanelTabs,
  type OpenFile,
  PROJECT_SITE_TAB_ID,
  type RightPanelTab,
  type RightPanelTabKind,
  reviewTab,
  tabAfterClosing,
  withView,
} from './rightPanelTabs';
import { useSettingsStore } from './settingsStore';

export type ActivePage =
  | 'workspace'
  | 'skills'
  | 'ai-imitation'
  | 'daily'
  | 'automation'
  | 'detect'
  | 'book-deconstruction';

/** The conversation mode without an expert; every other mode is an expert's id. */
export const FREE_MODE = 'free';
export const DEFAULT_CONVERSATION_MODE = DEFAULT_EXPERT_ID;

/** What stands in the composer of one conversation. */
export interface ComposerState {
  readonly conversationMode: string;
  readonly instruction: string;
}

interface TabState extends FilesView {
  readonly rightPanelTabs: readonly RightPanelTab[];
  readonly activeRightPanelTabId: string | null;
  readonly rightPanelTab: RightPanelTabKind;
  /** Each change asks the files view to show its tree. */
  readonly fileTreeOpenSignal: number;
}

interface ViewState extends TabState {
  readonly activePage: ActivePage;
  readonly selectedProjectId: string | null;
  /** Null stands for the project's new conversation, which has no record yet. */
  readonly selectedConversationId: string | null;
  readonly selectedArtifactId: string | null;
  readonly conversationMode: string;
  readonly lastConversationMode: string;
  readonly conversationComposerStateByKey: Readonly<Record<string, ComposerState>>;
  readonly instruction: string;
  readonly externalReferences: readonly RunReference[];
  readonly searchQuery: string;
  readonly searchResults: readonly ProjectSearchHit[];
  readonly fileReviewChanges: readonly ProjectFileChange[];
  readonly fileReviewFocusPath: string | null;
  /** The open file, when it changed on disk while it had unsaved edits. */
  readonly pendingDiskFilePath: string | null;
  readonly composerFocusSignal: number;
  readonly searchFocusSignal: number;
  readonly fileTreeRefreshToken: number;
}

interface TabActions {
  addRightPanelFileTab(options?: { readonly revealFileTree?: boolean }): string;
  addRightPanelBrowserTab(url?: string, title?: string): string;
  openRightPanelReviewTab(): void;
  setRightPanelTab(kind: RightPanelTabKind): void;
  setActiveRightPanelTab(id: string): void;
  closeRightPanelTab(id: string): void;
  reorderRightPanelTab(movedId: string, targetId: string, position?: 'before' | 'after'): void;
  /** Sees to it that the open panel shows something. */
  ensureDefaultRightPanelTab(): void;
  resetRightPanelTabs(): void;
  updateRightPanelBrowserTab(id: string, patch: Partial<Pick<BrowserTab, 'url' | 'title'>>): void;
  setSelectedFile(file: OpenFile | null): void;
  setDraftFileContent(text: string): void;
  setFileDirectory(directory: string): void;
}

interface ViewActions extends TabActions {
  setActivePage(page: ActivePage): void;
  setSelectedProjectId(id: string | null): void;
  setSelectedConversationId(id: string | null): void;
  setSelectedArtifactId(id: string | null): void;
  setConversationMode(mode: string): void;
  setConversationComposerState(conversationId: string | null, state: ComposerState): void;
  setInstruction(text: string): void;
  addExternalReferences(references: readonly RunReference[]): void;
  removeExternalReference(keyOrPath: string): void;
  clearExternalReferences(): void;
  setSearchQuery(query: string): void;
  setSearchResults(hits: readonly ProjectSearchHit[]): void;
  setFileReviewChanges(changes: readonly ProjectFileChange[]): void;
  setFileReviewFocusPath(path: string | null): void;
  setPendingDiskFilePath(path: string | null): void;
  incrementComposerFocusSignal(): void;
  incrementSearchFocusSignal(): void;
  bumpFileTreeRefresh(): void;
}

export type WorkspaceStore = ViewState & ViewActions;

const STORAGE_KEY = 'quenda:workspace';
const STORAGE_VERSION = 1;

type PersistedState = Pick<ViewState, 'conversationComposerStateByKey' | 'lastConversationMode'>;

/** A record of another version has the same two fields, or lacks them. */
function readPersistedState(): PersistedState {
  const entry = readJsonEntry(STORAGE_KEY);
  const state = isRecord(entry) && isRecord(entry.state) ? entry.state : {};
  const { conversationComposerStateByKey: states, lastConversationMode: mode } = state;
  return {
    conversationComposerStateByKey: isRecord(states)
      ? (states as Record<string, ComposerState>)
      : {},
    lastConversationMode: typeof mode === 'string' ? mode : DEFAULT_CONVERSATION_MODE,
  };
}

const normalized = (tabs: readonly RightPanelTab[]) =>
  normalizeRightPanelTabs(tabs, useSettingsStore.getState().projectSiteEnabled);

/** What the store says once this tab is the active one; an id that names none changes nothing. */
export function rightPanelTabStateFor(
  tabId: string | undefined,
  tabs: readonly RightPanelTab[],
): Partial<TabState> {
  const tab = tabs.find(({ id }) => id === tabId);
  if (!tab) return {};
  return {
    activeRightPanelTabId: tab.id,
    rightPanelTab: tab.kind,
    ...(tab.kind === 'files' && {
      selectedFile: tab.selectedFile,
      draftFileContent: tab.draftFileContent,
      fileDirectory: tab.fileDirectory,
    }),
  };
}

type Set = (change: Partial<ViewState>) => void;

function tabActions(set: Set, get: () => ViewState): TabActions {
  const activateIn = (list: readonly RightPanelTab[], id: string | undefined) => {
    const rightPanelTabs = normalized(list);
    set({ rightPanelTabs, ...rightPanelTabStateFor(id, rightPanelTabs) });
  };
  const append = (tab: RightPanelTab) => {
    activateIn([...get().rightPanelTabs, tab], tab.id);
    return tab.id;
  };
  const change = (id: string | null, tabAfter: (tab: RightPanelTab) => RightPanelTab) =>
    get().rightPanelTabs.map((tab) => (tab.id === id ? tabAfter(tab) : tab));
  /** The view of the active files tab, in the tab and in the mirror. */
  const changeView = (view: Partial<FilesView>) =>
    set({
      ...view,
      rightPanelTabs: change(get().activeRightPanelTabId, (tab) =>
        tab.kind === 'files' ? withView(tab, view) : tab,
      ),
    });

  return {
    addRightPanelFileTab({ revealFileTree = true } = {}) {
      if (revealFileTree) set({ fileTreeOpenSignal: get().fileTreeOpenSignal + 1 });
      return append(newFilesTab());
    },
    addRightPanelBrowserTab: (url, title) => append(newBrowserTab(url, title)),
    openRightPanelReviewTab: () => {
      const tabs = get().rightPanelTabs;
      if (tabs.some(({ id }) => id === reviewTab.id)) activateIn(tabs, reviewTab.id);
      else append(reviewTab);
    },
    setRightPanelTab(kind) {
      const tabs = normalized(get().rightPanelTabs);
      const existing = tabs.find((tab) => tab.kind === kind);
      if (existing || kind === 'projectSite') activateIn(tabs, existing?.id);
      else if (kind === 'browser') append(newBrowserTab());
      else append(kind === 'review' ? reviewTab : newFilesTab(get()));
    },
    setActiveRightPanelTab: (id) => activateIn(get().rightPanelTabs, id),
    closeRightPanelTab(id) {
      const { rightPanelTabs: tabs, activeRightPanelTabId } = get();
      if (id === PROJECT_SITE_TAB_ID) return;
      const next = id === activeRightPanelTabId ? tabAfterClosing(tabs, id)?.id : undefined;
      activateIn(
        tabs.filter((tab) => tab.id !== id),
        next,
      );
    },
    reorderRightPanelTab: (movedId, targetId, position = 'before') =>
      set({
        rightPanelTabs: normalized(moveTab(get().rightPanelTabs, movedId, targetId, position)),
      }),
    ensureDefaultRightPanelTab() {
      const tabs = normalized(get().rightPanelTabs);
      const isActive = tabs.some(({ id }) => id === get().activeRightPanelTabId);
      const first = tabs.find(({ id }) => id !== PROJECT_SITE_TAB_ID);
      if (isActive || first) activateIn(tabs, isActive ? undefined : first?.id);
      else append(newFilesTab(get()));
    },
    resetRightPanelTabs: () =>
      set({
        ...emptyFilesView,
        activeRightPanelTabId: null,
        fileReviewFocusPath: null,
        rightPanelTab: 'files',
        rightPanelTabs: normalized([]),
      }),
    updateRightPanelBrowserTab: (id, patch) =>
      set({
        rightPanelTabs: change(id, (tab) =>
          tab.kind === 'browser'
            ? { ...tab, ...patch, title: patch.title?.trim() || tab.title }
            : tab,
        ),
      }),
    setSelectedFile(file) {
      const view = { selectedFile: file, draftFileContent: file?.content ?? '', fileDirectory: '' };
      const { rightPanelTabs, activeRightPanelTabId } = get();
      const active = rightPanelTabs.find(({ id }) => id === activeRightPanelTabId);
      if (active?.kind === 'files') {
        activateIn(
          change(active.id, () => withView(active, view)),
          active.id,
        );
      } else if (file) append(newFilesTab(view));
      else set({ selectedFile: null, draftFileContent: '' });
    },
    setDraftFileContent: (draftFileContent) => changeView({ draftFileContent }),
    setFileDirectory: (fileDirectory) => changeView({ fileDirectory, selectedFile: null }),
  };
}

/** What the author looks at and is about to say. Only the composer's texts outlast the page. */
export const useWorkspaceStore = create<WorkspaceStore>()((set, get) => {
  const persisted = readPersistedState();
  const keyOf = (conversationId: string | null) => {
    const { selectedProjectId } = get();
    return selectedProjectId && conversationKey(selectedProjectId, conversationId);
  };
  const setComposer = (change: Partial<ComposerState>) => {
    set(change);
    const { conversationMode, instruction, selectedConversationId } = get();
    get().setConversationComposerState(selectedConversationId, {
      conversationMode,
      instruction,
      ...get().conversationComposerStateByKey[keyOf(selectedConversationId) ?? ''],
      ...change,
    });
  };

  return {
    ...persisted,
    ...emptyFilesView,
    rightPanelTabs: normalized([]),
    activeRightPanelTabId: null,
    rightPanelTab: 'files',
    fileTreeOpenSignal: 0,
    activePage: 'workspace',
    selectedProjectId: null,
    selectedConversationId: null,
    selectedArtifactId: null,
    conversationMode: persisted.lastConversationMode,
    instruction: '',
    externalReferences: [],
    searchQuery: '',
    searchResults: [],
    fileReviewChanges: [],
    fileReviewFocusPath: null,
    pendingDiskFilePath: null,
    composerFocusSignal: 0,
    searchFocusSignal: 0,
    fileTreeRefreshToken: 0,

    ...tabActions(set, get),

    setActivePage: (activePage) => set({ activePage }),
    setSelectedProjectId: (selectedProjectId) => set({ selectedProjectId }),
    setSelectedArtifactId: (selectedArtifactId) => set({ selectedArtifactId }),
    setSelectedConversationId(selectedConversationId) {
      const state = get().conversationComposerStateByKey[keyOf(selectedConversationId) ?? ''];
      const mode = state?.conversationMode ?? get().lastConversationMode;
      set({
        selectedConversationId,
        conversationMode: mode,
        lastConversationMode: mode,
        // A new conversation always begins with an empty sheet.
        instruction: selectedConversationId === null ? '' : (state?.instruction ?? ''),
      });
    },
    setConversationMode(conversationMode) {
      set({ lastConversationMode: conversationMode });
      setComposer({ conversationMode });
    },
    setInstruction: (instruction) => setComposer({ instruction }),
    setConversationComposerState(conversationId, state) {
      const key = keyOf(conversationId);
      if (!key) return;
      const states = get().conversationComposerStateByKey;
      set({ conversationComposerStateByKey: { ...states, [key]: state } });
    },

    addExternalReferences: (added) =>
      set({ externalReferences: withReferences(get().externalReferences, added) }),
    removeExternalReference: (keyOrPath) =>
      set({
        externalReferences: get().externalReferences.filter(
          (reference) =>
            externalReferenceKey(reference) !== keyOrPath && reference.path !== keyOrPath,
        ),
      }),
    clearExternalReferences: () => set({ externalReferences: [] }),

    setSearchQuery: (searchQuery) => set({ searchQuery }),
    setSearchResults: (searchResults) => set({ searchResults }),
    setFileReviewChanges: (fileReviewChanges) => set({ fileReviewChanges }),
    setFileReviewFocusPath: (fileReviewFocusPath) => set({ fileReviewFocusPath }),
    setPendingDiskFilePath: (pendingDiskFilePath) => set({ pendingDiskFilePath }),
    incrementComposerFocusSignal: () => set({ composerFocusSignal: get().composerFocusSignal + 1 }),
    incrementSearchFocusSignal: () => set({ searchFocusSignal: get().searchFocusSignal + 1 }),
    bumpFileTreeRefresh: () => set({ fileTreeRefreshToken: get().fileTreeRefreshToken + 1 }),
  };
});

useWorkspaceStore.subscribe((state, before) => {
  const { conversationComposerStateByKey, lastConversationMode } = state;
  if (
    conversationComposerStateByKey === before.conversationComposerStateByKey &&
    lastConversationMode === before.lastConversationMode
  ) {
    return;
  }
  const persisted: PersistedState = { conversationComposerStateByKey, lastConversationMode };
  writeEntry(STORAGE_KEY, JSON.stringify({ state: persisted, version: STORAGE_VERSION }));
});
