import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import type { ThreadMessage } from '../threadMessage';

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

/** Messages before the author's first one belong to no turn. */
export function groupTurns(messages: readonly ThreadMessage[]): ConversationTurn[] {
  const turns: (ConversationTurn & { readonly messages: TurnMessage[] })[] = [];
  messages.forEach((message, messageIndex) => {
    if (message.role === 'user') {
      turns.push({
        id: message.id,
        index: turns.length,
        startedAt: message.createdAt,
        summary: libraryMentionPlainText(message.content) || '空消息',
        messages: [],
      });
    }
    turns.at(-1)?.messages.push({ message, messageIndex });
  });
  return turns;
}

const isSameTurn = (a: ConversationTurn, b: ConversationTurn) =>
  a.index === b.index &&
  a.messages.length === b.messages.length &&
  a.messages.every(({ message }, i) => message === b.messages[i]?.message);

/** Takes over the turns that have not changed, so that they need not be drawn again. */
export const keepSameTurns = (
  before: readonly ConversationTurn[],
  turns: readonly ConversationTurn[],
): readonly ConversationTurn[] =>
  turns.map((turn, index) => {
    const old = before[index];
    return old && isSameTurn(old, turn) ? old : turn;
  });
