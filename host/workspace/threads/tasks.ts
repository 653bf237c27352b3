import { parentPort } from 'node:worker_threads';
import { digestFiles, listCompared } from './digests';
import { listFolder, listTree } from './listing';
import { listSearched, searchFiles } from './search';

// Runs in threads of its own: thousands of chapters are listed, read and compared here while the host
// goes on serving the windows. Nobody else waits for these threads, so their code reads without
// waiting, which is the fastest way.
const tasks = { digestFiles, listCompared, listFolder, listSearched, listTree, searchFiles };

export type Tasks = typeof tasks;

export interface Job {
  readonly task: keyof Tasks;
  readonly args: readonly unknown[];
}

parentPort?.on('message', ({ task, args }: Job) => {
  const run = tasks[task] as (...given: readonly unknown[]) => unknown;
  parentPort?.postMessage(run(...args));
});
