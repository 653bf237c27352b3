import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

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
    await run('taskkill', ['/PID', `${root}`, '/T', '/F']).catch(() => {});
  } else {
    killAll(await processTreeOf(root).catch(() => [root]));
  }
}
