import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { WebSocket } from 'undici';
import { until, type Workbench } from '../e2e/workbench';

const TICKS_A_SECOND = 100;
const WATCHED_MS = 10_000;
/** Freed memory goes back to the system a moment later. */
const CLEARED_MS = 2000;

interface Process {
  readonly pid: number;
  readonly parent: number;
  /** Of the processor, in seconds. */
  readonly time: number;
}

function readProcess(pid: number): Process | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The program's name may hold blanks; what follows it does not.
    const fields = stat
      .slice(stat.lastIndexOf(')') + 2)
      .split(' ')
      .map(Number);
    const [user = 0, system = 0] = fields.slice(11);
    return { pid, parent: fields[1] ?? 0, time: (user + system) / TICKS_A_SECOND };
  } catch {
    return undefined;
  }
}

/** A process and all below it. */
function treeOf(root: number): Process[] {
  const all = readdirSync('/proc')
    .map(Number)
    .filter(Boolean)
    .flatMap((pid) => readProcess(pid) ?? []);
  const tree = all.filter(({ pid }) => pid === root);
  for (const { pid } of tree) tree.push(...all.filter(({ parent }) => parent === pid));
  return tree;
}

const timeOfTree = (root: number): number => treeOf(root).reduce((sum, { time }) => sum + time, 0);

/** How much of a core a process and all below it use, in percent. */
export async function restingShare(root: number): Promise<number> {
  const begin = performance.now();
  const before = timeOfTree(root);
  await pause(WATCHED_MS);
  return (100_000 * (timeOfTree(root) - before)) / (performance.now() - begin);
}

const kilobytes = (pid: number, file: string, field: string): number =>
  Number(
    new RegExp(`^${field}:\\s*(\\d+)`, 'm').exec(readFileSync(`/proc/${pid}/${file}`, 'utf8'))?.[1],
  );

/** For a host that gives back at once what it frees: else it keeps up to twice the largest piece that it ever had. */
export const GIVES_BACK = { MALLOC_TRIM_THRESHOLD_: '131072' };

/**
 * Has the host clear its memory, as debugging tools can. Else a measurement of it would tell how much room
 * there happens to be for what is needed for a moment only.
 */
export async function clearMemory({ process: host, output }: Workbench): Promise<void> {
  host.kill('SIGUSR1');
  const tools = new WebSocket(await until('the debugger', () => /ws:\S+/.exec(output())?.[0]));
  await once(tools, 'open');
  tools.send(JSON.stringify({ id: 1, method: 'HeapProfiler.collectGarbage' }));
  await once(tools, 'message');
  tools.close();
  await pause(CLEARED_MS);
}

/** What the host holds in memory, and what its helpers add to that, in megabytes. */
export function hostMemory(root: number): number {
  const helpers = treeOf(root).filter(({ pid }) =>
    readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('/out/host/'),
  );
  const added = helpers.reduce((sum, { pid }) => sum + kilobytes(pid, 'smaps_rollup', 'Pss'), 0);
  return (kilobytes(root, 'status', 'VmRSS') + added) / 1024;
}
