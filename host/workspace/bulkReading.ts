import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { mapWithConcurrency } from '../../shared/concurrency';
import type { ProjectSearchHit } from '../../shared/records/file';
import { desktop } from '../desktop/port';
import type { BulkAnswer, BulkJob, FileDigest } from './bulkReader';

const THREADS = Math.max(1, Math.min(4, availableParallelism() - 1));
const FILES_A_JOB = 64;

/** Threads stay for the next job: starting them takes longer than reading a work. */
const idle: Worker[] = [];

const startThread = (): Worker =>
  new Worker(join(desktop.app.getAppPath(), 'out', 'host', 'workspace', 'bulkReader.mjs'));

async function inThread<J extends BulkJob>(job: J): Promise<BulkAnswer<J>> {
  const thread = idle.pop() ?? startThread();
  thread.ref();
  thread.postMessage(job);
  const [answer] = await once(thread, 'message');
  thread.unref();
  idle.push(thread);
  return answer;
}

const partsOf = (paths: readonly string[]): (readonly string[])[] =>
  Array.from({ length: Math.ceil(paths.length / FILES_A_JOB) }, (_, part) =>
    paths.slice(part * FILES_A_JOB, (part + 1) * FILES_A_JOB),
  );

/** Files that cannot be read have none. One that is still as `known` comes without its text. */
export async function digestFiles(
  folder: string,
  paths: readonly string[],
  known: ReadonlyMap<string, FileDigest>,
): Promise<(FileDigest | undefined)[]> {
  const parts = await mapWithConcurrency(partsOf(paths), THREADS, (part) =>
    inThread({
      kind: 'digest',
      folder,
      paths: part,
      known: part.map((path) => known.get(path)?.hash),
    }),
  );
  return parts.flat();
}

/** The first lines that hold the query, in the order of the paths. */
export async function searchFiles(
  folder: string,
  paths: readonly string[],
  query: string,
  most: number,
): Promise<ProjectSearchHit[]> {
  let found = 0;
  const parts = await mapWithConcurrency(partsOf(paths), THREADS, async (part) => {
    // Parts begin in order, so what was found by now stands before this one.
    if (found >= most) return [];
    const hits = await inThread({ kind: 'search', folder, paths: part, query });
    found += hits.length;
    return hits;
  });
  return parts.flat().slice(0, most);
}
