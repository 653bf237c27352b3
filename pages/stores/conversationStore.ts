import { create } from 'zustand';
import { conversationKey } from '../../shared/conversationKey';
import { emptyConversationQueue } from '../../shared/messageQueue';
import { type ConversationActions, conversationActions } from './conversationActions';
import type {
  ConversationStoreAccess,
  ConversationStoreState,
  ConversationView,
  StoredState,
} from './conversationState';
import { type ExpertPinActions, expertPinActions } from './expertPins';
import { type FileActions, fileActions } from './fileActions';
import { type FileChangeActions, fileChangeActions } from './fileChangeActions';
import { type MessageActions, messageRoad } from './messages/messageActions';
import { messageKey } from './messages/messageQueue';
import { type ThreadMessage, welcomeMessage } from './messages/threadMessage';
import { type NavigationActions, navigationActions } from './navigationActions';
import { type ProjectActions, projectActions } from './projectActions';
import { type ProjectListActions, projectListActions } from './projectLists';
import { type ProjectSiteActions, projectSiteActions } from './projectSiteActions';
import { type SkillActions, skillActions } from './skillActions';
import { startWorkspace } from './startWorkspace';
import { composerIn, useWorkspaceStore } from './workspaceStore';

interface ConversationStore
  extends ConversationStoreState,
    ProjectListActions,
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
  reportRunFailure(message: ThreadMessage): Promise<void>;
}

const noMessages: readonly ThreadMessage[] = [];
const onlyWelcome: readonly ThreadMessage[] = [welcomeMessage];

function deriveConversationView(state: StoredState): ConversationView {
  const workspace = useWorkspaceStore.getState();
  const { selectedProjectId, selectedConversationId } = workspace;
  const selectedProject = state.projects.find(({ id }) => id === selectedProjectId) ?? null;
  const key = selectedProject ? conversationKey(selectedProject.id, selectedConversationId) : '';
  const messages = state.conversationMessagesByKey[key] ?? noMessages;
  const queued = state.messageQueue.messages.filter((message) => messageKey(message) === key);
  // After a reload of the page a run may still be at work that this page did not start.
  const isGenerating =
    key in state.runningRunTokens || queued.some(({ status }) => status === 'running');
  return {
    selectedProject,
    selectedConversation:
      state.conversations.find(({ id }) => id === selectedConversationId) ?? null,
    messages,
    // Nobody is welcomed whose first message is on its way.
    renderedMessages:
      messages.length > 0 || composerIn(workspace, key).onItsWay?.length ? messages : onlyWelcome,
    isGenerating,
    isAtRest: !isGenerating && queued.length === 0,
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
    referenceFiles: [],
    skills: [],
    skillConfig: null,
    experts: [],
    pinnedExpertIds: [],
    runtimeStatus: null,
    dialogRequest: null,
    waitingNotices: [],
    initialized: false,
    isLoadingProjects: true,

    selectedProject: null,
    selectedConversation: null,
    messages: noMessages,
    renderedMessages: onlyWelcome,
    isGenerating: false,
    isAtRest: true,

    ...projectListActions(access, road),
    ...projectActions(access, road),
    ...conversationActions(access, road),
    ...road.actions,
    ...fileActions(access),
    ...fileChangeActions(access),
    ...skillActions(access),
    ...expertPinActions(access),
    ...projectSiteActions(access),
    ...navigationActions(access),

    // Few runs fail.
    reportRunFailure: async (message) =>
      (await import('./reportRunFailure')).reportRunFailure(access, road, message),

    initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      subscribe(road.pet.publish);
      startWorkspace(road);
    },
  };
});
