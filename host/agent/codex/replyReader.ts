import { keepGoalRoundBlock } from '../goals/goalRound';
import { textForAuthor } from '../textForAuthor';
import type { ThreadEvent } from './codexProgram';

/**
 * Puts the reply of a turn together from the events of the agent program. It is what was said last. But
 * many models write what they were asked for beside the call of a tool, such as the one that reports on
 * the work, and have then only that left to say: a text more than twice as long stands before it, and is
 * no draft of it. What was said before the agent worked on files lies in them, or was about them.
 */
export function createReplyReader() {
  let reply = '';
  let saidSinceWork = '';
  return {
    hear(event: ThreadEvent): void {
      if (event.type !== 'item.completed') return;
      const { item } = event;
      if (item.type === 'command_execution' || item.type === 'file_change') saidSinceWork = '';
      if (item.type !== 'agent_message') return;
      const before = textForAuthor(saidSinceWork).trimEnd();
      const isAfterword = before.length > 2 * textForAuthor(item.text).trim().length;
      reply = isAfterword
        ? `${before}\n\n${keepGoalRoundBlock(item.text, saidSinceWork)}`
        : item.text;
      saidSinceWork = reply;
    },
    reply: () => reply,
  };
}
