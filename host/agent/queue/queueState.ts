import { randomUUID } from 'node:crypto';
import { conversationKey } from '../../../shared/conversationKey';
import { isRecord } from '../../../shared/jsonValues';
import {
  fileReferencesFromInstruction,
  INLINE_REFERENCE_ID,
  skillNamesFromInstruction,
} from '../../../shared/mentions';
import type { ConversationQueueCommand, QueuedMessage } from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunModels } from '../../../shared/records/run';

type Message = { -readonly [Name in keyof QueuedMessage]: QueuedMessage[Name] };

/** The waiting messages of one account, and why a conversation waits. */
interface Queue {
  revision: number;
  messages: Message[];
  paused: Record<string, string>;
}

/** The queues of every account of this machine, as the file holds them. All that changes them here is given a copy. */
export interface ConversationQueueState {
  readonly version: 1;
  readonly owners: Record<string, Queue>;
  /** Messages that are done or were removed: the same one never comes a second time. */
  readonly consumed: Record<string, string[]>;
}

const MAX_CONSUMED = 2000;

const keyOf = ({ input }: Pick<QueuedMessage, 'input'>) =>
  conversationKey(input.projectId, input.conversationId);

export function queueOf({ owners }: ConversationQueueState, owner: string): Queue {
  owners[owner] ??= { revision: 0, messages: [], paused: {} };
  return owners[owner];
}

const everyMessage = ({ owners }: ConversationQueueState) =>
  Object.entries(owners).flatMap(([owner, queue]) =>
    queue.messages.map((message) => ({ owner, queue, message })),
  );

export const findMessage = ({ messages }: Queue, id: string) =>
  messages.find((message) => message.id === id);

function pause(queue: Queue, messages: readonly Message[], reason: string): void {
  for (const message of messages) queue.paused[keyOf(message)] = reason;
}

/** Takes a message out for good, and puts another one in its place if there is one. */
function consume(state: ConversationQueueState, owner: string, message: Message, next?: Message) {
  const { messages } = queueOf(state, owner);
  messages.splice(messages.indexOf(message), 1, ...(next ? [next] : []));
  state.consumed[owner] = [...(state.consumed[owner] ?? []), message.id].slice(-MAX_CONSUMED);
}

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
  everyMessage(readState(stored))
    .map(({ message }) => message)
    .filter(({ status }) => status === 'running');

/** What the file holds, as it counts after a restart: nothing runs on by itself. */
export function restoreQueueState(stored: unknown): ConversationQueueState {
  const state = readState(stored);
  for (const { message } of everyMessage(state)) {
    if (message.status === 'running') message.status = 'interrupted';
  }
  pauseEveryConversation(state, '应用重启后已暂停，请检查上次结果再继续');
  return state;
}

export function pauseEveryConversation({ owners }: ConversationQueueState, reason: string): void {
  for (const queue of Object.values(owners)) {
    pause(queue, queue.messages, reason);
    queue.revision += 1;
  }
}

/** A message that the author may still change. */
function requireIdle(queue: Queue, id: string): Message {
  const message = findMessage(queue, id);
  if (!message) throw new Error('待发消息已不存在');
  if (message.status === 'running') throw new Error('消息已开始执行，无法编辑或删除');
  return message;
}

function requireInterrupted(queue: Queue, id: string): Message {
  const message = requireIdle(queue, id);
  if (message.status !== 'interrupted') throw new Error('此消息不需要重试');
  return message;
}

function enqueue(
  state: ConversationQueueState,
  owner: string,
  input: AgentRunInput,
  insteadOf?: string,
): void {
  const instruction = input.instruction?.trim();
  const { clientRunId: id } = input;
  if (!input.projectId || !input.conversationId || !id || !instruction) {
    throw new Error('待发消息不能为空');
  }
  const queue = queueOf(state, owner);
  const former = insteadOf && requireInterrupted(queue, insteadOf);
  if (findMessage(queue, id) || state.consumed[owner]?.includes(id)) return;
  const message: Message = {
    id,
    createdAt: new Date().toISOString(),
    deliveryMode: 'followup',
    status: 'queued',
    input: { ...input, instruction, messageSource: 'manual' },
  };
  if (former) consume(state, owner, former, message);
  else queue.messages.push(message);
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

/** Answers whether that changes any message. */
function syncModels({ messages }: Queue, { model, writingModel, imageModel }: RunModels): boolean {
  const outdated = messages.filter(
    ({ status, input }) =>
      status !== 'running' &&
      (input.model !== model ||
        input.writingModel !== writingModel ||
        input.imageModel !== imageModel),
  );
  for (const message of outdated) {
    message.input = { ...message.input, model, writingModel, imageModel };
  }
  return outdated.length > 0;
}

/** `projectPaths` are the files that an edited message may name. */
export function applyQueueCommand(
  state: ConversationQueueState,
  owner: string,
  command: ConversationQueueCommand,
  projectPaths: readonly string[] = [],
): void {
  const queue = queueOf(state, owner);
  switch (command.type) {
    case 'list':
      return;
    case 'sync-models':
      if (!syncModels(queue, command)) return;
      break;
    case 'enqueue':
      enqueue(state, owner, command.input, command.insteadOf);
      break;
    case 'pause':
      queue.paused[conversationKey(command.projectId, command.conversationId)] = '已暂停';
      break;
    case 'resume': {
      const key = conversationKey(command.projectId, command.conversationId);
      if (queue.messages.some((one) => one.status === 'interrupted' && keyOf(one) === key)) {
        throw new Error('请先检查未完成的消息，重新排队或删除后再继续');
      }
      delete queue.paused[key];
      break;
    }
    case 'remove':
      consume(state, owner, requireIdle(queue, command.id));
      break;
    case 'hand-over': {
      const message = requireIdle(queue, command.id);
      message.input = { ...withoutExpert(message.input), ...command.expert };
      break;
    }
    case 'edit': {
      const message = requireIdle(queue, command.id);
      if (message.status !== 'queued') throw new Error('请先检查中断的任务');
      message.input = editedInput(message.input, command.instruction, projectPaths);
      // Whoever has looked at it again may answer what they have been asked since.
      message.createdAt = new Date().toISOString();
      break;
    }
    case 'retry': {
      const message = requireInterrupted(queue, command.id);
      message.input = { ...message.input, clientRunId: randomUUID() };
      message.createdAt = new Date().toISOString();
      message.status = 'queued';
    }
  }
  queue.revision += 1;
}

/** Marks a message as running when it is its turn. */
export function claimMessage(
  state: ConversationQueueState,
  owner: string,
  id: string,
): QueuedMessage {
  const queue = queueOf(state, owner);
  const message = findMessage(queue, id);
  if (message?.status !== 'queued') throw new Error('消息已被处理或需要手动确认');
  const key = keyOf(message);
  const isRunning = everyMessage(state).some(
    ({ message: other }) => other.status === 'running' && keyOf(other) === key,
  );
  if (key in queue.paused || isRunning) {
    throw new Error('当前对话队列已暂停或正在执行');
  }
  if (queue.messages.find((other) => keyOf(other) === key) !== message) {
    throw new Error('请按消息顺序执行');
  }
  message.status = 'running';
  queue.revision += 1;
  return message;
}

/** The message of a conversation that may start as soon as the one at work has ended. */
export function nextMessage({ messages, paused }: Queue, key: string): QueuedMessage | undefined {
  const next = messages.find((one) => one.status !== 'running' && keyOf(one) === key);
  return next?.status === 'queued' && !(key in paused) ? next : undefined;
}

/** Records how the run of a claimed message ended; one that was discarded meanwhile stays away. */
export function settleMessage(
  state: ConversationQueueState,
  owner: string,
  id: string,
  isDone: boolean,
): void {
  const queue = queueOf(state, owner);
  const message = findMessage(queue, id);
  if (!message) return;
  queue.revision += 1;
  if (isDone) {
    consume(state, owner, message);
  } else {
    message.status = 'interrupted';
    // Whoever paused the conversation while it ran had the better reason.
    queue.paused[keyOf(message)] ??= '上次执行未完成，请检查结果后重试或删除该条';
  }
}

/** The messages of other accounts that came to no good end in the conversation of this one. */
export const unfinishedOfOthers = (
  state: ConversationQueueState,
  owner: string,
  input: AgentRunInput,
) =>
  everyMessage(state).filter(
    ({ owner: other, message }) =>
      other !== owner && message.status === 'interrupted' && keyOf(message) === keyOf({ input }),
  );

/** Answers whether the run is that of a message here. One at work stays so until its run has ended. */
export function cancelMessage(state: ConversationQueueState, runId: string): boolean {
  const found = everyMessage(state).find(({ message }) => message.input.clientRunId === runId);
  if (!found) return false;
  const { queue, message } = found;
  if (message.status === 'queued') message.status = 'interrupted';
  pause(queue, [message], '已停止任务，队列已暂停');
  queue.revision += 1;
  return true;
}

/** Answers what is gone. */
export function discardMessages(
  { owners }: ConversationQueueState,
  isDiscarded: (message: QueuedMessage) => boolean,
): readonly QueuedMessage[] {
  return Object.values(owners).flatMap((queue) => {
    const gone = queue.messages.filter(isDiscarded);
    pause(queue, gone, '对话已删除');
    queue.messages = queue.messages.filter((message) => !gone.includes(message));
    queue.revision += 1;
    return gone;
  });
}
