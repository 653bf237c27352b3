import { type Dirent, lstatSync, readdirSync, type Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { excludedProjectDirectoryNames } from '../constants';

/** A real link is neither file nor folder. */
export interface FolderEntry {
  readonly name: string;
  readonly isFile: boolean;
  readonly isFolder: boolean;
}

/** Whether a reading of the whole work looks into folders of this name. */
export const mayHoldDocuments = (folder: string): boolean =>
  folder === '.inkloom' || (!folder.startsWith('.') && !excludedProjectDirectoryNames.has(folder));

const toEntry = (name: string, type: Dirent | Stats): FolderEntry => ({
  name,
  isFile: type.isFile(),
  isFolder: type.isDirectory(),
});

/**
 * What lies in a folder. Windows calls everything in a cloud folder a link when it lists it, and many
 * authors keep their works there: only a closer look tells.
 */
export async function readEntries(folder: string): Promise<FolderEntry[]> {
  const listed = await readdir(folder, { withFileTypes: true });
  const hasLinks = listed.some((entry) => entry.isSymbolicLink());
  if (!hasLinks) return listed.map((entry) => toEntry(entry.name, entry));
  return Promise.all(
    listed.map(async (entry) => {
      if (!entry.isSymbolicLink()) return toEntry(entry.name, entry);
      return toEntry(entry.name, await lstat(join(folder, entry.name)).catch(() => entry));
    }),
  );
}

function lookAt(folder: string, entry: Dirent): Dirent | Stats {
  try {
    return lstatSync(join(folder, entry.name));
  } catch {
    return entry;
  }
}

/** The same, for threads that nobody waits for. */
export const readEntriesSync = (folder: string): FolderEntry[] =>
  readdirSync(folder, { withFileTypes: true }).map((entry) =>
    toEntry(entry.name, entry.isSymbolicLink() ? lookAt(folder, entry) : entry),
  );
