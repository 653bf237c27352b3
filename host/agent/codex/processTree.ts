import { execFile, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);
/** Ends a program of Windows with all that it started, without a console window for the author. */
const taskkill = (root: number) =>
  ['taskkill', ['/PID', `${root}`, '/T', '/F'], { windowsHide: true }] as const;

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
    await run(...taskkill(root)).catch(() => {});
  } else {
    killAll(await processTreeOf(root).catch(() => [root]));
  }
}

/** For a host that ends at once and can wait for nothing: the program ends its commands itself. */
export function endWithHost(root: number): void {
  // There it would end alone, and leave its commands behind.
  if (process.platform === 'win32') spawnSync(...taskkill(root));
  else process.kill(root, 'SIGINT');
}
