import { chmod, open, rename, rm, writeFile } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { onceReleased } from './onceReleased';

/** A stream is never held whole. */
type Content = string | Uint8Array | Readable;

/** Some network and cloud disks know neither flushing nor modes; a save must not fail for that. */
async function ifSupported(work: Promise<void>): Promise<void> {
  await work.catch((error) => {
    if (!['EINVAL', 'ENOSYS', 'ENOTSUP', 'EPERM'].includes(error.code)) throw error;
  });
}

async function writeFlushed(path: string, text: Content): Promise<void> {
  const file = await open(path, 'w');
  try {
    await writeFile(file, text);
    await ifSupported(file.sync());
  } finally {
    await file.close();
  }
}

/**
 * Writes the text beside the file and moves it over: readers see the old text or the new one, never
 * a part of either, and a crash or a full disk leaves the old one. Answers whether it was allowed.
 */
export async function replaceFile(
  path: string,
  text: Content,
  {
    temporary,
    mode,
    mayReplace = async () => true,
  }: {
    readonly temporary: string;
    readonly mode?: number;
    /** Asked in the last moment: while a text is being written, somebody else may write as well. */
    readonly mayReplace?: () => Promise<boolean>;
  },
): Promise<boolean> {
  let isReplaced = false;
  try {
    await writeFlushed(temporary, text);
    if (mode !== undefined) await ifSupported(chmod(temporary, mode));
    isReplaced = await onceReleased(async () => {
      if (!(await mayReplace())) return false;
      await rename(temporary, path);
      return true;
    });
    return isReplaced;
  } finally {
    if (!isReplaced) await rm(temporary, { force: true }).catch(() => {});
  }
}
