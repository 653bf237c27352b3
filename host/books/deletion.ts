import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { activeAgentRuns } from '../agent/activeRuns';
import { removeFolder } from '../disk/onceReleased';
import { cancelDeconstruction } from './cancelRun';
import { removeBookImportJobs } from './importJobs';
import { rebuildLedger } from './ledger';
import { bookRootPath, inBookTurn, isFolderName } from './library';
import { readRuns, runDirOf } from './runFiles';
import { heldRuns, runsAtWork } from './runStatus';

const remove = (folder: string): Promise<boolean> =>
  removeFolder(folder).then(
    () => true,
    () => false,
  );

const WAIT_MS = 50;

const hasAgents = (runId: string): boolean =>
  [...activeAgentRuns.values()].some((run) => run.runId === runId || run.parentRunId === runId);

/**
 * An agent that is still ending would make its folder anew, also one that was stopped a moment ago: waits
 * until it has gone, with its helpers.
 */
async function endRun(runId: string): Promise<void> {
  if (runsAtWork().some((run) => run.runId === runId)) await cancelDeconstruction(runId);
  while (hasAgents(runId)) await pause(WAIT_MS);
}

/** Takes a book out of the library with all its results. */
export async function deleteBook(bookName: string): Promise<boolean> {
  if (!isFolderName(bookName)) return false;
  const bookRoot = bookRootPath(bookName);
  for (const run of heldRuns()) if (run.bookRoot === bookRoot) await endRun(run.runId);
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
  await endRun(runId);
  return inBookTurn(bookName, async () => {
    // While its record is there, the run stays listed and can be deleted again.
    for (const folder of [...(await ownResults(bookRoot, runId)), runDirOf(bookRoot, runId)]) {
      if (!(await remove(folder))) return false;
    }
    await rebuildLedger(bookName).catch(() => {});
    return true;
  });
}
