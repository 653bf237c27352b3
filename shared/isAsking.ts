import type { RunEvent } from './records/runEvent';

/** The card for whose answers a run waits; it shows its author one at a time. */
function openCard(events: readonly RunEvent[]) {
  const last = events.findLast(({ type }) => type.startsWith('ask-user'));
  return last?.type === 'ask-user' ? last : undefined;
}

/** Whether a run waits for its author. */
export const isAsking = (events: readonly RunEvent[]): boolean => openCard(events) !== undefined;

/** What it waits to hear, for an author who can answer only in a message any more. */
export const openQuestions = (events: readonly RunEvent[]): string =>
  (openCard(events)?.questions ?? [])
    .map(({ question, options }) => [question, ...options.map(({ label }) => `- ${label}`)])
    .map((lines) => lines.join('\n'))
    .join('\n\n');
