import { type Dirent, lstatSync, readdirSync, type Stats } from 'node:fs';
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

function lookAt(folder: string, entry: Dirent): Dirent | Stats {
  try {
    return lstatSync(join(folder, entry.name));
  } catch {
    return entry;
  }
}

/**
 * What lies in a folder. Windows calls everything in a cloud folder a link when it lists it, and many
 * authors keep their works there: only a closer look tells.
 */
export const readEntriesSync = (folder: string): FolderEntry[] =>
  readdirSync(folder, { withFileTypes: true }).map((entry) =>
    toEntry(entry.name, entry.isSymbolicLink() ? lookAt(folder, entry) : entry),
  );
