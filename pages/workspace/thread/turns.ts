import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import type { ThreadMessage } from '../../stores/messages/threadMessage';

/** One message of the author with everything that was said up to the next one. */
export interface ConversationTurn {
  readonly id: string;
  readonly index: number;
  readonly startedAt: string;
  readonly summary: string;
  readonly messages: readonly TurnMessage[];
}

export interface TurnMessage {
  readonly message: ThreadMessage;
  /** Its place in the whole conversation. */
  readonly messageIndex: number;
}

const isSame = (old: readonly TurnMessage[], messages: readonly TurnMessage[]) =>
  old.length === messages.length &&
  old.every(({ message }, index) => message === messages[index]?.message);

/**
 * Messages before the author's first one belong to no turn. Turns from before that have not changed
 * are taken over, so that a growing reply costs only its own turn.
 */
export function groupTurns(
  messages: readonly ThreadMessage[],
  before: readonly ConversationTurn[] = [],
): readonly ConversationTurn[] {
  const groups: { readonly question: ThreadMessage; readonly messages: TurnMessage[] }[] = [];
  messages.forEach((message, messageIndex) => {
    if (message.role === 'user') groups.push({ question: message, messages: [] });
    groups.at(-1)?.messages.push({ message, messageIndex });
  });
  return groups.map(({ question, messages }, index) => {
    const old = before[index];
    if (old && isSame(old.messages, messages)) return old;
    return {
      id: question.id,
      index,
      startedAt: question.createdAt,
      summary: libraryMentionPlainText(question.content) || question.content.trim() || '空消息',
      messages,
    };
  });
}
