import { execFile } from 'node:child_process';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { isRecord } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFile } from '../../jsonFiles';
import { brokerFolder, brokersFolder } from '../brokers/brokerFolder';
import { profileRoot } from '../codex/instructions';
import { endProcessTree, endWithHost, killAll } from '../codex/processTree';

const execute = promisify(execFile);
const MOST_OUTPUT = 64 * 1024 * 1024;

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
  await rm(brokerFolder(runId), { recursive: true, force: true }).catch(() => {});
}

/** Another program may have the number by now. */
async function isAgentProgram(pid: number): Promise<boolean> {
  const [tool, args] =
    process.platform === 'win32'
      ? ['tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']]
      : ['ps', ['-p', `${pid}`, '-o', 'comm=']];
  const { stdout } = await execute(tool as string, args as string[], { windowsHide: true }).catch(
    () => ({ stdout: '' }),
  );
  return stdout.includes('codex');
}

/** Commands that lost their agent are known by the home that it gave them. */
async function findOrphans(): Promise<number[]> {
  if (process.platform === 'win32') return [];
  const options = process.platform === 'darwin' ? ['-axEww'] : ['axeww'];
  const { stdout } = await execute('ps', [...options, '-o', 'pid=,args='], {
    maxBuffer: MOST_OUTPUT,
  }).catch(() => ({ stdout: '' }));
  const home = ` HOME=${profileRoot()}/`;
  return stdout
    .split('\n')
    .filter((line) => line.includes(home))
    .map((line) => Number.parseInt(line, 10));
}

async function endAll(): Promise<void> {
  const runIds = await readdir(brokersFolder()).catch(() => []);
  if (runIds.length === 0) return;
  for (const runId of runIds) {
    const record = await readJsonFile(processFile(runId));
    const pid = isRecord(record) ? Number(record.pid) : 0;
    if (pid > 0 && (await isAgentProgram(pid))) await endProcessTree(pid);
  }
  killAll(await findOrphans());
  await rm(brokersFolder(), { recursive: true, force: true }).catch(() => {});
}

let ended: Promise<void> | undefined;

/**
 * Ends, once, what an earlier host left at work when it was killed. Otherwise it would write into a
 * work while its author believes that the run has stopped.
 */
export const endLeftoverAgents = (): Promise<void> => (ended ??= endAll());
