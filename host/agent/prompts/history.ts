import type { ConversationMessage } from '../../../shared/records/conversation';
import { stripNullBytes } from './stripNullBytes';

const MAX_MESSAGE_CHARS = 2000;
const LEAST_MESSAGES = 20;
const MOST_MESSAGES = 100;
/** About what one message takes of the budget. */
const CHARS_PER_MESSAGE = 400;

export function truncateConversationHistoryContent(text: string): string {
  const trimmed = text.trim();
  return trimmed.length > MAX_MESSAGE_CHARS
    ? `${trimmed.slice(0, MAX_MESSAGE_CHARS)}\n...(truncated)`
    : trimmed;
}

function formatMessage({ role, content }: ConversationMessage): string {
  const text = truncateConversationHistoryContent(stripNullBytes(content));
  return `${role === 'user' ? 'User' : 'Assistant'}: ${text}`;
}

const formatBlock = (lines: readonly string[]) =>
  ['## Conversation history (same thread, oldest first)', ...lines, '---', ''].join('\n');

/** The newest messages of a conversation that fit the budget, for an agent that starts afresh. */
export function conversationHistoryBlock(
  messages: readonly ConversationMessage[],
  currentInstruction: string,
  budget = 8000,
): string {
  const last = messages.at(-1);
  // The message of this very run is in the log already.
  const isCurrent = last?.role === 'user' && last.content.trim() === currentInstruction.trim();
  const earlier = isCurrent ? messages.slice(0, -1) : messages;
  const ceiling = Math.floor(budget / CHARS_PER_MESSAGE);
  const lines = earlier
    .slice(-Math.min(MOST_MESSAGES, Math.max(LEAST_MESSAGES, ceiling)))
    .map(formatMessage);
  while (lines.length > 0 && formatBlock(lines).length > budget) lines.shift();
  return lines.length > 0 ? formatBlock(lines) : '';
}
