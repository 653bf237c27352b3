import { conversationKey } from '../../../shared/conversationKey';
import { editKey, emptyConversationQueue } from '../../../shared/messageQueue';
import type {
  ConversationQueueCommand,
  ConversationQueueSnapshot,
  QueuedMessage,
} from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunModels } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import { signedInUserId } from '../authStore';
import { expertInForce, isDeletedExpert } from '../conversationModes';
import { keepComposers, recallComposers } from '../documents/keptComposers';
import { errorText } from '../errorText';
import { forgetOtherEdits, isEdited, useQueuedEdits } from '../queuedEdits';
import { useSettingsStore } from '../settingsStore';
import { composerIn, useWorkspaceStore } from '../workspaceStore';
import { type FollowedRun, followingRuns } from './followedRuns';
import { interruptedMessages } from './interruptedMessages';
import type { RunFlow } from './runFlow';
import { expertFields } from './runInput';
import { forgetDraftOf } from './sentDraft';

const COULD_NOT_START = '队列操作失败，已暂停，请检查后继续';

export const messageKey = ({ input }: Pick<QueuedMessage, 'input'>): string =>
  conversationKey(input.projectId, input.conversationId);

/** Whether a conversation is paused, or a rule of its author's is at work there. */
const holdsBack = ({ paused, scheduled = [] }: ConversationQueueSnapshot, key: string): boolean =>
  key in paused ||
  scheduled.some((run) => conversationKey(run.projectId, run.conversationId) === key);

/** The entries that the queue panel lists: a message that starts at once is not among them. */
export function waitingQueueMessages(
  { messages, paused }: ConversationQueueSnapshot,
  directRunIds: ReadonlySet<string>,
  projectId: string,
  conversationId: string,
): readonly QueuedMessage[] {
  const key = conversationKey(projectId, conversationId);
  return messages.filter(
    (message) =>
      messageKey(message) === key &&
      message.status !== 'running' &&
      (message.status === 'interrupted' ||
        key in paused ||
        !directRunIds.has(message.input.clientRunId ?? '')),
  );
}

/** The message that nothing holds back, until the thread has it. */
export const startingMessage = (
  { messages }: ConversationQueueSnapshot,
  directRunIds: ReadonlySet<string>,
  key: string,
): QueuedMessage | undefined =>
  messages.find(
    (message) =>
      messageKey(message) === key &&
      message.status === 'queued' &&
      directRunIds.has(message.input.clientRunId ?? ''),
  );

const selectedModels = (): RunModels => {
  const { selectedModel, selectedWritingModel, selectedImageModel } = useSettingsStore.getState();
  return {
    ...(selectedModel && { model: selectedModel }),
    ...(selectedWritingModel && { writingModel: selectedWritingModel }),
    ...(selectedImageModel && { imageModel: selectedImageModel }),
  };
};

/**
 * The page's copy of the host's queue, and the hand that starts the next message. The host keeps
 * the order; the page asks for a message only once the reply before it is complete.
 */
export function messageQueue(
  flow: RunFlow,
  executeQueuedMessage: (message: QueuedMessage) => Promise<void>,
) {
  const { get, writeState, threads, presentation, pauseReasons } = flow;
  /** Conversations whose next message is on its way; until its run has ended, they start no other. */
  const startingKeys = new Set<string>();
  /** Runs whose reply this page has seen through; the host's log has nothing new to say of them. */
  const ownRunIds = new Set<string>();
  const interrupted = interruptedMessages(flow);
  const followRuns = followingRuns(flow, drainConversationQueue);
  let refreshes = 0;
  let isFirstLook = true;

  const command = (order: ConversationQueueCommand) => bridge.conversationQueueCommand(order);
  const list = () => command({ type: 'list', expectedOwnerId: signedInUserId() });

  const firstOf = ({ messages }: ConversationQueueSnapshot, key: string) =>
    messages.find((message) => messageKey(message) === key);

  const keepDirect = (snapshot: ConversationQueueSnapshot): ReadonlySet<string> => {
    const isDirect = (runId: string) => {
      const message = snapshot.messages.find(({ input }) => input.clientRunId === runId);
      if (!message) return true;
      const key = messageKey(message);
      const isHeld = holdsBack(snapshot, key) || message.status === 'interrupted';
      return !isHeld && firstOf(snapshot, key) === message;
    };
    return new Set([...get().directMessageRunIds].filter(isDirect));
  };

  const removeDirect = (runId?: string) => {
    const directMessageRunIds = new Set(get().directMessageRunIds);
    if (runId && directMessageRunIds.delete(runId)) writeState({ directMessageRunIds });
  };

  const isEarlier = ({ id, input }: QueuedMessage) => !ownRunIds.has(input.clientRunId ?? id);

  /** The run of a message that another page has begun. */
  const runOf = ({ id, input }: QueuedMessage): FollowedRun => {
    const { projectId, conversationId = '', clientRunId = id, instruction, expertName } = input;
    return { projectId, conversationId, runId: clientRunId, instruction, expertName };
  };

  async function refreshMessageQueue(): Promise<void> {
    refreshes += 1;
    const refresh = refreshes;
    const owner = signedInUserId();
    if (!owner) {
      writeState({ messageQueue: emptyConversationQueue(), directMessageRunIds: new Set() });
      followRuns([]);
      return;
    }
    const snapshot = await list();
    if (refresh !== refreshes || owner !== signedInUserId()) return;
    const paused = { ...snapshot.paused, ...Object.fromEntries(pauseReasons) };
    const messageQueue = { ...snapshot, paused };
    writeState({ messageQueue, directMessageRunIds: keepDirect(messageQueue) });
    forgetOtherEdits(snapshot.messages);
    if (isFirstLook) {
      isFirstLook = false;
      snapshot.messages.forEach(forgetDraftOf);
    }
    const earlier = snapshot.messages.filter(isEarlier);
    const begun = earlier.filter(({ status }) => status === 'running').map(runOf);
    followRuns([...(snapshot.scheduled ?? []), ...begun]);
    showInterrupted();
    startWaiting();
  }

  /** Whichever is read last, a thread or the queue, sees to it that the thread tells how its run ended. */
  function showInterrupted(): void {
    for (const message of get().messageQueue.messages.filter(isEarlier)) {
      if (message.status === 'interrupted') void interrupted.show(message);
    }
  }

  /** Lets every conversation go on that nothing holds back. */
  function startWaiting(): void {
    for (const key of new Set(get().messageQueue.messages.map(messageKey))) {
      drainConversationQueue(key);
    }
  }

  const isHeldBack = (key: string) =>
    startingKeys.has(key) ||
    pauseReasons.has(key) ||
    threads.runTokenOf(key) !== undefined ||
    holdsBack(get().messageQueue, key) ||
    !signedInUserId();

  const firstQueued = (key: string, snapshot: ConversationQueueSnapshot) => {
    const message = firstOf(snapshot, key);
    return message?.status === 'queued' && !holdsBack(snapshot, key) ? message : undefined;
  };

  /** Starts the conversation's first waiting message, once nothing stands before it. */
  function drainConversationQueue(key: string): void {
    if (isHeldBack(key)) return;
    const message = firstQueued(key, get().messageQueue);
    if (!message || isEdited(message)) return;
    if (!get().projects.some(({ id }) => id === message.input.projectId)) return;
    presentation.completeFinalPresentation(key);
    // What still appears calls again when it is done.
    if (presentation.hasPendingTypewriter(key)) return;
    startingKeys.add(key);
    void start(key, message);
  }

  /** A message whose expert has been deleted goes to the one that its author has chosen since. */
  async function withExpertOfNow(message: QueuedMessage): Promise<QueuedMessage> {
    const { experts } = get();
    const { conversationMode } = composerIn(useWorkspaceStore.getState(), messageKey(message));
    const isGone = isDeletedExpert(message.input.localExpertId ?? '', experts);
    if (!isGone || isDeletedExpert(conversationMode, experts)) return message;
    const expert = expertFields(expertInForce(conversationMode, experts), experts);
    const { messages } = await command({ type: 'hand-over', id: message.id, expert });
    return messages.find(({ id }) => id === message.id) ?? message;
  }

  async function start(key: string, message: QueuedMessage): Promise<void> {
    try {
      // It may have been half rewritten when the pages were loaded anew.
      await recallComposers([message.input.projectId]);
      const next = firstQueued(key, await list());
      // Its author may have begun to rewrite it while the host answered.
      if (!next || isEdited(next)) return;
      ownRunIds.add(next.input.clientRunId ?? next.id);
      await executeQueuedMessage(await withExpertOfNow(next));
    } catch (error) {
      pauseReasons.set(key, COULD_NOT_START);
      pause(message.input);
      get().showNotice('消息队列已暂停', errorText(error), 0);
    } finally {
      startingKeys.delete(key);
      await refreshMessageQueue().catch(() => {});
      removeDirect(message.input.clientRunId);
    }
  }

  /** Tells the host too, so that the conversation waits in every window. */
  function pause({
    projectId,
    conversationId = '',
  }: Pick<AgentRunInput, 'projectId' | 'conversationId'>): void {
    command({ type: 'pause', projectId, conversationId }).catch(() => {});
  }

  function editQueuedMessage(message: QueuedMessage, text?: string): void {
    const begins = text !== undefined && !isEdited(message);
    useQueuedEdits.setState({ [editKey(message)]: text });
    // A goal at work makes way for what waits, and has to hear in time that this is held back.
    if (begins) void keepComposers();
    if (text === undefined) drainConversationQueue(messageKey(message));
  }

  async function syncQueuedModels(): Promise<void> {
    if (!get().messageQueue.messages.some(({ status }) => status !== 'running')) return;
    try {
      await command({ type: 'sync-models', ...selectedModels() });
      await refreshMessageQueue();
    } catch {}
  }

  /** Carries out what the author asks of the queue, and tells when it cannot be done. */
  async function change(action: () => Promise<unknown>): Promise<boolean> {
    try {
      await action();
      await refreshMessageQueue();
      return true;
    } catch (error) {
      get().showNotice('消息队列操作失败', errorText(error));
      return false;
    }
  }

  const updateMessageQueue = (order: ConversationQueueCommand): Promise<boolean> =>
    change(async () => {
      if (order.type === 'resume') await syncQueuedModels();
      await command(order);
      if (order.type === 'resume') {
        pauseReasons.delete(conversationKey(order.projectId, order.conversationId));
      }
    });

  /** Puts a message at the end. One that nothing holds back is shown in the thread at once. */
  async function enqueue(input: AgentRunInput): Promise<void> {
    const { projectId, conversationId = '', clientRunId: runId = '' } = input;
    const key = conversationKey(projectId, conversationId);
    const { isFree, goesOn, insteadOf } = await interrupted.makeWay(input);
    const isWaiting = firstOf(get().messageQueue, key) !== undefined;
    if (isFree || (!isWaiting && !isHeldBack(key))) {
      writeState({ directMessageRunIds: new Set(get().directMessageRunIds).add(runId) });
    }
    try {
      const place = insteadOf && { insteadOf };
      await command({ type: 'enqueue', expectedOwnerId: signedInUserId(), input, ...place });
    } catch (error) {
      removeDirect(runId);
      throw error;
    }
    // The message has arrived: where this fails it waits in sight, and must not be sent again.
    if (goesOn) await interrupted.pass(projectId, conversationId).catch(() => {});
  }

  return {
    enqueue,
    pause,
    refreshMessageQueue,
    showInterrupted,
    startWaiting,
    drainConversationQueue,
    editQueuedMessage,
    updateMessageQueue,
    skipInterruptedMessage: (projectId: string, conversationId: string) =>
      change(() => interrupted.pass(projectId, conversationId)),
    syncQueuedModels,
  };
}

export type MessageQueue = ReturnType<typeof messageQueue>;
