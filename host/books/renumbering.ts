import { listOf } from '../../shared/jsonValues';
import { type Renumbering, rangesNow } from '../../shared/renumbering';
import { RENUMBERINGS_FILE } from './library';
import { readPackageFile } from './sourcePackage';
import { chapterNo } from './versionDirs';

/** A new split may find more chapters than the one before, or have them in another order. */
export async function readRenumberings(bookRoot: string): Promise<readonly Renumbering[]> {
  const { renumberings } = await readPackageFile(bookRoot, RENUMBERINGS_FILE);
  return listOf(renumberings).map((rows) =>
    listOf(rows).map((row) => {
      const [from = 0, to = 0, former = 0] = listOf(row).map(Number);
      return { from, to, former };
    }),
  );
}

/** How notes on a book name its chapters: ch031, and ch031-060. */
const ANCHOR = /\bch(\d+)(?:(\s*[-–~—]\s*)(\d+))?/gi;

/** Notes on chapters, with the numbers that those have now. */
export function renumbered(text: string, since: readonly Renumbering[]): string {
  if (since.length === 0) return text;
  const now = (number: string) => rangesNow({ from: Number(number), to: Number(number) }, since);
  return text.replace(ANCHOR, (anchor, first: string, dash?: string, last?: string) => {
    const [start, end] = [now(first)[0], last && now(last).at(-1)];
    if (!start) return anchor;
    return `ch${chapterNo(start.from)}${end ? `${dash}${chapterNo(end.to)}` : ''}`;
  });
}
