import { randomUUID } from 'node:crypto';
import { conversationKey } from '../../../shared/conversationKey';
import { isRecord } from '../../../shared/jsonValues';
import {
  fileReferencesFromInstruction,
  INLINE_REFERENCE_ID,
  skillNamesFromInstruction,
} from '../../../shared/mentions';
import { emptyConversationQueue } from '../../../shared/messageQueue';
import type {
  ConversationQueueCommand,
  ConversationQueueSnapshot,
  QueuedMessage,
} from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunModels } from '../../../shared/records/run';

/** The waiting messages of every account of this machine, as the file holds them. */
export interface ConversationQueueState {
  readonly version: 1;
  readonly owners: Readonly<Record<string, ConversationQueueSnapshot>>;
  /** Messages that are done or were removed: the same one never comes a second time. */
  readonly consumed: Readonly<Record<string, readonly string[]>>;
}

const MAX_CONSUMED = 2000;

const keyOf = ({ projectId, conversationId }: AgentRunInput) =>
  conversationKey(projectId, conversationId);

export const queueOf = (state: ConversationQueueState, owner: string): ConversationQueueSnapshot =>
  state.owners[owner] ?? emptyConversationQueue();

type QueueChange = (queue: ConversationQueueSnapshot) => Partial<ConversationQueueSnapshot>;

const changed = (queue: ConversationQueueSnapshot, change: QueueChange) => ({
  ...queue,
  ...change(queue),
  revision: queue.revision + 1,
});

const changeQueue = (
  state: ConversationQueueState,
  owner: string,
  change: QueueChange,
): ConversationQueueState => ({
  ...state,
  owners: { ...state.owners, [owner]: changed(queueOf(state, owner), change) },
});

const changeEveryQueue = (
  state: ConversationQueueState,
  change: QueueChange,
): ConversationQueueState => ({
  ...state,
  owners: Object.fromEntries(
    Object.entries(state.owners).map(([owner, queue]) => [owner, changed(queue, change)]),
  ),
});

const consume = (state: ConversationQueueState, owner: string, id: string) => ({
  ...state,
  consumed: {
    ...state.consumed,
    [owner]: [...(state.consumed[owner] ?? []), id].slice(-MAX_CONSUMED),
  },
});

export const findMessage = (messages: readonly QueuedMessage[], id: string) =>
  messages.find((message) => message.id === id);

const replace = (messages: readonly QueuedMessage[], id: string, change: Partial<QueuedMessage>) =>
  messages.map((message) => (message.id === id ? { ...message, ...change } : message));

const changeMessage = (
  state: ConversationQueueState,
  owner: string,
  id: string,
  change: Partial<QueuedMessage>,
) => changeQueue(state, owner, ({ messages }) => ({ messages: replace(messages, id, change) }));

const removeMessage = (state: ConversationQueueState, owner: string, id: string) =>
  changeQueue(consume(state, owner, id), owner, ({ messages }) => ({
    messages: messages.filter((message) => message.id !== id),
  }));

const pausesOf = (messages: readonly QueuedMessage[], reason: string) =>
  Object.fromEntries(messages.map(({ input }) => [keyOf(input), reason]));

function readState(stored: unknown): ConversationQueueState {
  if (stored === null) return { version: 1, owners: {}, consumed: {} };
  const isKnownForm =
    isRecord(stored) &&
    stored.version === 1 &&
    isRecord(stored.owners) &&
    isRecord(stored.consumed);
  if (!isKnownForm) throw new Error('消息队列文件格式不受支持');
  return stored as unknown as ConversationQueueState;
}

/** The messages at whose runs the last host was at work when it ended. */
export const runningMessages = (stored: unknown): readonly QueuedMessage[] =>
  Object.values(readState(stored).owners)
    .flatMap(({ messages }) => messages)
    .filter(({ status }) => status === 'running');

/** What the file holds, as it counts after a restart: nothing runs on by itself. */
export const restoreQueueState = (stored: unknown): ConversationQueueState =>
  changeEveryQueue(readState(stored), ({ messages, paused }) => ({
    messages: messages.map((message) =>
      message.status === 'running' ? { ...message, status: 'interrupted' } : message,
    ),
    paused: { ...paused, ...pausesOf(messages, '应用重启后已暂停，请检查上次结果再继续') },
  }));

function enqueue(
  state: ConversationQueueState,
  owner: string,
  input: AgentRunInput,
  insteadOf?: string,
): ConversationQueueState {
  const instruction = input.instruction?.trim();
  const { clientRunId: id } = input;
  if (!input.projectId || !input.conversationId || !id || !instruction) {
    throw new Error('待发消息不能为空');
  }
  const former = insteadOf ? requireInterrupted(state, owner, insteadOf) : undefined;
  return changeQueue(former ? consume(state, owner, former.id) : state, owner, ({ messages }) => {
    const isKnown = messages.some((message) => message.id === id);
    if (isKnown || state.consumed[owner]?.includes(id)) return {};
    const message: QueuedMessage = {
      id,
      createdAt: new Date().toISOString(),
      deliveryMode: 'followup',
      status: 'queued',
      input: { ...input, instruction, messageSource: 'manual' },
    };
    return {
      messages: former
        ? messages.map((other) => (other.id === former.id ? message : other))
        : [...messages, message],
    };
  });
}

/** A message that the author may still change. */
function requireIdle(state: ConversationQueueState, owner: string, id: string): QueuedMessage {
  const message = findMessage(queueOf(state, owner).messages, id);
  if (!message) throw new Error('待发消息已不存在');
  if (message.status === 'running') throw new Error('消息已开始执行，无法编辑或删除');
  return message;
}

function requireInterrupted(state: ConversationQueueState, owner: string, id: string) {
  const message = requireIdle(state, owner, id);
  if (message.status !== 'interrupted') throw new Error('此消息不需要重试');
  return message;
}

/** The text decides anew which skills and files the message names; attachments stay. */
function editedInput(
  input: AgentRunInput,
  text: string,
  projectPaths: readonly string[],
): AgentRunInput {
  const instruction = text.trim();
  if (!instruction) throw new Error('消息不能为空');
  return {
    ...input,
    instruction,
    skillNames: skillNamesFromInstruction(instruction),
    references: [
      ...fileReferencesFromInstruction(instruction, projectPaths),
      ...input.references.filter(({ id }) => id !== INLINE_REFERENCE_ID),
    ],
  };
}

const withoutExpert = ({
  localExpertId,
  expertId,
  expertName,
  expertSystemPrompt,
  expertPromptMode,
  allowedSkillNames,
  ...input
}: AgentRunInput): AgentRunInput => input;

function syncModels(
  state: ConversationQueueState,
  owner: string,
  { model, writingModel, imageModel }: RunModels,
): ConversationQueueState {
  const models: RunModels = { model, writingModel, imageModel };
  const isOutdated = ({ status, input }: QueuedMessage) =>
    status !== 'running' &&
    (input.model !== model ||
      input.writingModel !== writingModel ||
      input.imageModel !== imageModel);
  if (!queueOf(state, owner).messages.some(isOutdated)) return state;
  return changeQueue(state, owner, ({ messages }) => ({
    messages: messages.map((message) =>
      isOutdated(message) ? { ...message, input: { ...message.input, ...models } } : message,
    ),
  }));
}

/** A message that its author has looked at again may answer what they have been asked since. */
const sentNow = (change: Partial<QueuedMessage>): Partial<QueuedMessage> => ({
  ...change,
  createdAt: new Date().toISOString(),
});

/** `projectPaths` are the files that an edited message may name. */
export function applyQueueCommand(
  state: ConversationQueueState,
  owner: string,
  command: ConversationQueueCommand,
  projectPaths: readonly string[] = [],
): ConversationQueueState {
  switch (command.type) {
    case 'list':
      return state;
    case 'enqueue':
      return enqueue(state, owner, command.input, command.insteadOf);
    case 'sync-models':
      return syncModels(state, owner, command);
    case 'pause': {
      const key = conversationKey(command.projectId, command.conversationId);
      return changeQueue(state, owner, ({ paused }) => ({
        paused: { ...paused, [key]: '已暂停' },
      }));
    }
    case 'resume': {
      const key = conversationKey(command.projectId, command.conversationId);
      return changeQueue(state, owner, ({ messages, paused }) => {
        if (
          messages.some(({ status, input }) => status === 'interrupted' && keyOf(input) === key)
        ) {
          throw new Error('请先检查未完成的消息，重新排队或删除后再继续');
        }
        const { [key]: _reason, ...others } = paused;
        return { paused: others };
      });
    }
    case 'remove': {
      const { id } = requireIdle(state, owner, command.id);
      return removeMessage(state, owner, id);
    }
    case 'edit': {
      const { id, status, input } = requireIdle(state, owner, command.id);
      if (status !== 'queued') throw new Error('请先检查中断的任务');
      const edited = editedInput(input, command.instruction, projectPaths);
      return changeMessage(state, owner, id, sentNow({ input: edited }));
    }
    case 'hand-over': {
      const { id, input } = requireIdle(state, owner, command.id);
      const handed = { ...withoutExpert(input), ...command.expert };
      return changeMessage(state, owner, id, { input: handed });
    }
    case 'retry': {
      const { id, input } = requireInterrupted(state, owner, command.id);
      const again: AgentRunInput = { ...input, clientRunId: randomUUID() };
      return changeMessage(state, owner, id, sentNow({ status: 'queued', input: again }));
    }
  }
}

/** Marks a message as running when it is its turn. */
export function claimMessage(
  state: ConversationQueueState,
  owner: string,
  id: string,
  isActive: (key: string) => boolean,
): ConversationQueueState {
  const { messages, paused } = queueOf(state, owner);
  const message = findMessage(messages, id);
  if (message?.status !== 'queued') throw new Error('消息已被处理或需要手动确认');
  const key = keyOf(message.input);
  const isRunning = Object.values(state.owners)
    .flatMap((queue) => queue.messages)
    .some(({ status, input }) => status === 'running' && keyOf(input) === key);
  if (key in paused || isActive(key) || isRunning) {
    throw new Error('当前对话队列已暂停或正在执行');
  }
  if (messages.find(({ input }) => keyOf(input) === key) !== message) {
    throw new Error('请按消息顺序执行');
  }
  return changeMessage(state, owner, id, { status: 'running' });
}

/** The message of a conversation that may start as soon as the one at work has ended. */
export function nextMessage(
  state: ConversationQueueState,
  owner: string,
  key: string,
): QueuedMessage | undefined {
  const { messages, paused } = queueOf(state, owner);
  const next = messages.find(({ status, input }) => status !== 'running' && keyOf(input) === key);
  return next?.status === 'queued' && !(key in paused) ? next : undefined;
}

/** Records how the run of a claimed message ended; one that was discarded meanwhile stays away. */
export function settleMessage(
  state: ConversationQueueState,
  owner: string,
  id: string,
  isDone: boolean,
): ConversationQueueState {
  const message = findMessage(queueOf(state, owner).messages, id);
  if (!message) return state;
  if (isDone) return removeMessage(state, owner, id);
  return changeQueue(state, owner, ({ messages, paused }) => ({
    messages: replace(messages, id, { status: 'interrupted' }),
    // Whoever paused the conversation while it ran had the better reason.
    paused: { ...pausesOf([message], '上次执行未完成，请检查结果后重试或删除该条'), ...paused },
  }));
}

/** The messages of other accounts that came to no good end in the conversation of this one. */
export const unfinishedOfOthers = (
  state: ConversationQueueState,
  owner: string,
  input: AgentRunInput,
) =>
  Object.entries(state.owners)
    .filter(([other]) => other !== owner)
    .flatMap(([other, { messages }]) => messages.map((message) => ({ owner: other, message })))
    .filter(
      ({ message }) => message.status === 'interrupted' && keyOf(message.input) === keyOf(input),
    );

export const findRun = (state: ConversationQueueState, runId: string) =>
  Object.entries(state.owners)
    .flatMap(([owner, { messages }]) => messages.map((message) => ({ owner, message })))
    .find(({ message }) => message.input.clientRunId === runId);

export function cancelMessage(
  state: ConversationQueueState,
  runId: string,
): ConversationQueueState {
  const found = findRun(state, runId);
  if (!found) return state;
  const { owner, message } = found;
  return changeQueue(state, owner, ({ messages, paused }) => ({
    // A running message keeps its status until its run has ended.
    messages:
      message.status === 'queued'
        ? replace(messages, message.id, { status: 'interrupted' })
        : messages,
    paused: { ...paused, ...pausesOf([message], '已停止任务，队列已暂停') },
  }));
}

export const pauseEveryConversation = (
  state: ConversationQueueState,
  reason: string,
): ConversationQueueState =>
  changeEveryQueue(state, ({ messages, paused }) => ({
    paused: { ...paused, ...pausesOf(messages, reason) },
  }));

export const discardMessages = (
  state: ConversationQueueState,
  isDiscarded: (message: QueuedMessage) => boolean,
): ConversationQueueState =>
  changeEveryQueue(state, ({ messages, paused }) => ({
    messages: messages.filter((message) => !isDiscarded(message)),
    paused: { ...paused, ...pausesOf(messages.filter(isDiscarded), '对话已删除') },
  }));
