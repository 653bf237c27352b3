import { constants, copyFile, mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import { joinTexts } from '../../shared/joinTexts';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { decodeDocument, isReadable, isText } from '../disk/documents';
import { readIfPresent } from '../disk/existence';
import { unlessSilent } from '../disk/reachFolder';
import { digestBytes } from '../disk/threads/digests';
import { placeOfRemoved, readRemoved } from '../projects/keptForUndo';
import { diffLongTexts } from './diffText';
import type { ProjectFileSnapshot } from './snapshots';

/** A whole library of novels. What is longer is no writing, and would hold up the agent. */
export const MOST_BYTES = 32 * 1024 * 1024;

/**
 * A snapshot holds the texts of chapters. A whole novel in one file, or a document of another program, is
 * copied before an agent may write over it, and pictures as far as there is room left.
 */
export async function copyLongOriginals(
  { folderPath }: ProjectRecord,
  snapshot: ProjectFileSnapshot,
  place: string,
): Promise<void> {
  let room = MOST_BYTES;
  const files = [...snapshot].filter(([, digest]) => digest && !digest.text);
  const isLast = ([path]: (typeof files)[number]) => Number(isImagePath(path));
  const ageOf = ([, digest]: (typeof files)[number]) => -(digest?.mtimeMs ?? 0);
  // Old copies and reference books may fill all the room, and the volume in work is what an agent writes to.
  files.sort((a, b) => isLast(a) - isLast(b) || ageOf(a) - ageOf(b));
  for (const [path, digest] of files) {
    if (!digest || digest.size > room) continue;
    room -= digest.size;
    const copy = () =>
      copyFile(join(folderPath, path), join(place, digest.hash), constants.COPYFILE_FICLONE);
    // Without the copy there is no way back for this one file, and the agent works all the same.
    await unlessSilent(folderPath, copy).catch(() => {});
  }
}

/** Beside the copies, what others left in long texts while the agent worked, by its digest. */
export async function addSavedTexts(
  texts: ReadonlyMap<string, Uint8Array>,
  place: string,
): Promise<void> {
  for (const [hash, text] of texts) {
    const aside = join(place, `${hash}.new`);
    await writeFile(aside, text)
      .then(() => rename(aside, join(place, hash)))
      .catch(() => {});
  }
}

const NOTHING = Buffer.alloc(0);

/** What a document says, also where an old editor wrote it. */
const textIn = (path: string, bytes: Buffer): string | undefined =>
  isText(bytes) || (isEditableTextPath(path) && isReadable(bytes))
    ? decodeDocument(bytes)
    : undefined;

/** What has changed in a text that is too long for the record of its change, or not in UTF-8. */
async function withDiff(
  { id, folderPath }: ProjectRecord,
  change: ProjectFileChange,
  place: string,
): Promise<ProjectFileChange> {
  const { action, path, previousHash, nextContent, nextHash, diff } = change;
  const isNew = action === 'create' && nextContent === undefined && isEditableTextPath(path);
  if (diff || isImagePath(path) || !(isNew || previousHash)) return change;
  const before = previousHash ? await readRemoved(id, previousHash) : NOTHING;
  const left = nextHash && (await readIfPresent(join(place, nextHash)));
  const after =
    action === 'delete' ? NOTHING : left || (await readIfPresent(join(folderPath, path)));
  // Somebody may have written to it since.
  if (!before || !after || (nextHash && digestBytes(after).hash !== nextHash)) return change;
  const [old, now] = [textIn(path, before), textIn(path, after)];
  const found = old !== undefined && now !== undefined && diffLongTexts(old, now);
  return found ? { ...change, diff: found } : change;
}

/** Makes one change of two to a long text, between which its author has written in other lines. */
async function joinLongChanges(changes: readonly ProjectFileChange[], place: string) {
  const read = async (hash = '') => {
    const text = hash && (await readIfPresent(join(place, hash)));
    return text && isText(text) ? text.toString() : undefined;
  };
  const joined: ProjectFileChange[] = [];
  for (const change of changes) {
    const former = joined.at(-1);
    const hashes = [former?.nextHash, change.previousHash, former?.previousHash];
    const texts = former?.path === change.path ? await Promise.all(hashes.map(read)) : [];
    const [left, now, before] = texts;
    const isTold = left !== undefined && now !== undefined && before !== undefined;
    const text = isTold ? joinTexts(left, now, before) : undefined;
    if (text === undefined) joined.push(change);
    else {
      const bytes = Buffer.from(text);
      const { hash: previousHash } = digestBytes(bytes);
      await addSavedTexts(new Map([[previousHash, bytes]]), place);
      joined.splice(-1, 1, { ...change, previousHash });
    }
  }
  return joined;
}

/** Of the copies, those stay that an undo needs. They also tell what has changed. */
export async function keepChangedOriginals(
  project: ProjectRecord,
  detected: readonly ProjectFileChange[],
  place: string,
): Promise<ProjectFileChange[]> {
  const { id } = project;
  const changes = await joinLongChanges(detected, place);
  for (const { previousHash } of changes) {
    if (!previousHash) continue;
    const kept = placeOfRemoved(id, previousHash);
    await mkdir(dirname(kept), { recursive: true })
      .then(() => rename(join(place, previousHash), kept))
      // It was too long to be copied, or is there already.
      .catch(() => {});
  }
  const told: ProjectFileChange[] = [];
  for (const change of changes)
    told.push(await withDiff(project, change, place).catch(() => change));
  return told;
}
