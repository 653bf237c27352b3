import { analysedFiles, completedRuns } from '../../shared/analysedFiles';
import type { BookLedger } from '../../shared/records/bookLedger';
import { currentLedger } from './ledger';
import { bookRootPath } from './library';
import { reachableFile } from './reachableFile';
import { runsAtWork } from './runStatus';
import { holdTheSame } from './sourceCopies';

/** The page finds the number in this sentence. */
const analysed = (count: number) =>
  new Error(
    `这本书已经有 ${count} 次拆解成品。重新分章会改变章号，老成品的锚点会对不上，请先删掉已有拆解记录；下次上传 TXT 时也可以先清洗再拆。`,
  );

/** The agent reads the chapters while it works. */
function refuseDuringRun({ bookName }: BookLedger): void {
  const bookRoot = bookRootPath(bookName);
  if (runsAtWork().some((run) => run.bookRoot === bookRoot)) {
    throw new Error('这本书正在拆解，请等它结束或先停止，再更改原文。');
  }
}

/** Refuses what would give analysed chapters other numbers, and whatever comes in the way of a run. */
export function checkMayRenumber(ledger: BookLedger): void {
  refuseDuringRun(ledger);
  const { length } = completedRuns(ledger);
  if (length > 0) throw analysed(length);
}

/** Whether an upload begins with all files up to the last chapter that was analysed. */
async function keepsPlaces(ledger: BookLedger, filePaths: readonly string[]): Promise<boolean> {
  const needed = analysedFiles(ledger).map(({ filePath = '' }) => filePath);
  let found = 0;
  for (const path of filePaths) {
    const expected = needed[found];
    if (expected === undefined) break;
    // A file that cannot be read is no other text.
    await reachableFile(path);
    if (await holdTheSame(path, expected)) found++;
    // The splitter passes over a file that came before.
    else if (!needed.slice(0, found).includes(path)) return false;
  }
  return found === needed.length;
}

/** New volumes may come behind the old ones at any time; everything else is as good as a new split. */
export async function checkUpload(bookName: string, filePaths: readonly string[]): Promise<void> {
  const ledger = await currentLedger(bookName);
  if (!ledger) return;
  refuseDuringRun(ledger);
  if (!(await keepsPlaces(ledger, filePaths))) throw analysed(completedRuns(ledger).length);
}
