import { stat } from 'node:fs/promises';

/**
 * Tells a folder from all others as long as it is on its disk: authors rename and move their works, and
 * a stick comes back under another letter. A copy is another folder. Only for disks that have answered.
 * Some do not know when a folder was made, and soon give its number to another: there it has no mark.
 */
export async function folderMark(folder: string): Promise<string | undefined> {
  const { ino, birthtimeMs } = await stat(folder, { bigint: true });
  return birthtimeMs > 0n ? `${ino}-${birthtimeMs}` : undefined;
}
