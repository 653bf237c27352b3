import { constants, copyFile, mkdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isImagePath } from '../../shared/fileKinds';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { unlessSilent } from '../disk/reachFolder';
import { placeOfRemoved } from '../projects/removedFiles';
import type { ProjectFileSnapshot } from './snapshots';

/** A whole library of novels. What is longer is no writing, and would hold up the agent. */
const MOST_BYTES = 32 * 1024 * 1024;

/**
 * A snapshot holds the texts of chapters. A whole novel in one file, or a document of another program, is
 * copied before an agent may write over it.
 */
export async function copyLongOriginals(
  { folderPath }: ProjectRecord,
  snapshot: ProjectFileSnapshot,
  place: string,
): Promise<void> {
  let room = MOST_BYTES;
  for (const [path, digest] of snapshot) {
    if (!digest || digest.text || digest.size > room || isImagePath(path)) continue;
    room -= digest.size;
    const copy = () =>
      copyFile(join(folderPath, path), join(place, digest.hash), constants.COPYFILE_FICLONE);
    // Without the copy there is no way back for this one file, and the agent works all the same.
    await unlessSilent(folderPath, copy).catch(() => {});
  }
}

/** Of the copies, those stay that an undo needs. */
export async function keepChangedOriginals(
  { id }: ProjectRecord,
  changes: readonly ProjectFileChange[],
  place: string,
): Promise<void> {
  for (const { previousHash } of changes) {
    if (!previousHash) continue;
    const kept = placeOfRemoved(id, previousHash);
    await mkdir(dirname(kept), { recursive: true })
      .then(() => rename(join(place, previousHash), kept))
      // It was too long to be copied, or is there already.
      .catch(() => {});
  }
}
