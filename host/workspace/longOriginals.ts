import { constants, copyFile, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type FileKind, fileKindOf, isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import { joinTexts } from '../../shared/joinTexts';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { decodeDocument, isReadable, isText } from '../disk/documents';
import { fileExists, readIfPresent } from '../disk/existence';
import { renameReleased } from '../disk/onceReleased';
import { unlessSilent } from '../disk/reachFolder';
import { digestBytes, type FileDigest } from '../disk/threads/digests';
import { placeOfRemoved, readRemoved } from '../projects/keptForUndo';
import { diffLongTexts } from './diffText';
import type { ProjectFileSnapshot } from './snapshots';

/*
 * The record of a run holds the texts of chapters. A whole novel in one document, a picture or a document of another
 * program lies beside it instead, in a file that bears its digest: first in a folder of the run, and once the run has
 * changed it, with the work's records for as long as these.
 */

/** A whole library of novels. What is longer is no writing, and would hold up the agent. */
export const MOST_BYTES = 32 * 1024 * 1024;

const ONLY_KEPT: ReadonlySet<FileKind> = new Set(['archive', 'audio', 'pdf', 'video']);

/** What an author writes comes first, then covers and portraits, and last what is only kept in the folder. */
const rankOf = (path: string): number =>
  isImagePath(path) ? 1 : ONLY_KEPT.has(fileKindOf(path)) ? 2 : 0;

/** Copies what an agent may write over, as far as there is room. */
export async function copyLongOriginals(
  { folderPath }: ProjectRecord,
  snapshot: ProjectFileSnapshot,
  place: string,
): Promise<void> {
  let room = MOST_BYTES;
  const files = [...snapshot].flatMap(([path, digest]) =>
    digest && !digest.text ? { path, rank: rankOf(path), ...digest } : [],
  );
  // Of all backups, the newest text is the one in work.
  files.sort((a, b) => a.rank - b.rank || (b.mtimeMs ?? 0) - (a.mtimeMs ?? 0));
  const copied = new Set<string>();
  for (const { path, hash, size } of files) {
    if (size > room || copied.has(hash)) continue;
    room -= size;
    copied.add(hash);
    const copy = () =>
      copyFile(join(folderPath, path), join(place, hash), constants.COPYFILE_FICLONE);
    // Without the copy there is no way back for this one file, and the agent works all the same.
    await unlessSilent(folderPath, copy).catch(() => {});
  }
}

/** What stood in long texts while an agent worked. */
export const longTexts = new WeakMap<FileDigest, Uint8Array>();

/** Answers by which digest the text lies there. */
async function keepText(place: string, text: Uint8Array): Promise<string> {
  const { hash } = digestBytes(text);
  const file = join(place, hash);
  if (await fileExists(file)) return hash;
  await writeFile(`${file}.new`, text);
  await renameReleased(`${file}.new`, file);
  return hash;
}

/** Puts a long text beside the copies, as far as there is room. */
export async function keepLongText(digest: FileDigest | undefined, place: string): Promise<void> {
  const text = digest && longTexts.get(digest);
  if (text) await keepText(place, text).catch(() => {});
}

/** What a document says, also where an old editor wrote it. */
const textIn = (path: string, bytes: Buffer): string | undefined =>
  isText(bytes) || (isEditableTextPath(path) && isReadable(bytes))
    ? decodeDocument(bytes)
    : undefined;

const NOTHING = Buffer.alloc(0);

/** What has changed in a text that is too long for the record of its change, or not in UTF-8. */
async function withDiff(
  { id, folderPath }: ProjectRecord,
  change: ProjectFileChange,
  place: string,
): Promise<ProjectFileChange> {
  const { action, path, previousHash, nextHash } = change;
  if (isImagePath(path)) return change;
  const before = previousHash ? await readRemoved(id, previousHash) : NOTHING;
  const left = nextHash && (await readIfPresent(join(place, nextHash)));
  const after =
    action === 'delete' ? NOTHING : left || (await readIfPresent(join(folderPath, path)));
  // Somebody may have written to it since.
  if (!before || !after || (nextHash && digestBytes(after).hash !== nextHash)) return change;
  const [old, now] = [textIn(path, before), textIn(path, after)];
  const diff = old !== undefined && now !== undefined ? diffLongTexts(old, now) : undefined;
  return diff ? { ...change, diff } : change;
}

/** Makes one change of two to a long text, between which somebody else has written in other lines. */
async function joinLong(
  former: ProjectFileChange,
  change: ProjectFileChange,
  place: string,
): Promise<ProjectFileChange | undefined> {
  const read = async (hash = '') => {
    const text = hash && (await readIfPresent(join(place, hash)));
    return text && isText(text) ? text.toString() : undefined;
  };
  const hashes = [former.nextHash, change.previousHash, former.previousHash];
  const [left, now, before] = await Promise.all(hashes.map(read));
  const isTold = left !== undefined && now !== undefined && before !== undefined;
  const text = isTold ? joinTexts(left, now, before) : undefined;
  return text === undefined
    ? undefined
    : { ...change, previousHash: await keepText(place, Buffer.from(text)) };
}

const isLong = ({ action, previousContent, nextContent }: ProjectFileChange): boolean =>
  (action !== 'create' && previousContent === undefined) ||
  (action !== 'delete' && nextContent === undefined);

/** Of the copies, those stay that an undo needs. They also tell what has changed. */
export async function keepChangedOriginals(
  project: ProjectRecord,
  detected: readonly ProjectFileChange[],
  place: string,
): Promise<ProjectFileChange[]> {
  const long = new Set(detected.filter(isLong).map(({ path }) => path));
  /** A text of one side alone would look like all that there was: the record holds those of both, or none. */
  const putAside = async ({ diff, previousContent, nextContent, ...change }: ProjectFileChange) => {
    if (nextContent !== undefined) await keepText(place, Buffer.from(nextContent));
    if (previousContent === undefined) return change;
    return { ...change, previousHash: await keepText(place, Buffer.from(previousContent)) };
  };
  const changes: ProjectFileChange[] = [];
  for (const found of detected) {
    const isAside = long.has(found.path);
    const change = isAside ? await putAside(found).catch(() => found) : found;
    const former = changes.at(-1);
    const isNext = isAside && former?.path === change.path;
    const joined = isNext && (await joinLong(former, change, place).catch(() => undefined));
    if (joined) changes.splice(-1, 1, joined);
    else changes.push(change);
  }
  for (const { previousHash } of changes) {
    if (!previousHash) continue;
    const kept = placeOfRemoved(project.id, previousHash);
    await mkdir(dirname(kept), { recursive: true })
      .then(() => renameReleased(join(place, previousHash), kept))
      // It was too long to be copied, or is there already.
      .catch(() => {});
  }
  const told: ProjectFileChange[] = [];
  for (const change of changes) {
    const isTold = !long.has(change.path);
    told.push(isTold ? change : await withDiff(project, change, place).catch(() => change));
  }
  return told;
}
