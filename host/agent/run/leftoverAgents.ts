import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFile } from '../../disk/jsonFiles';
import { removeFolder } from '../../disk/onceReleased';
import { brokerFolder, brokersFolder } from '../brokers/brokerFolder';
import {
  endProcessTree,
  endWithHost,
  findOrphans,
  isAgentProgram,
  killAll,
} from '../codex/processes';

const processFile = (runId: string) => join(brokerFolder(runId), 'process.json');

/** The agent programs at work now, by run. */
const running = new Map<string, number>();

function askAllToEnd(): void {
  for (const pid of running.values()) {
    try {
      endWithHost(pid);
    } catch {
      // It has ended by itself.
    }
  }
}

/** Remembers the agent program of a run. It outlives a host that ends without it. */
export async function rememberAgentProcess(runId: string, pid: number): Promise<void> {
  if (running.size === 0) process.once('exit', askAllToEnd);
  running.set(runId, pid);
  // A full disk is no reason to stop the agent.
  await writeJsonFile(processFile(runId), { pid }).catch(() => {});
}

export async function forgetRun(runId: string): Promise<void> {
  running.delete(runId);
  if (running.size === 0) process.off('exit', askAllToEnd);
  await removeFolder(brokerFolder(runId)).catch(() => {});
}

async function endAll(): Promise<void> {
  const runIds = await readdir(brokersFolder()).catch(() => []);
  for (const runId of runIds) {
    const record = await readJsonFile(processFile(runId));
    const pid = isRecord(record) ? Number(record.pid) : 0;
    if (pid > 0 && (await isAgentProgram(pid))) await endProcessTree(pid);
  }
  killAll(await findOrphans());
  await removeFolder(brokersFolder()).catch(() => {});
}

let ended: Promise<void> | undefined;

/**
 * Ends, once, what an earlier host left at work when it was killed. Otherwise it would write into a
 * work while its author believes that the run has stopped.
 */
export const endLeftoverAgents = (): Promise<void> => (ended ??= endAll());
