import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import type { ConversationMessage, ConversationRecord } from '../../shared/records/conversation';
import type { ExpertRecord } from '../../shared/records/expert';
import type { ProjectFileEntry } from '../../shared/records/file';
import type { RunArtifact } from '../../shared/records/run';
import type { ListedProject } from '../bridge/projectOperations';
import { type ConversationActions, conversationActions } from './conversationActions';
import type { DialogRequest } from './dialogRequest';
import { type NavigationActions, navigationActions } from './navigationActions';
import { type ProjectActions, projectActions } from './projectActions';
import { useWorkspaceStore } from './workspaceStore';

interface StoredState {
  /** Works on this machine, followed by those in the cloud. */
  readonly projects: readonly ListedProject[];
  /** The conversations of each project, in the order in which they are listed. */
  readonly projectConversations: Readonly<Record<string, readonly ConversationRecord[]>>;
  /** Those of the selected project. */
  readonly conversations: readonly ConversationRecord[];
  readonly conversationMessagesByKey: Readonly<Record<string, readonly ConversationMessage[]>>;
  /** By conversation key, the id of the run in progress. */
  readonly runningRunTokens: Readonly<Record<string, string>>;
  readonly artifacts: readonly RunArtifact[];
  readonly files: readonly ProjectFileEntry[];
  readonly referenceFiles: readonly ProjectFileEntry[];
  readonly skills: readonly unknown[];
  readonly skillConfig: unknown;
  readonly experts: readonly ExpertRecord[];
  /** The one dialog that waits for the author. */
  readonly dialogRequest: DialogRequest | null;
  readonly initialized: boolean;
  readonly isLoadingProjects: boolean;
}

/** What follows from the state and the selection; recomputed after every change of either. */
interface ConversationView {
  readonly selectedProject: ListedProject | null;
  readonly selectedConversation: ConversationRecord | null;
  readonly messages: readonly ConversationMessage[];
  readonly isGenerating: boolean;
}

export interface ConversationStoreState extends StoredState, ConversationView {}

export interface ConversationStore
  extends ConversationStoreState,
    ProjectActions,
    ConversationActions,
    NavigationActions {
  /** Loads what the workspace begins with and follows the selection, once per page. */
  initialize(): void;
}

/** What the actions, which stand in files of their own, may do with the store. */
export interface ConversationStoreAccess {
  readonly get: () => ConversationStore;
  /** For what the derived view does not depend on. */
  readonly set: (change: Partial<StoredState>) => void;
  readonly writeState: (change: Partial<StoredState>) => void;
}

function deriveConversationView(state: StoredState): ConversationView {
  const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
  const selectedProject = state.projects.find(({ id }) => id === selectedProjectId) ?? null;
  const key = selectedProject ? conversationKey(selectedProject.id, selectedConversationId) : '';
  return {
    selectedProject,
    selectedConversation:
      state.conversations.find(({ id }) => id === selectedConversationId) ?? null,
    messages: state.conversationMessagesByKey[key] ?? [],
    isGenerating: key in state.runningRunTokens,
  };
}

/** The author's works and their conversations. */
export const useConversationStore = create<ConversationStore>()((set, get) => {
  const writeState = (change: Partial<StoredState>) =>
    set((state) => ({ ...change, ...deriveConversationView({ ...state, ...change }) }));
  const access: ConversationStoreAccess = { get, set, writeState };

  return {
    projects: [],
    projectConversations: {},
    conversations: [],
    conversationMessagesByKey: {},
    runningRunTokens: {},
    artifacts: [],
    files: [],
    referenceFiles: [],
    skills: [],
    skillConfig: null,
    experts: [],
    dialogRequest: null,
    initialized: false,
    isLoadingProjects: true,

    selectedProject: null,
    selectedConversation: null,
    messages: [],
    isGenerating: false,

    ...projectActions(access),
    ...conversationActions(access),
    ...navigationActions(access),

    initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      useWorkspaceStore.subscribe((selection, before) => {
        const { selectedProjectId } = selection;
        const hasOtherProject = selectedProjectId !== before.selectedProjectId;
        if (hasOtherProject && selectedProjectId) {
          get()
            .refreshProjectData(selectedProjectId)
            .catch(() => {});
        }
        if (hasOtherProject || selection.selectedConversationId !== before.selectedConversationId) {
          writeState({});
        }
      });
      get()
        .refreshProjects()
        .catch(() => {});
    },
  };
});
