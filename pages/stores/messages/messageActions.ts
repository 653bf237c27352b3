import { conversationKey } from '../../../shared/conversationKey';
import type { ConversationQueueCommand, QueuedMessage } from '../../../shared/records/messageQueue';
import type { QuestionAnswer } from '../../../shared/records/runEvent';
import { bridge } from '../../bridge/bridge';
import type { ConversationStoreAccess } from '../conversationState';
import { flushEdits } from '../documents/saveDocument';
import { useWorkspaceStore } from '../workspaceStore';
import { conversationThreads } from './conversationThreads';
import { messageExecution } from './executeMessage';
import { messageQueue } from './messageQueue';
import { petState } from './petState';
import { createRunPresentation } from './presentation/runPresentation';
import { runEventDispatch } from './runEvents';
import type { RunFlow } from './runFlow';
import { messageSending } from './sendMessage';
import { runStopping } from './stopRun';
import { createThreadScroll } from './threadScroll';

/** What an author does with messages. */
export interface MessageActions {
  /**
   * Sends the composer's text, or another one: the draft in the composer then stays. Answers whether it
   * went out.
   */
  handleSubmit(event?: { readonly preventDefault: () => void }, text?: string): Promise<boolean>;
  cancelGeneration(): void;
  /** Shows what the host has written into a conversation beside its runs. */
  readThreadAgain(projectId: string, conversationId: string): Promise<void>;
  updateMessageQueue(command: ConversationQueueCommand): Promise<boolean>;
  /** Lets the messages behind one without a good end go on, and not that one. */
  skipInterruptedMessage(projectId: string, conversationId: string): Promise<boolean>;
  /** Notes what a waiting message is to say; it does not start until it is called without a text. */
  editQueuedMessage(message: QueuedMessage, text?: string): void;
  /** Whether the run took the answers. */
  answerAskUser(
    runId: string | undefined,
    requestId: string,
    answers: readonly QuestionAnswer[],
  ): Promise<boolean>;
  setThreadScrollElement(element: HTMLElement | null): void;
  handleThreadScroll(): void;
  syncAfterRender(): boolean;
  /** Something came below the last reply: whoever stood at the end sees it. */
  keepThreadEndInView(): void;
  /** The turn at which the author left a conversation, when it was not its end. */
  savedPlaceOf(key: string): number | undefined;
}

/** The key of the shown conversation; none without a project. */
function currentConversationKey(): string | null {
  const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
  return selectedProjectId && conversationKey(selectedProjectId, selectedConversationId);
}

/**
 * The road of one message, with its stages joined: sending puts it into the queue, the queue starts
 * it, its run is shown as it unfolds, and the finished reply lets the next message go.
 */
export function messageRoad(access: ConversationStoreAccess) {
  const { get, set } = access;
  const threads = conversationThreads(access);
  const scroll = createThreadScroll({
    currentKey: currentConversationKey,
    isRunning: (key) => threads.runTokenOf(key) !== undefined,
    hasMessages: (key) => threads.messagesOf(key) !== undefined,
    pendingRestoreKey: () => get().pendingScrollRestoreKey,
    clearPendingRestore: () => set({ pendingScrollRestoreKey: null }),
  });
  const presentation = createRunPresentation({
    messagesOf: (key) => threads.messagesOf(key) ?? [],
    updateMessages: threads.updateMessages,
    isFollowing: scroll.isFollowing,
    requestScrollToBottom: scroll.requestThreadScrollToBottom,
    stopFollowing: scroll.stopAutoFollowAfterFinalScroll,
    holdReply: scroll.holdReply,
    onComplete: (key) => queue.drainConversationQueue(key),
  });
  const flow: RunFlow = {
    ...access,
    threads,
    scroll,
    presentation,
    pet: petState(access),
    currentKey: currentConversationKey,
    pauseReasons: new Map(),
  };
  const { executeQueuedMessage, startCloudRun } = messageExecution(flow, (input) =>
    queue.pause(input),
  );
  const queue = messageQueue(flow, executeQueuedMessage);
  const cancelGeneration = runStopping(flow, queue);

  const actions: MessageActions = {
    handleSubmit: messageSending(flow, queue, startCloudRun),
    cancelGeneration,
    readThreadAgain: async (projectId, conversationId) =>
      threads.setStoredMessages(
        conversationKey(projectId, conversationId),
        await bridge.readConversation(projectId, conversationId),
      ),
    updateMessageQueue: queue.updateMessageQueue,
    skipInterruptedMessage: queue.skipInterruptedMessage,
    editQueuedMessage: queue.editQueuedMessage,
    answerAskUser: async (runId, requestId, answers) => {
      if (!runId || !requestId) return false;
      // As with a message, the agent goes on with the documents as the author sees them.
      await flushEdits();
      return (await bridge.answerAskUserQuestion(runId, requestId, answers)).accepted;
    },
    setThreadScrollElement: scroll.setThreadScrollElement,
    handleThreadScroll: scroll.handleThreadScroll,
    syncAfterRender: scroll.syncAfterRender,
    keepThreadEndInView: scroll.keepEndInView,
    savedPlaceOf: scroll.savedPlaceOf,
  };
  return { ...flow, queue, actions, onRunEvent: runEventDispatch(flow) };
}

export type MessageRoad = ReturnType<typeof messageRoad>;
