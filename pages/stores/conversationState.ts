import type { AgentRuntimeStatus } from '../../shared/records/agentRuntime';
import type { ConversationRecord } from '../../shared/records/conversation';
import type { ExpertRecord } from '../../shared/records/expert';
import type { ProjectFileEntry } from '../../shared/records/file';
import type { ConversationQueueSnapshot } from '../../shared/records/messageQueue';
import type { PetRunContext } from '../../shared/records/pet';
import type { ProjectScene } from '../../shared/records/project';
import type { SkillRecord, SkillSettings } from '../../shared/records/skill';
import type { ListedProject } from '../bridge/projectOperations';
import type { DialogRequest } from './dialogRequest';
import type { ThreadMessage } from './messages/threadMessage';

export interface StoredState {
  /** Works on this machine, followed by those in the cloud. */
  readonly projects: readonly ListedProject[];
  /** The conversations of each project, in the order in which they are listed; none before they were read. */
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
  readonly referenceFiles: readonly ProjectFileEntry[];
  readonly skills: readonly SkillRecord[];
  readonly skillConfig: SkillSettings | null;
  readonly experts: readonly ExpertRecord[];
  readonly pinnedExpertIds: readonly string[];
  /** Whether the agent program is there; unknown until the host has answered. */
  readonly runtimeStatus: AgentRuntimeStatus | null;
  readonly dialogRequest: DialogRequest | null;
  /** What the author is to hear after that, in a pause. */
  readonly waitingNotices: readonly DialogRequest[];
  readonly initialized: boolean;
  readonly isLoadingProjects: boolean;
}

/** What follows from the state and the selection; recomputed after every change of either. */
export interface ConversationView {
  readonly selectedProject: ListedProject | null;
  readonly selectedConversation: ConversationRecord | null;
  readonly messages: readonly ThreadMessage[];
  /** The thread, or the welcome where it is empty. */
  readonly renderedMessages: readonly ThreadMessage[];
  readonly isGenerating: boolean;
  /** Nothing is at work here, and no message waits for its turn: it is up to the author how it goes on. */
  readonly isAtRest: boolean;
}

export interface ConversationStoreState extends StoredState, ConversationView {}

/** The actions that others build on. All the rest are for the views alone. */
export interface SharedActions {
  /** With `askedAt` it waits for a pause of whoever has typed since then; 0 is for what nobody asked for. */
  showNotice(title: string, text: string, askedAt?: number): void;
  openRightPanel(): void;
  refreshProjects(): Promise<void>;
  refreshAllConversations(): Promise<void>;
  refreshProjectData(projectId: string): Promise<void>;
  /** Looks again which files the selected work has: those that a message can name. */
  refreshReferenceFiles(): Promise<void>;
  openFolder(scene?: ProjectScene): Promise<void>;
  openProject(project: ListedProject): void;
  createConversationForProject(project: ListedProject): void;
  refreshExpertPins(): Promise<void>;
  /** After skills have come or gone; without a project, those that every project has. */
  reloadSelectedProjectSkills(): Promise<void>;
  /** Brings a work the maker's skills in their latest versions, once for each page. */
  keepSkillsUpToDate(projectId: string): Promise<void>;
  /** Words are counted anew only where the run changed files, or may have done so. */
  refreshProjectSiteAfterRun(projectId: string, hasChanges: boolean): Promise<void>;
}

/** What the actions, which stand in files of their own, may do with the store. */
export interface ConversationStoreAccess {
  readonly get: () => ConversationStoreState & SharedActions;
  /** For what the derived view does not depend on. */
  readonly set: (change: Partial<StoredState>) => void;
  readonly writeState: (change: Partial<StoredState>) => void;
}
