import { hash } from 'node:crypto';
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { FolderListing, ProjectFileEntry } from '../../../shared/records/file';
import { byCodeUnits, inNameOrder } from '../../../shared/sorting';
import { excludedProjectDirectoryNames } from '../../constants';
import { isUnfinishedDocument } from '../documents';
import { isMissing } from '../existence';
import { type FolderEntry, readEntriesSync } from '../folderEntries';

type Entries = ProjectFileEntry[];

/** Far longer than a save takes, on the slowest disk. */
const ABANDONED_AFTER_MS = 60_000;

/** A copy that a crash in the middle of a save left beside the manuscript. */
function removeIfAbandoned(path: string): void {
  try {
    if (Date.now() - statSync(path).mtimeMs > ABANDONED_AFTER_MS) rmSync(path);
  } catch {
    // It has been moved into its place meanwhile, or the disk is read-only.
  }
}

export function readShown(folder: string, includeHidden: boolean): FolderEntry[] {
  const entries = readEntriesSync(folder);
  const unfinished = entries.filter(({ name }) => isUnfinishedDocument(name));
  for (const { name } of unfinished) removeIfAbandoned(join(folder, name));
  return entries.filter(
    (entry) => (includeHidden || !entry.name.startsWith('.')) && !unfinished.includes(entry),
  );
}

/** None for a dangling link, or a file that has just gone: the others stay. */
function describe(root: string, path: string, name: string): Entries {
  try {
    const details = statSync(join(root, path));
    const kind = details.isDirectory() ? 'directory' : 'file';
    if (kind === 'directory' && excludedProjectDirectoryNames.has(name)) return [];
    const size = details.isFile() ? { size: details.size } : {};
    return [{ name, path, kind, ...size, updatedAt: details.mtime.toISOString() }];
  } catch {
    return [];
  }
}

/** One folder, its sub-folders first. One that a work does not have yet shows as empty. */
export function listFolder(root: string, prefix: string, includeHidden: boolean): Entries {
  try {
    const entries = readShown(join(root, prefix), includeHidden).flatMap(({ name }) =>
      describe(root, prefix + name, name),
    );
    return inNameOrder(entries, ({ name }) => name).sort((a, b) => byCodeUnits(a.kind, b.kind));
  } catch (error) {
    if (isMissing(error as NodeJS.ErrnoException)) return [];
    throw error;
  }
}

/** Several folders at once. The window asks all the time, and mostly nothing has changed. */
export const listFolders = (
  root: string,
  prefixes: readonly string[],
  includeHidden: boolean,
  knownStamps: readonly (string | undefined)[],
): (FolderListing | null)[] =>
  prefixes.map((prefix, index) => {
    const entries = listFolder(root, prefix, includeHidden);
    const stamp = hash('sha256', JSON.stringify(entries));
    return stamp === knownStamps[index] ? null : { stamp, entries };
  });

function collect(root: string, prefix: string, includeHidden: boolean): Entries {
  try {
    return readShown(join(root, prefix), includeHidden).flatMap((entry) => {
      const path = prefix + entry.name;
      const described = describe(root, path, entry.name);
      // Not into a linked folder: it may lead out of the project, or round in a circle.
      const isOpen = described.length > 0 && entry.isFolder;
      return isOpen ? [...described, ...collect(root, `${path}/`, includeHidden)] : described;
    });
  } catch {
    return [];
  }
}

/** Everything below a folder, by path. */
export const listTree = (root: string, prefix: string, includeHidden: boolean): Entries =>
  inNameOrder(collect(root, prefix, includeHidden), ({ path }) => path);
