import { conversationOfKey } from '../../../shared/conversationKey';
import { bridge } from '../../bridge/bridge';
import { noteWarning } from '../noteWarning';
import type { RunFlow } from './runFlow';
import { isPlaceholder, type ThreadMessage } from './threadMessage';

/** What the author has asked of this run stands in the thread, under whatever id. */
export const isAsked = (messages: readonly ThreadMessage[] = [], runId: string): boolean =>
  messages.some((message) => message.role === 'user' && message.runId === runId);

/** What a run at work has stored already takes its place before the reply in progress. Answers whether it did. */
export async function showStoredMessages(
  { threads }: RunFlow,
  key: string,
  runId: string,
): Promise<boolean> {
  const { projectId, conversationId } = conversationOfKey(key);
  if (!conversationId) return false;
  try {
    const stored = await bridge.readConversation(projectId, conversationId);
    if (threads.runTokenOf(key) !== runId) return false;
    threads.updateMessages(key, (messages) => {
      const known = new Set(messages.map(({ id }) => id));
      // The last reply alone has the run's steps: the one in progress is about to become it.
      const isNew = ({ id, role, events }: ThreadMessage) =>
        !known.has(id) && (role === 'assistant' ? !events : !isAsked(messages, runId));
      const found = stored.filter((message) => message.runId === runId && isNew(message));
      return messages.flatMap((message) =>
        isPlaceholder(message) ? [...found, message] : message,
      );
    });
    return true;
  } catch (error) {
    noteWarning('conversation.replies.failed', error, { projectId });
    return false;
  }
}

/**
 * A run that pursues a goal stores the reply of each round as a message of its own, and the reply in
 * progress begins anew behind them.
 */
export async function showEarlierReplies(flow: RunFlow, key: string, runId: string): Promise<void> {
  if (await showStoredMessages(flow, key, runId)) flow.presentation.applyAssistantSnapshot(key, '');
}
