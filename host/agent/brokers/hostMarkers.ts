import { readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isRecord, textOf } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFile } from '../../disk/jsonFiles';
import { requestsFolder, responsesFolder } from './fileQueue';

const HOST_MARKER_HEARTBEAT_MS = 20_000;
const HOST_MARKER_TTL_MS = 90_000;
const RESPONSE_SWEEP_AGE_MS = 300_000;

type Log = (message: string, data: object) => void;

export const hostsFolder = (root: string): string => join(root, 'hosts');

export const removeFile = (path: string): Promise<void> =>
  rm(path, { force: true }).catch(() => {});

/** The queue's files, without those that are still being written. */
export const listJson = async (folder: string): Promise<string[]> =>
  (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.json'));

export async function ownerOf(requestPath: string): Promise<string | undefined> {
  const request = await readJsonFile(requestPath);
  return isRecord(request) ? textOf(request.runId) : undefined;
}

async function isOlderThan(age: number, path: string): Promise<boolean> {
  const file = await stat(path).catch(() => undefined);
  return file !== undefined && Date.now() - file.mtimeMs > age;
}

/** Shows the brokers of other runs that this run's one is alive. Answers how to take that back. */
export async function keepHostMarker(root: string, runId: string): Promise<() => Promise<void>> {
  const path = join(hostsFolder(root), `${runId}.json`);
  const write = () =>
    writeJsonFile(path, { runId, startedAt: new Date().toISOString() }).catch(() => {});
  await write();
  const heartbeat = setInterval(write, HOST_MARKER_HEARTBEAT_MS).unref();
  return async () => {
    clearInterval(heartbeat);
    await removeFile(path);
  };
}

/** Clears what brokers that died have left in the queue. */
export async function sweepQueue(root: string, runId: string, log: Log): Promise<void> {
  const alive = new Set([runId]);
  for (const name of await listJson(hostsFolder(root))) {
    const path = join(hostsFolder(root), name);
    const host = basename(name, '.json');
    if (host === runId || !(await isOlderThan(HOST_MARKER_TTL_MS, path))) {
      alive.add(host);
      continue;
    }
    await removeFile(path);
    log('host.marker.swept', { runId: host });
  }
  for (const name of await listJson(requestsFolder(root))) {
    const path = join(requestsFolder(root), name);
    const owner = await ownerOf(path);
    if (owner && alive.has(owner)) continue;
    await removeFile(path);
    log('request.swept', { file: name, owner: owner ?? 'unknown' });
  }
  for (const name of await listJson(responsesFolder(root))) {
    const path = join(responsesFolder(root), name);
    if (!(await isOlderThan(RESPONSE_SWEEP_AGE_MS, path))) continue;
    await removeFile(path);
    log('response.swept', { file: name });
  }
}
