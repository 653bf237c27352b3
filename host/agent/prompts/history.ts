import type { ConversationMessage } from '../../../shared/records/conversation';
import { stripNullBytes } from './stripNullBytes';

const MAX_MESSAGE_CHARS = 2000;
const LEAST_MESSAGES = 20;
const MOST_MESSAGES = 100;
/** About what one message takes of the budget. */
const CHARS_PER_MESSAGE = 400;
const CUT = '...(truncated)';
const REST =
  'If you need the rest of a truncated message, read its "content" in this file, one JSON record a line: ';

/** Of a longer text its beginning stays, and its end where there is room for more. */
export function truncateConversationHistoryContent(
  text: string,
  limit = MAX_MESSAGE_CHARS,
): string {
  const trimmed = text.trim();
  if (trimmed.length <= limit) return trimmed;
  const end = limit > MAX_MESSAGE_CHARS ? `\n${trimmed.slice(MAX_MESSAGE_CHARS - limit)}` : '';
  return `${trimmed.slice(0, MAX_MESSAGE_CHARS)}\n${CUT}${end}`;
}

function formatMessage({ role, content }: ConversationMessage, limit?: number): string {
  const text = truncateConversationHistoryContent(stripNullBytes(content), limit);
  return `${role === 'user' ? 'User' : 'Assistant'}: ${text}`;
}

/** An outline that the author has sent may stand nowhere else. */
function formatBlock(lines: readonly string[], log?: string): string {
  const isCut = lines.some((line) => line.includes(`\n${CUT}`));
  return [
    '## Conversation history (same thread, oldest first)',
    ...(log && isCut ? [REST + log] : []),
    ...lines,
    '---',
    '',
  ].join('\n');
}

/** The agent's own thread keeps no reply that broke off, and no message that never reached it or is the host's. */
export const messagesSinceGoodReply = (
  messages: readonly ConversationMessage[],
): readonly ConversationMessage[] =>
  messages.slice(
    messages.findLastIndex(
      ({ role, runId, failure }) => role === 'assistant' && runId && !failure,
    ) + 1,
  );

/** How much of a conversation the agent is told. A service may refuse what was said in it earlier. */
export type Recollection = 'everything' | 'what was answered' | 'nothing';

/** Refused words stand in a run that failed: in its message, or in the reply as far as it came. */
export function recollect(
  messages: readonly ConversationMessage[],
  recollection: Recollection,
): readonly ConversationMessage[] {
  if (recollection === 'everything') return messages;
  if (recollection === 'nothing') return [];
  const failed = new Set(messages.flatMap(({ failure }) => failure?.runId ?? []));
  return messages.filter(({ runId = '' }) => !failed.has(runId));
}

/** The newest messages of a conversation that fit the budget, for an agent that does not know them. */
export function conversationHistoryBlock(
  messages: readonly ConversationMessage[],
  currentInstruction: string,
  budget = 8000,
  messageLimit?: number,
  log?: string,
): string {
  const last = messages.at(-1);
  // The message of this very run is in the log already.
  const isCurrent = last?.role === 'user' && last.content.trim() === currentInstruction.trim();
  const earlier = isCurrent ? messages.slice(0, -1) : messages;
  const ceiling = Math.floor(budget / CHARS_PER_MESSAGE);
  const lines = earlier
    .slice(-Math.min(MOST_MESSAGES, Math.max(LEAST_MESSAGES, ceiling)))
    .map((message) => formatMessage(message, messageLimit));
  while (lines.length > 0 && formatBlock(lines, log).length > budget) lines.shift();
  return lines.length > 0 ? formatBlock(lines, log) : '';
}
