import { isActiveDeconstructionPhase } from '../../shared/bookDeconstructionProgress';
import { note } from '../devLog';
import { failInterruptedImports } from './importJobs';
import { bookNames, bookRootPath, inBookTurn } from './library';
import { readProgress } from './progress';
import { readRuns } from './runFiles';
import { heldStatus, keepStatus } from './runStatus';

const INTERRUPTED = { interrupted: true } as const;

/** Runs that were at work when the workbench ended have lost their agents. Answers how many. */
async function recoverActiveRuns(): Promise<number> {
  let count = 0;
  for (const bookName of await bookNames()) {
    const bookRoot = bookRootPath(bookName);
    await inBookTurn(bookName, async () => {
      for (const { status, versionDir } of await readRuns(bookRoot)) {
        // The author may have begun one already.
        if (!isActiveDeconstructionPhase(status.phase) || heldStatus(status.runId)) continue;
        const { interrupted, ...known } = status;
        // The last steps may have found nobody to write them down, or a full disk.
        const { scanned } = await readProgress(bookRoot, versionDir);
        const end = scanned.stage === 'done' ? { phase: 'completed' as const } : INTERRUPTED;
        await keepStatus({ ...known, ...scanned, ...end, bookRoot });
        count++;
      }
    });
  }
  return count;
}

/** Tells of everything that the last end of the workbench has cut off. */
export async function recoverBooks(): Promise<void> {
  await failInterruptedImports();
  const recoveredCount = await recoverActiveRuns();
  note({
    scope: 'book-deconstruction',
    message: '启动拆书崩溃恢复扫描',
    data: { recoveredCount },
  });
}
