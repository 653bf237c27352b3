import { chmod, rename, rm, writeFile } from 'node:fs/promises';

/** On Windows, a virus scanner or an indexer may hold the old file for a moment. */
async function renameOver(from: string, to: string): Promise<void> {
  for (let wait = 10; ; wait *= 2) {
    try {
      return await rename(from, to);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      const isHeld = process.platform === 'win32' && ['EACCES', 'EBUSY', 'EPERM'].includes(code);
      if (!isHeld || wait > 1000) throw error;
      await new Promise((resolve) => setTimeout(resolve, wait));
    }
  }
}

/**
 * Writes the text beside the file and moves it over: readers see the old text or the new one, never
 * a part of either, and a crash or a full disk leaves the old one.
 */
export async function replaceFile(
  path: string,
  text: string,
  { temporary, mode }: { readonly temporary: string; readonly mode?: number },
): Promise<void> {
  try {
    await writeFile(temporary, text, { flush: true });
    if (mode !== undefined) await chmod(temporary, mode);
    await renameOver(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
