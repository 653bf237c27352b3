import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { desktop } from '../../desktop/port';
import type { Job, Tasks } from './tasks';

const THREADS = Math.max(1, Math.min(4, availableParallelism() - 1));
const FILES_A_PART = 64;

/** Threads stay for the next task: starting them takes longer than reading a work. */
const idle: Worker[] = [];

const startThread = (): Worker =>
  new Worker(join(desktop.app.getAppPath(), 'out', 'host', 'workspace', 'threads', 'tasks.mjs'));

export async function inThread<T extends keyof Tasks>(
  task: T,
  ...args: Parameters<Tasks[T]>
): Promise<ReturnType<Tasks[T]>> {
  const thread = idle.pop() ?? startThread();
  thread.ref();
  thread.postMessage({ task, args } satisfies Job);
  // A task that fails ends its thread; the next one starts another.
  const [answer] = await once(thread, 'message');
  thread.unref();
  idle.push(thread);
  return answer;
}

/** Spreads the paths over the threads; the answers stand in the order of the paths. */
export async function inThreads<T>(
  paths: readonly string[],
  work: (part: readonly string[]) => Promise<readonly T[]>,
): Promise<T[]> {
  const parts = Array.from({ length: Math.ceil(paths.length / FILES_A_PART) }, (_, part) =>
    paths.slice(part * FILES_A_PART, (part + 1) * FILES_A_PART),
  );
  return (await mapWithConcurrency(parts, THREADS, work)).flat();
}
