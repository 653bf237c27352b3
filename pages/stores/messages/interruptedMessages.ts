import { conversationKey } from '../../../shared/conversationKey';
import { isGoOn } from '../../../shared/goalCommand';
import type { ConversationQueueCommand, QueuedMessage } from '../../../shared/records/messageQueue';
import type { AgentRunInput } from '../../../shared/records/run';
import { endsRun } from '../../../shared/runReply';
import { bridge } from '../../bridge/bridge';
import type { RunFlow } from './runFlow';

/** A stopped run ends its commands first. */
const SETTLING_MS = 50;
const MOST_SETTLING_MS = 10_000;

/** What stands before a message that is on its way. */
interface Way {
  readonly isFree: boolean;
  /** Whether the conversation shall go on once the message is in the queue. */
  readonly goesOn?: boolean;
  /** The interrupted message whose place it takes. */
  readonly insteadOf?: string;
}

const command = (order: ConversationQueueCommand) => bridge.conversationQueueCommand(order);

/** Messages whose run came to no good end hold their conversation back, until they make way. */
export function interruptedMessages({ get, threads, pauseReasons }: RunFlow) {
  const shown = new Set<string>();

  const messagesOf = async (projectId: string, conversationId: string) =>
    (await command({ type: 'list' })).messages.filter(
      ({ input }) => input.projectId === projectId && input.conversationId === conversationId,
    );

  /** The messages of a conversation, once the run that its author has stopped is over. */
  async function settledMessages(
    projectId: string,
    conversationId: string,
  ): Promise<readonly QueuedMessage[]> {
    for (let waited = 0; ; waited += SETTLING_MS) {
      const messages = await messagesOf(projectId, conversationId);
      const isOver = !messages.some(({ status }) => status === 'running');
      if (isOver || waited >= MOST_SETTLING_MS) return messages;
      await new Promise((resolve) => setTimeout(resolve, SETTLING_MS));
    }
  }

  const readAgain = async (key: string, projectId: string, conversationId: string) => {
    const messages = await bridge.readConversation(projectId, conversationId);
    if (threads.runTokenOf(key) === undefined) threads.setMessages(key, messages);
  };

  /** The host tells in the conversation what a run had said when it was killed, but not at once. */
  async function show({ id, input }: QueuedMessage): Promise<void> {
    const { projectId, conversationId = '', clientRunId = id } = input;
    const key = conversationKey(projectId, conversationId);
    const thread = threads.messagesOf(key);
    const isTold = thread?.some((message) => endsRun(message, clientRunId));
    if (!thread || isTold || shown.has(clientRunId)) return;
    shown.add(clientRunId);
    await readAgain(key, projectId, conversationId).catch(() => shown.delete(clientRunId));
  }

  /** Takes them out of the queue, and lets the conversation go on. */
  async function pass(projectId: string, conversationId: string): Promise<void> {
    const key = conversationKey(projectId, conversationId);
    for (const { id, status, input } of await settledMessages(projectId, conversationId)) {
      if (status !== 'interrupted') continue;
      await command({ type: 'remove', id });
      // Had its run never begun, the host has written it into the conversation only now.
      if (!threads.messagesOf(key)?.some(({ runId }) => runId === input.clientRunId)) {
        await readAgain(key, projectId, conversationId);
      }
    }
    await command({ type: 'resume', projectId, conversationId });
    pauseReasons.delete(key);
  }

  /**
   * Whoever writes on has seen how the last message ended: it makes way. Where others wait behind it,
   * their author decides; the word that lets the work go on does, and goes where that broke off.
   */
  async function makeWay(input: AgentRunInput): Promise<Way> {
    const { projectId, conversationId = '', instruction } = input;
    const key = conversationKey(projectId, conversationId);
    if (!pauseReasons.has(key) && !(key in get().messageQueue.paused)) return { isFree: false };
    const messages = await messagesOf(projectId, conversationId);
    if (!messages.some(({ status }) => status === 'queued')) {
      await pass(projectId, conversationId);
      return { isFree: true };
    }
    if (!isGoOn(instruction)) return { isFree: false };
    const [first] = await settledMessages(projectId, conversationId);
    return first?.status === 'interrupted'
      ? { isFree: true, goesOn: true, insteadOf: first.id }
      : { isFree: false, goesOn: true };
  }

  return { show, pass, makeWay };
}
