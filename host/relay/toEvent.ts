import type { JsonRecord } from '../../shared/jsonValues';

/** One event as the agent program reads it. */
export const toEvent = (type: string, fields: JsonRecord): string =>
  `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
