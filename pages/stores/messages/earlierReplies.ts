import { conversationOfKey } from '../../../shared/conversationKey';
import { bridge } from '../../bridge/bridge';
import { noteWarning } from '../noteWarning';
import type { RunFlow } from './runFlow';
import { isPlaceholder } from './threadMessage';

/**
 * A run that pursues a goal stores the reply of each round as a message of its own. They take their
 * place in the thread while the run goes on, and the reply in progress begins anew behind them.
 */
export async function showEarlierReplies(
  { threads, presentation }: RunFlow,
  key: string,
  runId: string,
): Promise<void> {
  const { projectId, conversationId } = conversationOfKey(key);
  if (!conversationId) return;
  try {
    const stored = await bridge.readConversation(projectId, conversationId);
    if (threads.runTokenOf(key) !== runId) return;
    const known = new Set(threads.messagesOf(key)?.map(({ id }) => id));
    const replies = stored.filter(
      (message) =>
        message.role === 'assistant' && message.runId === runId && !known.has(message.id),
    );
    threads.updateMessages(key, (messages) =>
      messages.flatMap((message) => (isPlaceholder(message) ? [...replies, message] : message)),
    );
    presentation.applyAssistantSnapshot(key, '');
  } catch (error) {
    noteWarning('conversation.replies.failed', error, { projectId });
  }
}
