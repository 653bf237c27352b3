import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { type WalkedEntry, walkDir } from './walkDir';

/** Nobody writes so many bytes of blanks. */
const SURELY_TEXT = 4096;
/** Enough to keep the disk busy. Without a limit, a file that could not be opened would count as empty. */
const FILES_AT_ONCE = 16;

export async function holdsText(path: string): Promise<boolean> {
  try {
    const { size } = await stat(path);
    return size > SURELY_TEXT || (size > 0 && (await readFile(path, 'utf8')).trim() !== '');
  } catch {
    return false;
  }
}

/** Everything below a folder but files without a text: an agent may lay out its files and never fill them. */
export async function walkFilled(
  root: string,
  skipped: ReadonlySet<string>,
): Promise<WalkedEntry[]> {
  const entries = await walkDir(root, skipped);
  const areFilled = await mapWithConcurrency(
    entries,
    FILES_AT_ONCE,
    async ({ path, isFolder }) => isFolder || holdsText(join(root, path)),
  );
  return entries.filter((_, index) => areFilled[index]);
}
