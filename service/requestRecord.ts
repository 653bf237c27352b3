import type { Context } from 'hono';
import { isRecord, type JsonRecord } from '../shared/jsonValues';

/** What a request brings along; a body that is no record counts as an empty one. */
export async function readRecord(c: Context): Promise<JsonRecord> {
  const body: unknown = await c.req.json();
  return isRecord(body) ? body : {};
}
