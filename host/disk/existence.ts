import { access, stat } from 'node:fs/promises';
import { readPlainFile } from './plainFile';

export async function fileExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );

export const isMissing = (error: NodeJS.ErrnoException): boolean => error.code === 'ENOENT';

/** None only when there is nothing: a disk that fails for a moment must not look like that. */
export const ifPresent = <T>(found: Promise<T>): Promise<T | undefined> =>
  found.catch((error) => {
    if (isMissing(error)) return undefined;
    throw error;
  });

export const readIfPresent = (path: string): Promise<Buffer | undefined> =>
  ifPresent(readPlainFile(path));
