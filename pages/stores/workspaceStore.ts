import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import { isRecord } from '../../shared/jsonValues';
import type { KeptDraft } from '../../shared/records/draft';
import type { ProjectFileChange, ProjectSearchHit } from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { DEFAULT_CONVERSATION_MODE } from './conversationModes';
import { leaveDocument } from './documents/leaveDocument';
import { OLDER_COMPOSERS } from './documents/olderDrafts';
import { externalReferenceKey, namedFrom, withReferences } from './externalReferences';
import { readJsonEntry, writeEntry } from './pageStorage';
import { initialTabs, type TabActions, type TabState, tabActions } from './tabActions';

export type ActivePage =
  | 'workspace'
  | 'skills'
  | 'ai-imitation'
  | 'daily'
  | 'automation'
  | 'detect'
  | 'book-deconstruction';

/** What an author has written for one message, and laid beside it. */
export interface Unsent {
  readonly instruction: string;
  readonly externalReferences: readonly RunReference[];
}

/** A message that was sent from a composer. */
export interface OnItsWay extends Unsent {
  readonly id: string;
  /** Nobody else has it yet: should it not arrive, it goes back to where it was written. */
  readonly isDraft: boolean;
  /** It stands in the thread while the service takes it. */
  readonly isShown?: boolean;
}

/** What stands in the composer of one conversation. */
export interface ComposerState extends Unsent {
  readonly conversationMode: string;
  /** The mode came with what is to be done here: no other conversation follows it. */
  readonly isModeGiven?: boolean;
  /** In the order in which they were sent, each until it shows elsewhere. */
  readonly onItsWay?: readonly OnItsWay[];
}

export const NOTHING_UNSENT: Unsent = { instruction: '', externalReferences: [] };

/** What a crash or a refusal must leave in a composer: the messages on their way, and what was typed since. */
export function unsentIn({
  instruction,
  externalReferences,
  onItsWay = [],
}: ComposerState): Unsent {
  const drafts = onItsWay.filter(({ isDraft }) => isDraft);
  return {
    instruction: drafts.map((draft) => draft.instruction).join('\n') + instruction,
    externalReferences: drafts.reduceRight(
      (others, draft) => withReferences(draft.externalReferences, others),
      externalReferences,
    ),
  };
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
  /**
   * Goes on with the new conversation in another project. All that stands there comes along, unless
   * something waits in the other one.
   */
  moveNewSheet(projectId: string, folderPath: string): void;
  /** The new conversation has a record now, and takes over all that stands on its sheet. */
  beginConversation(projectId: string, conversationId: string): void;
  setConversationMode(mode: string): void;
  /** Chooses the mode that a task needs. The author's own choice stands for all that begins later. */
  giveConversationMode(mode: string): void;
  setConversationComposerState(conversationId: string | null, state: Partial<ComposerState>): void;
  /** Changes the composer of any conversation, named by its key, whether it is in sight or not. */
  changeComposer(key: string, change: Partial<ComposerState>): void;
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

/** What stands in the composer of a conversation, named by its key. */
export const composerIn = (
  {
    conversationComposerStateByKey: states,
    lastConversationMode: conversationMode,
  }: Pick<WorkspaceStore, 'conversationComposerStateByKey' | 'lastConversationMode'>,
  key: string,
): ComposerState => ({ conversationMode, ...NOTHING_UNSENT, ...states[key] });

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
      ? onlyModes(states as Record<string, ComposerState>)
      : {},
    lastConversationMode: typeof mode === 'string' ? mode : DEFAULT_CONVERSATION_MODE,
  };
}

const emptied = (composer: ComposerState): ComposerState => ({
  ...composer,
  ...NOTHING_UNSENT,
  onItsWay: undefined,
});

/** What is unsent is the host's to keep: page storage reaches the disk up to a minute later. */
const onlyModes = (states: Readonly<Record<string, ComposerState>>) =>
  Object.fromEntries(Object.entries(states).map(([key, state]) => [key, emptied(state)]));

/** The fields in which the store holds the composer in sight. */
const inSight = ({ conversationMode, instruction, externalReferences }: ComposerState) => ({
  conversationMode,
  instruction,
  externalReferences,
});

/** What the author looks at and is about to say. Only the composers outlast the page. */
export const useWorkspaceStore = create<WorkspaceStore>()((set, get) => {
  const persisted = readPersistedState();
  const keyOf = (conversationId: string | null, projectId = get().selectedProjectId) =>
    projectId && conversationKey(projectId, conversationId);
  const composerOf = (key: string) => composerIn(get(), key);
  /** In one step, so that whoever watches the store hears of each letter once. */
  const putComposers = (changed: Readonly<Record<string, ComposerState>>) => {
    const shown = changed[keyOf(get().selectedConversationId) ?? ''];
    set({
      conversationComposerStateByKey: { ...get().conversationComposerStateByKey, ...changed },
      ...(shown && inSight(shown)),
    });
  };
  const setComposer = (change: Partial<ComposerState>) => {
    const key = keyOf(get().selectedConversationId);
    if (key) get().changeComposer(key, change);
    else set(change);
  };

  /** The sheet of a new conversation, once what stood on it is elsewhere. */
  const leftBehind = (sheet: ComposerState): ComposerState => ({
    ...emptied(sheet),
    ...(sheet.isModeGiven && {
      conversationMode: get().lastConversationMode,
      isModeGiven: false,
    }),
  });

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
        const { rightPanelTabs, rightPanelTab } = get();
        const hasSites = rightPanelTabs.some(({ kind }) => kind === 'browser');
        // Whoever looks at a site goes on with it; beside the others, the work begins with a tab of its own.
        if (hasSites && rightPanelTab !== 'browser') {
          get().addRightPanelFileTab({ revealFileTree: false });
        }
        // Words that some files of one work are named after may hide all of the next one.
        get().setSearchQuery('');
      }
      const key = keyOf(selectedConversationId, selectedProjectId);
      const composer = composerOf(key ?? '');
      const { conversationComposerStateByKey: states } = get();
      set({
        selectedProjectId,
        selectedConversationId,
        ...(!composer.isModeGiven && { lastConversationMode: composer.conversationMode }),
        ...inSight(composer),
        // From now on it has an expert of its own, whoever is chosen elsewhere.
        ...(key &&
          !states[key] && { conversationComposerStateByKey: { ...states, [key]: composer } }),
      });
    },
    setSelectedConversationId: (id) => get().setSelection(get().selectedProjectId, id),
    openNewSheet() {
      get().setSelectedConversationId(null);
      get().setSelectedFile(null);
    },
    moveNewSheet(projectId, folderPath) {
      const from = keyOf(null);
      const to = conversationKey(projectId);
      const { instruction, externalReferences } = composerOf(to);
      if (from && from !== to && !instruction && externalReferences.length === 0) {
        const { onItsWay, ...sheet } = composerOf(from);
        putComposers({
          [from]: { ...leftBehind(sheet), onItsWay },
          [to]: {
            ...composerOf(to),
            ...sheet,
            externalReferences: sheet.externalReferences.map(namedFrom(folderPath)),
          },
        });
      }
      get().setSelection(projectId, null);
    },
    beginConversation(projectId, conversationId) {
      const from = conversationKey(projectId);
      const sheet = composerOf(from);
      const { selectedProjectId, selectedConversationId } = get();
      putComposers({
        [from]: leftBehind(sheet),
        [conversationKey(projectId, conversationId)]: sheet,
      });
      if (selectedProjectId === projectId && selectedConversationId === null) {
        get().setSelectedConversationId(conversationId);
      }
    },
    setConversationMode(conversationMode) {
      setComposer({ conversationMode, isModeGiven: false });
      set({ lastConversationMode: conversationMode });
    },
    giveConversationMode: (conversationMode) =>
      setComposer({ conversationMode, isModeGiven: true }),
    setInstruction: (instruction) => setComposer({ instruction }),
    addToInstruction(text) {
      const written = get().instruction.trimEnd();
      // A button that was pressed twice has still said it once.
      if (`\n${written}`.endsWith(`\n${text.trimEnd()}`)) return;
      setComposer({ instruction: written ? `${written}\n${text}` : text });
    },
    recallInstructions(drafts) {
      const recalled = drafts.map(({ name, text, references = [] }) => {
        const { instruction, externalReferences, ...composer } = composerOf(name);
        return [
          name,
          {
            ...composer,
            // Whoever was quicker finds the older words above the new ones.
            instruction: [text, instruction].filter(Boolean).join('\n'),
            externalReferences: withReferences(references, externalReferences),
          },
        ] as const;
      });
      putComposers(Object.fromEntries(recalled));
    },
    setConversationComposerState(conversationId, state) {
      const key = keyOf(conversationId);
      if (key) get().changeComposer(key, state);
    },
    changeComposer: (key, change) => putComposers({ [key]: { ...composerOf(key), ...change } }),

    addExternalReferences: (added) =>
      setComposer({ externalReferences: withReferences(get().externalReferences, added) }),
    removeExternalReference: (keyOrPath) =>
      setComposer({
        externalReferences: get().externalReferences.filter(
          (reference) =>
            externalReferenceKey(reference) !== keyOrPath && reference.path !== keyOrPath,
        ),
      }),
    clearExternalReferences: () => setComposer({ externalReferences: [] }),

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

type ComposerStates = PersistedState['conversationComposerStateByKey'];

/** Every letter changes a composer, and there are as many of them as conversations. */
function hasSameModes(states: ComposerStates, before: ComposerStates): boolean {
  if (states === before) return true;
  const keys = Object.keys(states);
  const isSame = (key: string) =>
    states[key] === before[key] ||
    (states[key]?.conversationMode === before[key]?.conversationMode &&
      states[key]?.isModeGiven === before[key]?.isModeGiven);
  return keys.length === Object.keys(before).length && keys.every(isSame);
}

useWorkspaceStore.subscribe((state, before) => {
  const { conversationComposerStateByKey: states, lastConversationMode } = state;
  const isKept =
    lastConversationMode === before.lastConversationMode &&
    hasSameModes(states, before.conversationComposerStateByKey);
  if (isKept) return;
  const persisted: PersistedState = {
    conversationComposerStateByKey: onlyModes(states),
    lastConversationMode,
  };
  writeEntry(STORAGE_KEY, JSON.stringify({ state: persisted, version: STORAGE_VERSION }));
});
