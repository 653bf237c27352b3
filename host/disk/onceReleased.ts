import { rename, rm } from 'node:fs/promises';

/**
 * On Windows, a virus scanner or an indexer may hold a file for a moment. No other one takes its place
 * meanwhile, and no folder that it lies in can be renamed.
 */
export async function onceReleased<T>(change: () => Promise<T>): Promise<T> {
  for (let wait = 10; ; wait *= 2) {
    try {
      return await change();
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      const isHeld = process.platform === 'win32' && ['EACCES', 'EBUSY', 'EPERM'].includes(code);
      if (!isHeld || wait > 1000) throw error;
      await new Promise((resolve) => setTimeout(resolve, wait));
    }
  }
}

/** Files that were written just before are what scanners look at. */
export const renameReleased = (from: string, to: string): Promise<void> =>
  onceReleased(() => rename(from, to));

export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 });
