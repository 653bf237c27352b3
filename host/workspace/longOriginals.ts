import { constants, copyFile, mkdir, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { decodeDocument, isReadable, isText } from '../disk/documents';
import { readIfPresent } from '../disk/jsonFiles';
import { unlessSilent } from '../disk/reachFolder';
import { digestBytes } from '../disk/threads/digests';
import { placeOfRemoved, readRemoved } from '../projects/removedFiles';
import { diffLongTexts } from './diffText';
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

/** Whether there is something to read, also where an old editor wrote it. */
const saysSomething = (path: string, bytes: Buffer): boolean =>
  isText(bytes) || (isEditableTextPath(path) && isReadable(bytes));

/** What has changed in a text that is too long for the record of its change, or not in UTF-8. */
async function withDiff(
  { id, folderPath }: ProjectRecord,
  change: ProjectFileChange,
): Promise<ProjectFileChange> {
  const { action, path, previousHash, nextHash, diff } = change;
  if (action !== 'modify' || !previousHash || diff || isImagePath(path)) return change;
  const before = await readRemoved(id, previousHash);
  const after = await readIfPresent(join(folderPath, path));
  if (!before || !after || ![before, after].every((bytes) => saysSomething(path, bytes)))
    return change;
  // Somebody may have written to it since.
  if (digestBytes(after).hash !== nextHash) return change;
  const found = diffLongTexts(decodeDocument(before), decodeDocument(after));
  return found ? { ...change, diff: found } : change;
}

/** Of the copies, those stay that an undo needs. They also tell what has changed. */
export async function keepChangedOriginals(
  project: ProjectRecord,
  changes: readonly ProjectFileChange[],
  place: string,
): Promise<ProjectFileChange[]> {
  const { id } = project;
  for (const { previousHash } of changes) {
    if (!previousHash) continue;
    const kept = placeOfRemoved(id, previousHash);
    await mkdir(dirname(kept), { recursive: true })
      .then(() => rename(join(place, previousHash), kept))
      // It was too long to be copied, or is there already.
      .catch(() => {});
  }
  const told: ProjectFileChange[] = [];
  for (const change of changes) told.push(await withDiff(project, change).catch(() => change));
  return told;
}
