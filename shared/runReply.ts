import type { ConversationMessage } from './records/conversation';

/**
 * Whether a message is the one that ends a run. The rounds of a goal are stored under their run as well,
 * while it goes on: only the last reply brings the run's steps, or tells why there is none.
 */
export const endsRun = (
  { role, runId, events, failure }: ConversationMessage,
  endedRunId: string,
): boolean => role === 'assistant' && runId === endedRunId && (events ?? failure) !== undefined;
