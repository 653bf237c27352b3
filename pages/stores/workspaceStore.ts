import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import { isRecord } from '../../shared/jsonValues';
import type { KeptDraft } from '../../shared/records/draft';
import type { ProjectFileChange, ProjectSearchHit } from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { DEFAULT_CONVERSATION_MODE } from './conversationModes';
import { leaveDocument } from './documents/leaveDocument';
import { OLDER_COMPOSERS } from './documents/olderDrafts';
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
  /** Where the words of the filter stand in the texts; null until somebody asks. */
  readonly searchResults: readonly ProjectSearchHit[] | null;
  readonly fileReviewChanges: readonly ProjectFileChange[];
  /** The open file, when it changed on disk while it had unsaved edits. */
  readonly pendingDiskFilePath: string | null;
  readonly composerFocusSignal: number;
  readonly searchFocusSignal: number;
  readonly fileTreeRefreshToken: number;
}

interface ViewActions extends TabActions {
  setActivePage(page: ActivePage): void;
  /**
   * Selects both in one step, so that no work is ever shown with a conversation of another. Leaves the
   * documents of the project before, with their text saved.
   */
  setSelection(projectId: string | null, conversationId: string | null): void;
  setSelectedConversationId(id: string | null): void;
  /** Turns to the new conversation of the selected project, and what has been typed for it. */
  openNewSheet(): void;
  /** Goes on with the new conversation in another project. Its text comes along, unless one waits there. */
  moveNewSheet(projectId: string): void;
  setConversationMode(mode: string): void;
  setConversationComposerState(conversationId: string | null, state: ComposerState): void;
  setInstruction(text: string): void;
  /** Puts a text below what stands in the composer. */
  addToInstruction(text: string): void;
  /** Fills the composers with what the host has kept of them. */
  recallInstructions(drafts: readonly KeptDraft[]): void;
  addExternalReferences(references: readonly RunReference[]): void;
  removeExternalReference(keyOrPath: string): void;
  clearExternalReferences(): void;
  setSearchQuery(query: string): void;
  setSearchResults(hits: readonly ProjectSearchHit[] | null): void;
  setFileReviewChanges(changes: readonly ProjectFileChange[]): void;
  setFileReviewFocusPath(path: string | null): void;
  setPendingDiskFilePath(path: string | null): void;
  incrementComposerFocusSignal(): void;
  incrementSearchFocusSignal(): void;
  bumpFileTreeRefresh(): void;
}

export type WorkspaceStore = ViewState & ViewActions;

const STORAGE_KEY = 'quenda:composers';
const STORAGE_VERSION = 1;

type PersistedState = Pick<ViewState, 'conversationComposerStateByKey' | 'lastConversationMode'>;

/** A record of another version has the same two fields, or lacks them. */
function readPersistedState(): PersistedState {
  const entry = readJsonEntry(STORAGE_KEY) ?? readJsonEntry(OLDER_COMPOSERS);
  const state = isRecord(entry) && isRecord(entry.state) ? entry.state : {};
  const { conversationComposerStateByKey: states, lastConversationMode: mode } = state;
  return {
    conversationComposerStateByKey: isRecord(states)
      ? withoutTexts(states as Record<string, ComposerState>)
      : {},
    lastConversationMode: typeof mode === 'string' ? mode : DEFAULT_CONVERSATION_MODE,
  };
}

/** The texts are the host's to keep: page storage reaches the disk up to a minute later. */
const withoutTexts = (states: Readonly<Record<string, ComposerState>>) =>
  Object.fromEntries(
    Object.entries(states).map(([key, state]) => [key, { ...state, instruction: '' }]),
  );

/** What the author looks at and is about to say. Only the composers outlast the page. */
export const useWorkspaceStore = create<WorkspaceStore>()((set, get) => {
  const persisted = readPersistedState();
  const keyOf = (conversationId: string | null, projectId = get().selectedProjectId) =>
    projectId && conversationKey(projectId, conversationId);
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
    searchResults: null,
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
    setSelection(selectedProjectId, selectedConversationId) {
      if (selectedProjectId !== get().selectedProjectId) {
        // Its documents are open in these tabs: typed into here, they would land in another work.
        get().resetRightPanelTabs();
        // Words that some files of one work are named after may hide all of the next one.
        get().setSearchQuery('');
      }
      const key = keyOf(selectedConversationId, selectedProjectId);
      const state = get().conversationComposerStateByKey[key ?? ''];
      const mode = state?.conversationMode ?? get().lastConversationMode;
      set({
        selectedProjectId,
        selectedConversationId,
        conversationMode: mode,
        lastConversationMode: mode,
        instruction: state?.instruction ?? '',
      });
    },
    setSelectedConversationId: (id) => get().setSelection(get().selectedProjectId, id),
    openNewSheet() {
      get().setSelectedConversationId(null);
      get().setSelectedFile(null);
      get().clearExternalReferences();
    },
    moveNewSheet(projectId) {
      const { selectedProjectId, instruction } = get();
      const waiting = get().conversationComposerStateByKey[conversationKey(projectId)];
      const comesAlong = projectId !== selectedProjectId && !waiting?.instruction;
      if (comesAlong) get().setInstruction('');
      get().setSelection(projectId, null);
      if (comesAlong) get().setInstruction(instruction);
    },
    setConversationMode(conversationMode) {
      setComposer({ conversationMode });
      set({ lastConversationMode: conversationMode });
    },
    setInstruction: (instruction) => setComposer({ instruction }),
    addToInstruction(text) {
      const { instruction } = get();
      setComposer({ instruction: instruction.trim() ? `${instruction.trimEnd()}\n${text}` : text });
    },
    recallInstructions(drafts) {
      const { conversationComposerStateByKey: states, lastConversationMode } = get();
      const recalled = drafts.map(({ name, text }) => {
        const state = { conversationMode: lastConversationMode, instruction: '', ...states[name] };
        // Whoever was quicker finds the older words above the new ones.
        const instruction = state.instruction ? `${text}\n${state.instruction}` : text;
        return [name, { ...state, instruction }] as const;
      });
      const all = { ...states, ...Object.fromEntries(recalled) };
      const shown = keyOf(get().selectedConversationId);
      set({
        conversationComposerStateByKey: all,
        ...(shown && { instruction: all[shown]?.instruction ?? get().instruction }),
      });
    },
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

    setSearchQuery: (searchQuery) => set({ searchQuery, searchResults: null }),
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
  const persisted: PersistedState = {
    conversationComposerStateByKey: withoutTexts(conversationComposerStateByKey),
    lastConversationMode,
  };
  writeEntry(STORAGE_KEY, JSON.stringify({ state: persisted, version: STORAGE_VERSION }));
});
