import type { RunEvent } from './records/runEvent';

/** Whether a run waits for its author's answers; it shows them one card at a time. */
export const isAsking = (events: readonly RunEvent[]): boolean =>
  events.findLast(({ type }) => type.startsWith('ask-user'))?.type === 'ask-user';

/** What it waits to hear, for an author who can answer only in a message any more. */
export function openQuestions(events: readonly RunEvent[]): string {
  const card = events.findLast(({ type }) => type.startsWith('ask-user'));
  const questions = (card?.type === 'ask-user' && card.questions) || [];
  return questions
    .map(({ question, options }) => [question, ...options.map(({ label }) => `- ${label}`)])
    .map((lines) => lines.join('\n'))
    .join('\n\n');
}
