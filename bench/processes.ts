import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';

const TICKS_A_SECOND = 100;
const WATCHED_MS = 10_000;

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

const fieldOf = (pid: number, file: string, pattern: RegExp): string =>
  pattern.exec(readFileSync(`/proc/${pid}/${file}`, 'utf8'))?.[1] ?? '';

/** What the host and its helpers hold in memory, in megabytes; the browser is not theirs. */
export function hostMemory(root: number): number {
  const program = /^([^\0]*)/;
  const own = fieldOf(root, 'cmdline', program);
  return treeOf(root)
    .filter(({ pid }) => fieldOf(pid, 'cmdline', program) === own)
    .reduce((sum, { pid }) => sum + Number(fieldOf(pid, 'status', /VmRSS:\s*(\d+)/)) / 1024, 0);
}
