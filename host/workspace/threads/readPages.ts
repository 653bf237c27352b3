import { closeSync, openSync, readSync } from 'node:fs';
import { MAX_EDITABLE_BYTES } from '../documents';

/** Holds all that an editor opens, and one byte more to tell a longer file. */
const page = Buffer.allocUnsafe(MAX_EDITABLE_BYTES + 1);

/**
 * Gives `use` a function that reads the file on, a page at a time; the bytes hold until its next
 * call. None for what cannot be read, such as a file that went away meanwhile.
 */
export function readPages<T>(path: string, use: (readOn: () => Buffer) => T): T | undefined {
  try {
    const file = openSync(path, 'r');
    try {
      return use(() => page.subarray(0, readSync(file, page)));
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}
