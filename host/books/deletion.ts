import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { activeAgentRuns } from '../agent/activeRuns';
import { cancelDeconstruction } from './cancelRun';
import { removeBookImportJobs } from './importJobs';
import { rebuildLedger } from './ledger';
import { bookRootPath, inBookTurn, isFolderName } from './library';
import { readRuns, runDirOf } from './runFiles';
import { runsAtWork } from './runStatus';

const remove = (folder: string): Promise<boolean> =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 }).then(
    () => true,
    () => false,
  );

const WAIT_MS = 50;

/** An agent that is still ending would make its folder anew: waits until it has gone, with its helpers. */
async function endRun(runId: string): Promise<void> {
  await cancelDeconstruction(runId);
  const isThere = () =>
    [...activeAgentRuns.values()].some((run) => run.runId === runId || run.parentRunId === runId);
  while (isThere()) await pause(WAIT_MS);
}

/** Takes a book out of the library with all its results. */
export async function deleteBook(bookName: string): Promise<boolean> {
  if (!isFolderName(bookName)) return false;
  const bookRoot = bookRootPath(bookName);
  for (const run of runsAtWork()) if (run.bookRoot === bookRoot) await endRun(run.runId);
  return inBookTurn(bookName, async () => {
    // Its jobs go after it: while anything of the book is left, it stays on the shelf.
    if (!(await remove(bookRoot))) return false;
    await removeBookImportJobs(bookName);
    return true;
  });
}

/** The folder of a run's results, unless another run has a claim to it. */
async function ownResults(bookRoot: string, runId: string): Promise<string[]> {
  const runs = await readRuns(bookRoot);
  const own = runs.find(({ status }) => status.runId === runId);
  if (!own?.versionDir) return [];
  const isShared = runs.some((run) => run !== own && run.config?.taskId === own.config?.taskId);
  return isShared ? [] : [join(bookRoot, own.versionDir)];
}

/** Takes a run out of its book, with its results. */
export async function deleteDeconstruction(bookName: string, runId: string): Promise<boolean> {
  if (!isFolderName(bookName) || !isFolderName(runId)) return false;
  const bookRoot = bookRootPath(bookName);
  if (runsAtWork().some((run) => run.runId === runId)) await endRun(runId);
  return inBookTurn(bookName, async () => {
    // While its record is there, the run stays listed and can be deleted again.
    for (const folder of [...(await ownResults(bookRoot, runId)), runDirOf(bookRoot, runId)]) {
      if (!(await remove(folder))) return false;
    }
    await rebuildLedger(bookName).catch(() => {});
    return true;
  });
}
