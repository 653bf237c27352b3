import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { isRecord, type JsonRecord } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFile } from '../../disk/jsonFiles';
import { brokerFolder } from '../brokers/brokerFolder';

const RUN_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Where a run's reports on the archive wait for the end of its round. */
export const siteInboxFolder = (runId: string): string => join(brokerFolder(runId), 'site');

const inboxFile = (folder: string, runId: string) => join(folder, `${runId}.json`);

/** The calls of the update tool. An older form of the file holds a single one. */
async function readCalls(file: string): Promise<readonly JsonRecord[]> {
  const inbox = await readJsonFile(file);
  if (!isRecord(inbox)) return [];
  return (Array.isArray(inbox.payloads) ? inbox.payloads : [inbox.payload]).filter(isRecord);
}

/**
 * Adds a call to a run's inbox, after `check` has seen it and those that wait there. Calls that come
 * at the same time take turns.
 */
export function recordSiteCall<T>(
  runId: string,
  call: JsonRecord,
  check: (earlier: readonly JsonRecord[]) => Promise<T>,
): Promise<T> {
  const file = inboxFile(siteInboxFolder(runId), runId);
  return inTurn(file, async () => {
    const earlier = await readCalls(file);
    const answer = await check(earlier);
    const payloads = [...earlier, call];
    await writeJsonFile(file, { runId, payloads, createdAt: new Date().toISOString() });
    return answer;
  });
}

/** Takes all calls out of a run's inbox, in their order. */
export async function readProjectSiteInboxPayload(
  folder: string,
  runId: string,
): Promise<readonly JsonRecord[]> {
  if (!RUN_ID.test(runId)) return [];
  const file = inboxFile(folder, runId);
  return inTurn(file, async () => {
    const calls = await readCalls(file);
    await rm(file, { force: true }).catch(() => {});
    return calls;
  });
}
