import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type WalkedEntry, walkDir } from './walkDir';

/** Nobody writes so many bytes of blanks. */
const SURELY_TEXT = 4096;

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
  const areFilled = await Promise.all(
    entries.map(({ path, isFolder }) => isFolder || holdsText(join(root, path))),
  );
  return entries.filter((_, index) => areFilled[index]);
}
