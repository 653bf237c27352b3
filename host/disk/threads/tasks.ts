import { parentPort, workerData } from 'node:worker_threads';
import { hostBuild } from './build';
import { digestFiles, listCompared, listFoldersCompared } from './digests';
import { listFolder, listFolders, listTree } from './listing';
import { listSearched, searchFiles } from './search';
import { handedOver } from './textKeeper';
import { describeFiles, readBytes, walk } from './walk';

// Runs in threads of its own: thousands of chapters are listed, read and compared here while the host
// goes on serving the windows. Nobody else waits for these threads, so their code reads without
// waiting, which is the fastest way.
const tasks = {
  describeFiles,
  digestFiles,
  listCompared,
  listFolder,
  listFolders,
  listFoldersCompared,
  listSearched,
  listTree,
  readBytes,
  searchFiles,
  walk,
};

export type Tasks = typeof tasks;

export interface Job {
  readonly task: keyof Tasks;
  readonly args: readonly unknown[];
}

export type Answer =
  { readonly value: unknown } | { readonly error: string; readonly code: string | undefined };

function answer({ task, args }: Job): Answer {
  const run = tasks[task] as (...given: readonly unknown[]) => unknown;
  try {
    return { value: run(...args) };
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException;
    return { error: message, code };
  }
}

// A host that was started before the last build would misread the answers, and then write what it read.
if (workerData && workerData !== hostBuild) {
  throw new Error('工作台的程序文件已经更换，请重新启动工作台。');
}

parentPort?.on('message', (job: Job) => parentPort?.postMessage(answer(job), handedOver.splice(0)));
