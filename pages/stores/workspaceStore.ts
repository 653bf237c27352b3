import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import { isRecord } from '../../shared/jsonValues';
import type { ProjectFileChange, ProjectSearchHit } from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { DEFAULT_CONVERSATION_MODE } from './conversationModes';
import { leaveDocument } from './documents/leaveDocument';
import { externalReferenceKey, withReferences } from './externalReferences';
import { readJsonEntry, writeEntry } from './pageStorage';
import { initialTabs, type TabActions, type TabState, tabActions } from './workspaceTabs';

export type ActivePage =
  | 'workspace'
  | 'skills'
  | 'ai-imitation'
  | 'daily'
  | 'automation'
  | 'detect'
  | 'book-deconstruction';

/** What stands in the composer of one conversation. */
export interface ComposerState {
  readonly conversationMode: string;
  readonly instruction: string;
}

interface ViewState extends TabState {
  readonly activePage: ActivePage;
  readonly selectedProjectId: string | null;
  /** Null stands for the project's new conversation, which has no record yet. */
  readonly selectedConversationId: string | null;
  readonly conversationMode: string;
  readonly lastConversationMode: string;
  readonly conversationComposerStateByKey: Readonly<Record<string, ComposerState>>;
  readonly instruction: string;
  readonly externalReferences: readonly RunReference[];
  readonly searchQuery: string;
  readonly searchResults: readonly ProjectSearchHit[];
  readonly fileReviewChanges: readonly ProjectFileChange[];
  /** The open file, when it changed on disk while it had unsaved edits. */
  readonly pendingDiskFilePath: string | null;
  readonly composerFocusSignal: number;
  readonly searchFocusSignal: number;
  readonly fileTreeRefreshToken: number;
}

interface ViewActions extends TabActions {
  setActivePage(page: ActivePage): void;
  /** Leaves the documents of the project before, with their text saved. */
  setSelectedProjectId(id: string | null): void;
  setSelectedConversationId(id: string | null): void;
  /** Begins a new conversation of the selected project, with nothing left on the desk. */
  openNewSheet(): void;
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

/** What the author looks at and is about to say. Only the composer's texts outlast the page. */
export const useWorkspaceStore = create<WorkspaceStore>()((set, get) => {
  const persisted = readPersistedState();
  const keyOf = (conversationId: string | null) => {
    const { selectedProjectId } = get();
    return selectedProjectId && conversationKey(selectedProjectId, conversationId);
  };
  /** In one step, so that whoever watches the store hears of each letter once. */
  const setComposer = (change: Partial<ComposerState>) => {
    const { conversationMode, instruction, conversationComposerStateByKey: states } = get();
    const key = keyOf(get().selectedConversationId);
    if (!key) {
      set(change);
      return;
    }
    const state = { conversationMode, instruction, ...states[key], ...change };
    set({ ...change, conversationComposerStateByKey: { ...states, [key]: state } });
  };

  return {
    ...persisted,
    ...initialTabs(),
    activePage: 'workspace',
    selectedProjectId: null,
    selectedConversationId: null,
    conversationMode: persisted.lastConversationMode,
    instruction: '',
    externalReferences: [],
    searchQuery: '',
    searchResults: [],
    fileReviewChanges: [],
    pendingDiskFilePath: null,
    composerFocusSignal: 0,
    searchFocusSignal: 0,
    fileTreeRefreshToken: 0,

    ...tabActions(set, get, (draft) => {
      const { selectedProjectId } = get();
      // It may be open in another tab, which goes on from there.
      if (selectedProjectId) void leaveDocument(selectedProjectId, draft, get().followSaves);
    }),

    setActivePage: (activePage) => set({ activePage }),
    setSelectedProjectId(selectedProjectId) {
      if (selectedProjectId === get().selectedProjectId) return;
      // Its documents are open in these tabs: typed into here, they would land in another work.
      get().resetRightPanelTabs();
      set({ selectedProjectId });
    },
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
    openNewSheet() {
      // First the selection, then the sheet: the text of the conversation left behind stays there.
      get().setSelectedConversationId(null);
      get().setSelectedFile(null);
      get().setInstruction('');
      get().clearExternalReferences();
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
