import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { JsonRecord } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';

const POLL_INTERVAL_MS = 100;

/** The two sides of a queue meet in these folders. */
export const requestsFolder = (root: string): string => join(root, 'requests');
export const responsesFolder = (root: string): string => join(root, 'responses');

interface Caller {
  readonly runId: string;
  /** Tells the turns of a run apart. */
  readonly parentRunToken: string;
}

/**
 * Hands a tool's arguments to the broker that watches the queue, and waits for its answer as long as
 * the turn lasts. Fails with the signal's reason when that ends first.
 */
export async function brokerCall(
  root: string,
  caller: Caller,
  args: JsonRecord,
  signal: AbortSignal,
): Promise<unknown> {
  const requestId = randomUUID();
  const request = { ...args, requestId, ...caller };
  await writeJsonFileAtomically(join(requestsFolder(root), `${requestId}.json`), request);
  for (;;) {
    signal.throwIfAborted();
    const answer = await readJsonFile(join(responsesFolder(root), `${requestId}.json`));
    if (answer !== null) return answer;
    await pause(POLL_INTERVAL_MS, undefined, { signal }).catch(() => {});
  }
}
