import { execFile, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';
import { profileRoot } from './instructions';

const run = promisify(execFile);
const MOST_OUTPUT = 64 * 1024 * 1024;

/** A program of Windows. By its name alone, one would start that lies in the current folder. */
const ofSystem = (name: string): string => `${process.env.SystemRoot}\\System32\\${name}.exe`;

/** Ends a program of Windows with all that it started, without a console window for the author. */
const taskkill = (root: number) =>
  [ofSystem('taskkill'), ['/PID', `${root}`, '/T', '/F'], { windowsHide: true }] as const;

/** A program and all that it started, itself first. */
export async function processTreeOf(root: number): Promise<number[]> {
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid=']);
  const processes = stdout.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const tree = [root];
  for (const parent of tree) {
    for (const [pid, ppid] of processes) if (pid && ppid === parent) tree.push(pid);
  }
  return tree;
}

/** Ends what still runs of these, without asking. */
export function killAll(processes: readonly number[]): void {
  for (const pid of processes) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It ended by itself.
    }
  }
}

/** Ends a program and everything that it started, without asking. */
export async function endProcessTree(root: number): Promise<void> {
  if (process.platform === 'win32') {
    // What goes on is paid for: it ends at least itself.
    await run(...taskkill(root)).catch(() => killAll([root]));
  } else {
    killAll(await processTreeOf(root).catch(() => [root]));
  }
}

/** For a host that ends at once and can wait for nothing: the program ends its commands itself. */
export function endWithHost(root: number): void {
  // There it would end alone, and leave its commands behind.
  if (process.platform === 'win32') {
    if (spawnSync(...taskkill(root)).status !== 0) killAll([root]);
  } else process.kill(root, 'SIGINT');
}

/** Whether a number is still that of the agent program: another one may have it by now. */
export async function isAgentProgram(pid: number): Promise<boolean> {
  const asked =
    process.platform === 'win32'
      ? run(ofSystem('tasklist'), ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH'], {
          windowsHide: true,
        })
      : run('ps', ['-p', `${pid}`, '-o', 'comm=']);
  const { stdout } = await asked.catch(() => ({ stdout: '' }));
  return stdout.includes('codex');
}

/** Commands that lost their agent are known by the home that it gave them, in this folder or below. */
export async function findOrphans(folder = profileRoot()): Promise<number[]> {
  if (process.platform === 'win32') return [];
  const options = process.platform === 'darwin' ? ['-axEww'] : ['axeww'];
  const { stdout } = await run('ps', [...options, '-o', 'pid=,args='], {
    maxBuffer: MOST_OUTPUT,
  }).catch(() => ({ stdout: '' }));
  const home = ` HOME=${folder}`;
  return stdout
    .split('\n')
    .filter((line) => [`${home}/`, `${home} `].some((mark) => `${line} `.includes(mark)))
    .map((line) => Number.parseInt(line, 10));
}
