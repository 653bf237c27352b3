import { closeSync, fstatSync, openSync, readSync, type Stats } from 'node:fs';
import { MAX_EDITABLE_BYTES } from '../../../shared/documentLimit';
import { WITHOUT_WAITING } from '../plainFile';

/** Holds all that an editor opens, and one byte more to tell a longer file. */
const page = Buffer.allocUnsafe(MAX_EDITABLE_BYTES + 1);

/** As `readPlainFile`, for those who read on a thread of their own. */
export function openFile(path: string): { readonly file: number; readonly details: Stats } {
  const file = openSync(path, WITHOUT_WAITING);
  const details = fstatSync(file);
  if (details.isFile()) return { file, details };
  closeSync(file);
  throw new Error(`Not a file: ${path}`);
}

/** Some disks, those of other machines above all, give less than was asked for before the end. */
function fillPage(file: number): Buffer {
  let filled = 0;
  for (let read = -1; read !== 0 && filled < page.length; filled += read) {
    read = readSync(file, page, filled, page.length - filled, null);
  }
  return page.subarray(0, filled);
}

/**
 * Gives `use` a function that reads the file on, a page at a time; the bytes hold until its next
 * call. None for what cannot be read, such as a file that went away meanwhile.
 */
export function readPages<T>(
  path: string,
  use: (readOn: () => Buffer, details: Stats) => T,
): T | undefined {
  try {
    const { file, details } = openFile(path);
    try {
      return use(() => fillPage(file), details);
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}
