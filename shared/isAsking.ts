import type { RunEvent } from './records/runEvent';

/** Whether a run waits for its author's answers; it shows them one card at a time. */
export const isAsking = (events: readonly RunEvent[]): boolean =>
  events.findLast(({ type }) => type.startsWith('ask-user'))?.type === 'ask-user';
