import { createHash } from 'node:crypto';

/** Enough to tell whether somebody still says the same. */
export const digestOf = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64url').slice(0, 12);
