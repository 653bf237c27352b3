import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

export interface WalkedEntry {
  readonly name: string;
  /** Relative to where the walk began, with "/" between the folders on every system. */
  readonly path: string;
  readonly isFolder: boolean;
}

/**
 * Everything below a folder but what lies in folders of the names to skip. Links are passed over, and so
 * is a folder that the agent has just removed.
 */
export async function walkDir(
  root: string,
  skipped: ReadonlySet<string> = new Set(),
): Promise<WalkedEntry[]> {
  const found: WalkedEntry[] = [];
  const waiting = [''];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const isFolder = entry.isDirectory();
      if (!isFolder && !entry.isFile()) continue;
      if (isFolder && skipped.has(entry.name)) continue;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      found.push({ name: entry.name, path, isFolder });
      if (isFolder) waiting.push(path);
    }
  }
  return found;
}
