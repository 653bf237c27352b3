import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import { emptyConversationQueue } from '../../shared/messageQueue';
import type { AgentRuntimeStatus } from '../../shared/records/agentRuntime';
import type { ConversationRecord } from '../../shared/records/conversation';
import type { ExpertRecord } from '../../shared/records/expert';
import type { ProjectFileEntry } from '../../shared/records/file';
import type { ConversationQueueSnapshot } from '../../shared/records/messageQueue';
import type { PetRunContext } from '../../shared/records/pet';
import type { SkillRecord, SkillSettings } from '../../shared/records/skill';
import type { ListedProject } from '../bridge/projectOperations';
import { type MessageActions, messageRoad } from '../workspace/run/messageActions';
import { type ThreadMessage, welcomeMessage } from '../workspace/threadMessage';
import { type ConversationActions, conversationActions } from './conversationActions';
import type { DialogRequest } from './dialogRequest';
import { type ExpertPinActions, expertPinActions } from './expertPins';
import { type FileActions, fileActions } from './fileActions';
import { type FileChangeActions, fileChangeActions } from './fileChangeActions';
import { type NavigationActions, navigationActions } from './navigationActions';
import { type ProjectActions, projectActions } from './projectActions';
import { type ProjectSiteActions, projectSiteActions } from './projectSiteActions';
import { type SkillActions, skillActions } from './skillActions';
import { startWorkspace } from './startWorkspace';
import { useWorkspaceStore } from './workspaceStore';

interface StoredState {
  /** Works on this machine, followed by those in the cloud. */
  readonly projects: readonly ListedProject[];
  /** The conversations of each project, in the order in which they are listed. */
  readonly projectConversations: Readonly<Record<string, readonly ConversationRecord[]>>;
  /** Those of the selected project. */
  readonly conversations: readonly ConversationRecord[];
  /** By conversation key; a thread is read when it is first shown. */
  readonly conversationMessagesByKey: Readonly<Record<string, readonly ThreadMessage[]>>;
  /** By conversation key, the id of the run in progress. */
  readonly runningRunTokens: Readonly<Record<string, string>>;
  /** The page's copy of the host's queue. */
  readonly messageQueue: ConversationQueueSnapshot;
  /** Runs of messages that start at once: the queue panel leaves them out. */
  readonly directMessageRunIds: ReadonlySet<string>;
  /** Conversations whose run ended while another one was shown. */
  readonly unreadCompletedRunKeys: ReadonlySet<string>;
  /** Conversations in which the agent waits for an answer. */
  readonly askUserPendingRunKeys: ReadonlySet<string>;
  readonly petRunContextsByKey: Readonly<Record<string, PetRunContext>>;
  /** The conversation that is still finding the place where it was left. */
  readonly pendingScrollRestoreKey: string | null;
  /** Replies whose file changes were taken back since the page was loaded. */
  readonly revertedFileChangeBatchKeys: ReadonlySet<string>;
  readonly files: readonly ProjectFileEntry[];
  readonly referenceFiles: readonly ProjectFileEntry[];
  readonly skills: readonly SkillRecord[];
  readonly skillConfig: SkillSettings | null;
  readonly experts: readonly ExpertRecord[];
  readonly pinnedExpertIds: readonly string[];
  readonly expertPinsLoaded: boolean;
  /** Whether the agent program is there; unknown until the host has answered. */
  readonly runtimeStatus: AgentRuntimeStatus | null;
  /** The one dialog that waits for the author. */
  readonly dialogRequest: DialogRequest | null;
  readonly initialized: boolean;
  readonly isLoadingProjects: boolean;
}

/** What follows from the state and the selection; recomputed after every change of either. */
interface ConversationView {
  readonly selectedProject: ListedProject | null;
  readonly selectedConversation: ConversationRecord | null;
  readonly messages: readonly ThreadMessage[];
  /** The thread, or the welcome where it is empty. */
  readonly renderedMessages: readonly ThreadMessage[];
  readonly isGenerating: boolean;
}

export interface ConversationStoreState extends StoredState, ConversationView {}

export interface ConversationStore
  extends ConversationStoreState,
    ProjectActions,
    ConversationActions,
    MessageActions,
    FileActions,
    FileChangeActions,
    SkillActions,
    ExpertPinActions,
    ProjectSiteActions,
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

const noMessages: readonly ThreadMessage[] = [];
const onlyWelcome: readonly ThreadMessage[] = [welcomeMessage];

function deriveConversationView(state: StoredState): ConversationView {
  const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
  const selectedProject = state.projects.find(({ id }) => id === selectedProjectId) ?? null;
  const key = selectedProject ? conversationKey(selectedProject.id, selectedConversationId) : '';
  const messages = state.conversationMessagesByKey[key] ?? noMessages;
  // After a reload of the page a run may still be at work that this page did not start.
  const isRunningInQueue = state.messageQueue.messages.some(
    ({ status, input }) =>
      status === 'running' && conversationKey(input.projectId, input.conversationId) === key,
  );
  return {
    selectedProject,
    selectedConversation:
      state.conversations.find(({ id }) => id === selectedConversationId) ?? null,
    messages,
    renderedMessages: messages.length > 0 ? messages : onlyWelcome,
    isGenerating: key in state.runningRunTokens || isRunningInQueue,
  };
}

/** The author's works and their conversations. */
export const useConversationStore = create<ConversationStore>()((set, get, { subscribe }) => {
  const writeState = (change: Partial<StoredState>) =>
    set((state) => ({ ...change, ...deriveConversationView({ ...state, ...change }) }));
  const access: ConversationStoreAccess = { get, set, writeState };
  const road = messageRoad(access);

  return {
    projects: [],
    projectConversations: {},
    conversations: [],
    conversationMessagesByKey: {},
    runningRunTokens: {},
    messageQueue: emptyConversationQueue(),
    directMessageRunIds: new Set(),
    unreadCompletedRunKeys: new Set(),
    askUserPendingRunKeys: new Set(),
    petRunContextsByKey: {},
    pendingScrollRestoreKey: null,
    revertedFileChangeBatchKeys: new Set(),
    files: [],
    referenceFiles: [],
    skills: [],
    skillConfig: null,
    experts: [],
    pinnedExpertIds: [],
    expertPinsLoaded: false,
    runtimeStatus: null,
    dialogRequest: null,
    initialized: false,
    isLoadingProjects: true,

    selectedProject: null,
    selectedConversation: null,
    messages: noMessages,
    renderedMessages: onlyWelcome,
    isGenerating: false,

    ...projectActions(access, road),
    ...conversationActions(access, road),
    ...road.actions,
    ...fileActions(access),
    ...fileChangeActions(access),
    ...skillActions(access),
    ...expertPinActions(access),
    ...projectSiteActions(access),
    ...navigationActions(access),

    initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      subscribe(road.pet.publish);
      startWorkspace(road);
    },
  };
});
