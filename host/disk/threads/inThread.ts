import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { desktop } from '../../desktop/port';
import { unlessSilent } from '../reachFolder';
import { hostBuild } from './build';
import type { Answer, Job, Tasks } from './tasks';
import { createTurns } from './turns';

const THREADS_A_WORK = Math.max(1, Math.min(6, availableParallelism() - 1));
/** Many small answers cost more than the reading; few large ones leave threads without work. */
const filesAPart = (count: number): number =>
  Math.min(512, Math.max(64, Math.ceil(count / (4 * THREADS_A_WORK))));

/** One thread more than a work may take: whoever asks for another work need not wait for it. */
const inTurns = createTurns({
  all: THREADS_A_WORK + 1,
  ofOneFolder: THREADS_A_WORK,
  lateMs: 5000,
});

/** Starting a thread takes longer than reading a work, but each holds on to its memory. */
const REST_MS = 10_000;

interface Thread {
  readonly worker: Worker;
  rest?: NodeJS.Timeout;
}
const resting: Thread[] = [];

const startThread = (): Thread => ({
  worker: new Worker(
    join(desktop.app.getAppPath(), 'out', 'host', 'disk', 'threads', 'tasks.mjs'),
    { workerData: hostBuild, resourceLimits: { maxYoungGenerationSizeMb: 3 } },
  ),
});

async function run(job: Job): Promise<unknown> {
  const thread = resting.pop() ?? startThread();
  const { worker } = thread;
  clearTimeout(thread.rest);
  worker.ref();
  worker.postMessage(job);
  const [answer] = (await once(worker, 'message')) as [Answer];
  worker.unref();
  resting.push(thread);
  thread.rest = setTimeout(() => {
    resting.splice(resting.indexOf(thread), 1);
    void worker.terminate();
  }, REST_MS).unref();
  if ('error' in answer) throw Object.assign(new Error(answer.error), { code: answer.code });
  return answer.value;
}

/** Each task reads below the folder that it is given first. */
export function inThread<T extends keyof Tasks>(
  task: T,
  ...args: Parameters<Tasks[T]>
): Promise<ReturnType<Tasks[T]>> {
  const [folder] = args;
  const read = () => inTurns(folder, () => run({ task, args }));
  return unlessSilent(folder, read) as Promise<ReturnType<Tasks[T]>>;
}

/** Spreads the paths over the threads; the answers stand in the order of the paths. */
export async function inThreads<T>(
  paths: readonly string[],
  work: (part: readonly string[]) => Promise<readonly T[]>,
): Promise<T[]> {
  const size = filesAPart(paths.length);
  const parts = Array.from({ length: Math.ceil(paths.length / size) }, (_, part) =>
    paths.slice(part * size, (part + 1) * size),
  );
  return (await mapWithConcurrency(parts, THREADS_A_WORK, work)).flat();
}
