import { stat } from 'node:fs/promises';

/**
 * Tells a folder from all others as long as it is on its disk: authors rename and move their works, and
 * a stick comes back under another letter. A copy is another folder. Only for disks that have answered.
 */
export async function folderMark(folder: string): Promise<string> {
  const { ino, birthtimeMs } = await stat(folder, { bigint: true });
  return `${ino}-${birthtimeMs}`;
}
