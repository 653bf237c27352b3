import { stat } from 'node:fs/promises';
import { unlessSilent } from '../disk/reachFolder';

/** By which the folder of a work is known again when it has been moved. */
export interface FolderMarks {
  readonly folderMark?: string;
  /** The mark before the last: the folder of a backup or of another disk, to which its author may return. */
  readonly formerMark?: string;
}

/**
 * Tells a folder from all others as long as it is on its disk: authors rename and move their works, and
 * a stick comes back under another letter. A copy is another folder. Only for disks that have answered.
 * Some do not know when a folder was made, and soon give its number to another: there it has no mark.
 */
export async function folderMark(folder: string): Promise<string | undefined> {
  const { ino, birthtimeMs } = await stat(folder, { bigint: true });
  return birthtimeMs > 0n ? `${ino}-${birthtimeMs}` : undefined;
}

/** The same for any folder; none when it is away or its disk silent. */
export const findFolderMark = (folder: string): Promise<string | undefined> =>
  unlessSilent(folder, () => folderMark(folder)).catch(() => undefined);

/**
 * The marks of a work once its folder bears the mark `now`. It may have left one behind that is still
 * there under `left`: a backup was restored in its place, and nobody has written to it since.
 */
export function renewMarks(
  { folderMark: known, formerMark }: FolderMarks,
  now: string | undefined,
  left?: string,
): FolderMarks {
  if (!now) return { ...(known && { folderMark: known }), ...(formerMark && { formerMark }) };
  const former = [left, known, formerMark].find((mark) => mark && mark !== now);
  return { folderMark: now, ...(former && { formerMark: former }) };
}
