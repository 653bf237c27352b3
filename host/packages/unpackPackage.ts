import { type PackedEntry, UnsafeArchiveError, unpackZip } from './unpackZip';

const MEGABYTE = 1024 * 1024;
const MOST_ENTRIES = 5000;

/** In bytes. */
export const MOST_PER_FILE = 50 * MEGABYTE;
const MOST_IN_ALL = 200 * MEGABYTE;

/**
 * Unpacks what comes from a catalogue, within bounds: by what the archive claims before anything is
 * written, and by what it really holds while it is.
 */
export async function unpackPackage(
  path: string,
  folder: string,
  { tooLarge, unsafe }: { readonly tooLarge: string; readonly unsafe: string },
): Promise<void> {
  const names = new Set<string>();
  let entries = 0;
  let claimed = 0;
  let written = 0;
  const accept = ({ path: name, isFolder, size }: PackedEntry) => {
    entries += 1;
    claimed += size;
    if (entries > MOST_ENTRIES || size > MOST_PER_FILE || claimed > MOST_IN_ALL) {
      throw new Error(tooLarge);
    }
    // Two names that are one on other systems.
    const key = name.normalize().toLowerCase();
    if (!isFolder && names.has(key)) throw new Error(unsafe);
    names.add(key);
    return true;
  };
  const count = (bytes: number) => {
    written += bytes;
    if (written > MOST_IN_ALL) throw new Error(tooLarge);
  };
  await unpackZip(path, folder, { accept, count }).catch((error) => {
    if (error instanceof UnsafeArchiveError && error.reason !== 'damage') {
      throw new Error(unsafe, { cause: error });
    }
    throw error;
  });
}
