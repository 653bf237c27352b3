import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import { brokerFolder } from '../../agent/brokers/brokerFolder';
import { readJsonFile, writeJsonFile } from '../../jsonFiles';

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

/** All edits one after the other; of everything else the last call has the say. */
function combineCalls(calls: readonly JsonRecord[]): JsonRecord {
  const edits = calls.flatMap((call) => listOf(call.edits));
  return {
    ...Object.fromEntries(calls.flatMap(Object.entries)),
    ...(edits.length > 0 && { edits }),
  };
}

/**
 * Adds a call to a run's inbox, after `check` has seen it together with those that wait there. Calls
 * that come at the same time take turns.
 */
export function recordSiteCall(
  runId: string,
  call: JsonRecord,
  check: (combined: JsonRecord) => Promise<void>,
): Promise<void> {
  const file = inboxFile(siteInboxFolder(runId), runId);
  return inTurn(file, async () => {
    const payloads = [...(await readCalls(file)), call];
    await check(combineCalls(payloads));
    await writeJsonFile(file, { runId, payloads, createdAt: new Date().toISOString() });
  });
}

/** Takes everything out of a run's inbox, as one JSON text. */
export async function readProjectSiteInboxPayload(
  folder: string,
  runId: string,
): Promise<string | null> {
  if (!RUN_ID.test(runId)) return null;
  const file = inboxFile(folder, runId);
  return inTurn(file, async () => {
    const calls = await readCalls(file);
    await rm(file, { force: true }).catch(() => {});
    return calls.length > 0 ? JSON.stringify(combineCalls(calls)) : null;
  });
}
