import { closeSync, readFileSync, readSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { mayHoldDocuments, readEntriesSync } from '../folderEntries';
import { openFile } from './readPages';

export interface FilePaths {
  /** Relative to the folder, with "/" separators. */
  readonly paths: string[];
  /** False when a folder could not be listed or there are more files than were asked for. */
  readonly isComplete: boolean;
}

/** Every file that a reading of the whole work looks at, depth first. Links are never followed. */
export function walk(root: string, limit = Number.POSITIVE_INFINITY): FilePaths {
  const paths: string[] = [];
  let isComplete = true;
  const enter = (prefix: string): void => {
    try {
      for (const { name, isFile, isFolder } of readEntriesSync(join(root, prefix))) {
        if (paths.length >= limit) {
          isComplete = false;
          return;
        }
        if (isFile) paths.push(prefix + name);
        else if (isFolder && mayHoldDocuments(name)) enter(`${prefix}${name}/`);
      }
    } catch {
      isComplete = false;
    }
  };
  enter('');
  return { paths, isComplete };
}

export interface FileDetails {
  readonly isFile: boolean;
  readonly mtimeMs: number;
  readonly size: number;
}

/** None where there is nothing, or no longer. */
export const describeFiles = (
  root: string,
  paths: readonly string[],
): (FileDetails | undefined)[] =>
  paths.map((path) => {
    try {
      const details = statSync(join(root, path));
      return { isFile: details.isFile(), mtimeMs: details.mtimeMs, size: details.size };
    } catch {
      return undefined;
    }
  });

/** A whole file, or no more than its beginning. */
export function readBytes(root: string, path: string, maxBytes?: number): Uint8Array {
  const { file } = openFile(join(root, path));
  try {
    if (maxBytes === undefined) return readFileSync(file);
    const bytes = new Uint8Array(maxBytes);
    return bytes.slice(0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}
