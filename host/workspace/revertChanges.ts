import { readdir, readFile, realpath, rm, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { isEditableTextPath } from '../../shared/fileKinds';
import { joinTexts } from '../../shared/joinTexts';
import { messageOf } from '../../shared/messageOf';
import { normalizeRelativePath } from '../../shared/paths';
import type {
  FileChangeApplyResult,
  FileChangeRevertResult,
  ProjectFileChange,
} from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { takenBack } from '../../shared/takenBack';
import { isMostlyIn } from '../../shared/textLikeness';
import { changingDocuments, decodeDocument, isText } from '../disk/documents';
import { fileExists, isFolder, readIfPresent } from '../disk/existence';
import { resolveProjectPath, resolveWritablePath } from '../disk/projectPaths';
import { explainRefusal } from '../disk/refusals';
import { replaceDocument } from '../disk/replaceDocument';
import { MAX_KEPT_BYTES } from '../disk/threads/digests';
import { keepRemoved, readRemoved } from '../projects/keptForUndo';
import { requireProject, touchProject } from '../projects/projectStore';
import { changedLines, textBefore } from './diffText';
import { groupMoves, type LongTexts } from './groupMoves';
import { snapshotFiles, snapshotProjectFiles } from './snapshots';
import { noteAuthorText } from './whoWrote';

const MAX_COMPARED_BYTES = 1024 * 1024;

/** None when there is no such file; whatever else cannot be compared says why. */
export async function readCurrentTextIfPresent(path: string): Promise<string | undefined> {
  if (!(await fileExists(path))) return undefined;
  const details = await stat(path);
  if (!details.isFile()) throw new Error('Path is not a file');
  if (details.size > MAX_COMPARED_BYTES) throw new Error('File is too large to verify');
  const bytes = await readFile(path);
  if (!isText(bytes)) throw new Error('File is not text');
  return bytes.toString();
}

/** Where a run made a folder of a document, or the other way round, an undo leaves empty folders. */
async function clearEmptyFolder(path: string): Promise<void> {
  const entries = await readdir(path, { recursive: true, withFileTypes: true }).catch(() => null);
  if (!entries?.every((entry) => entry.isDirectory())) return;
  const folders = [path, ...entries.map(({ parentPath, name }) => join(parentPath, name))];
  // The inner ones first. One in which somebody puts a file meanwhile stays.
  for (const folder of folders.sort((a, b) => b.length - a.length)) await rmdir(folder);
}

async function hashOf(path: string): Promise<string | undefined> {
  const name = basename(path);
  return (await snapshotFiles({ folderPath: dirname(path) }, [name])).get(name)?.hash;
}

/** To make a change again is to take back what took it back. */
const turned = <T extends ProjectFileChange>(change: T): T =>
  takenBack({ ...change, previousContent: textBefore(change), diff: undefined });

/** What stood there before a change; none without a file, or where nobody knows any more. */
async function contentBefore(projectId: string, change: ProjectFileChange) {
  const text = textBefore(change);
  if (text !== undefined) return Buffer.from(text);
  const { action, previousHash } = change;
  return action !== 'create' && previousHash ? readRemoved(projectId, previousHash) : undefined;
}

/** Whether a file is as a change has left it. */
const isAsLeft = async (file: string, { nextContent, nextHash }: ProjectFileChange) =>
  nextContent === undefined && nextHash
    ? (await hashOf(file)) === nextHash
    : (await readCurrentTextIfPresent(file)) === nextContent;

/** Why a change cannot be taken back. One that is made `again` has been turned. */
async function refuse(
  file: string,
  change: ProjectFileChange,
  content: Buffer | undefined,
  isAgain: boolean,
): Promise<string | undefined> {
  const { action, nextContent, nextHash } = change;
  const since = isAgain ? '撤销' : '本轮';
  if (action !== 'create' && content === undefined) {
    return isAgain ? '缺少可重新应用的目标内容。' : '缺少可回滚的文本快照。';
  }
  const isThere = await fileExists(file);
  if (action === 'delete') {
    const isFree = !isThere || (isAgain && (await readCurrentTextIfPresent(file)) === `${content}`);
    return isFree ? undefined : `文件已在${since}之后重新创建，已跳过。`;
  }
  if ((nextContent ?? nextHash) === undefined) {
    // What an older record cannot tell counts as unchanged.
    if (!isAgain) return undefined;
    return action === 'create' ? '缺少可重新应用的文本快照。' : '缺少可校验的撤销后内容。';
  }
  const isGone = isAgain && action === 'create' && !isThere;
  const isFree = isGone || (await isAsLeft(file, change));
  return isFree ? undefined : `文件已在${since}之后被修改，已跳过。`;
}

const MOVED_TOGETHER = '它和另一个文件一起移动过，那个文件已被跳过。';

const isSame = (one: Buffer | undefined, other: Buffer | undefined): boolean =>
  one && other ? one.equals(other) : one === other;

/** Changes to one file that go back, or come again, as one. */
interface JoinedChange extends ProjectFileChange {
  readonly ids: readonly string[];
}

/** Makes one change of two to a file, between which somebody else has written in other lines. */
function joinChanges(changes: readonly ProjectFileChange[]): JoinedChange[] {
  const joined: JoinedChange[] = [];
  for (const change of changes.toReversed()) {
    const later = joined.at(-1);
    const now = later?.path === change.path ? textBefore(later) : undefined;
    const [left, before] = [change.nextContent, textBefore(change)];
    const isTold = now !== undefined && left !== undefined && before !== undefined;
    const previousContent = isTold ? joinTexts(left, now, before) : undefined;
    if (!later || previousContent === undefined) joined.push({ ...change, ids: [change.id] });
    else joined.splice(-1, 1, { ...later, ids: [...later.ids, change.id], previousContent });
  }
  return joined.reverse();
}

/** The last change of each path, which is the one that counts, from the last path to the first. */
function lastChanges(changes: readonly JoinedChange[]): Map<string, JoinedChange> {
  const last = new Map<string, JoinedChange>();
  for (const change of changes.toReversed()) {
    const path = normalizeRelativePath(change.path);
    if (path && !last.has(path)) last.set(path, change);
  }
  return last;
}

/** Whether a file is as an undo has left it, and a turned change could make it again. */
async function isReverted(
  projectId: string,
  path: string,
  again: ProjectFileChange,
): Promise<boolean> {
  // Where a disk takes A.md and a.md for one file, it is there by both names, and bears one.
  const real = await realpath(path).catch(() => path);
  if (real !== path && real.toLowerCase() === path.toLowerCase()) return again.action === 'delete';
  const content = await contentBefore(projectId, again);
  if (again.action === 'delete' && (await isFolder(path))) return content !== undefined;
  return !(await refuse(path, again, content, true)) && isAsLeft(path, again);
}

/** Tells from the files themselves which changes have been taken back, by their ids. */
export async function listRevertedChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<string[]> {
  const project = await requireProject(projectId);
  const last = [...lastChanges(joinChanges(changes).map(turned))];
  const areReverted = await mapWithConcurrency(last, 8, ([path, change]) =>
    resolveProjectPath(project, path)
      .then((file) => isReverted(projectId, file, change))
      // What cannot be compared any more cannot be applied either.
      .catch(() => false),
  );
  return last.flatMap(([, { ids }], index) => (areReverted[index] ? ids : []));
}

/** Takes a change back; answers whether that was still to be done. */
async function restoreFile(
  project: ProjectRecord,
  change: ProjectFileChange,
  isMoved: boolean,
  isAgain: boolean,
): Promise<boolean> {
  const file = await resolveWritablePath(project, change.path);
  const content = await contentBefore(project.id, change);
  if (content !== undefined) await clearEmptyFolder(file);
  const found = await readFile(file).catch(() => undefined);
  const reason = await refuse(file, change, content, isAgain);
  if (reason) throw new Error(reason);
  // Somebody has taken it on from here: it would come to stand in a second place.
  if (isMoved && !found && content === undefined) throw new Error(MOVED_TOGETHER);
  const { nextContent, nextHash } = change;
  // It may stand nowhere else.
  if (found && nextContent === undefined && nextHash) await keepRemoved(project.id, nextHash, file);
  if (content === undefined) await rm(file, { force: true });
  else if (!(await replaceDocument(file, content, (now) => isSame(found, now)))) {
    throw new Error('文件正被别的程序修改，已跳过。');
  }
  await noteAuthorText(project, file, found, content);
  return !isSame(found, content);
}

/** Whether what stood there before a change stands in no file of the work any more. */
async function isLost(project: ProjectRecord, change: ProjectFileChange): Promise<boolean> {
  const text = decodeDocument((await contentBefore(project.id, change)) ?? Buffer.alloc(0));
  if (text === '') return false;
  for (const [path, digest] of await snapshotProjectFiles(project)) {
    const isLong = digest && !digest.text && isEditableTextPath(path);
    const long = isLong ? await readIfPresent(join(project.folderPath, path)) : undefined;
    if (isMostlyIn(text, decodeDocument(Buffer.from(digest?.text ?? long ?? '')))) return false;
  }
  return true;
}

/**
 * What was moved together. Of long texts only those count that cannot come back: what was taken out of a novel must
 * stay when its author has written on in the rest.
 */
async function groupChanges(
  project: ProjectRecord,
  changes: readonly JoinedChange[],
  isAgain: boolean,
) {
  const read = async (change: ProjectFileChange): Promise<LongTexts> => {
    if (!isEditableTextPath(change.path)) return {};
    const file = await resolveProjectPath(project, change.path);
    // As the run has made it.
    const first = isAgain ? turned(change) : change;
    const old = textBefore(first) === undefined && (await contentBefore(project.id, first));
    const isRefused = async () =>
      refuse(file, change, await contentBefore(project.id, change), isAgain);
    // The record holds no chapter of an old editor either, short as it is.
    const counts = old && (old.length <= MAX_KEPT_BYTES || (await isRefused().catch(() => true)));
    // One side alone would look like all that there was.
    const told = changedLines(first.diff);
    const isMade = !told && first.nextContent === undefined && (await isAsLeft(file, first));
    const made = isMade && (await readIfPresent(file));
    const before = counts ? (told?.before ?? decodeDocument(old)) : undefined;
    const after = made ? decodeDocument(made) : told?.after;
    return isAgain ? { before: after, after: before } : { before, after };
  };
  const texts = await mapWithConcurrency(changes, 8, (change) => read(change).catch(() => ({})));
  return groupMoves(changes, texts);
}

/**
 * Takes changes back, or makes them again once they have been turned. The last change of a path counts, and a file that
 * the author has touched since is left alone, with all that was moved together with it.
 */
async function restore(projectId: string, changes: readonly JoinedChange[], isAgain = false) {
  const project = await requireProject(projectId);
  const last = lastChanges(changes);
  const groups = await groupChanges(project, changes, isAgain);
  // Where the author has written into what the first of two changes left, that one stays.
  const counted = new Set(last.values());
  const held = new Set(changes.filter((one) => !counted.has(one)).map((one) => groups.get(one)));
  const isHeld = (change: ProjectFileChange) => held.has(groups.get(change));
  const rewritten: JoinedChange[] = [];
  /** Why a file was left alone; nothing, where it was not. */
  const outcome = new Map<string, string | undefined>();

  // What goes away goes first. Where a disk takes A.md and a.md for one file, a document that only
  // changed the case of its name would otherwise stand in its own way and be gone in the end.
  const writes = ({ action }: ProjectFileChange) => Number(action !== 'create');
  for (const [path, change] of [...last].sort(([, a], [, b]) => writes(a) - writes(b))) {
    try {
      if (isHeld(change)) throw new Error(MOVED_TOGETHER);
      const isMoved = (groups.get(change)?.length ?? 0) > 1;
      const isNew = await changingDocuments(projectId, () =>
        restoreFile(project, change, isMoved, isAgain),
      );
      if (isNew) rewritten.push(change);
      outcome.set(path, undefined);
    } catch (error) {
      held.add(groups.get(change));
      outcome.set(path, messageOf(explainRefusal(error)));
    }
  }
  const halfDone = rewritten.filter(isHeld);
  if (halfDone.length > 0) {
    const { done } = await restore(projectId, halfDone.map(turned), !isAgain);
    for (const path of done) outcome.set(path, MOVED_TOGETHER);
  }
  for (const [path, change] of last) {
    if (outcome.get(path) !== MOVED_TOGETHER) continue;
    // Should no file hold it any more, what was moved comes back into its place if that is free.
    const bringBack = async () =>
      (await isLost(project, change)) &&
      restoreFile(project, { ...change, action: 'delete' }, false, isAgain);
    const isBack = await changingDocuments(projectId, bringBack).catch(() => false);
    if (isBack) outcome.set(path, undefined);
  }

  const done = [...outcome].flatMap(([path, reason]) => (reason === undefined ? [path] : []));
  // Those first that hold the others up.
  const skipped = [...outcome]
    .flatMap(([path, reason]) => (reason ? [{ path, reason }] : []))
    .sort((a, b) => Number(a.reason === MOVED_TOGETHER) - Number(b.reason === MOVED_TOGETHER));
  const changeIds = done.flatMap((path) => last.get(path)?.ids ?? []);
  if (done.length > 0) await touchProject(projectId);
  return { done, changeIds, skipped };
}

export async function revertProjectFileChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<FileChangeRevertResult> {
  const { done, ...rest } = await restore(projectId, joinChanges(changes));
  return { reverted: done, ...rest };
}

export async function applyProjectFileChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<FileChangeApplyResult> {
  const { done, ...rest } = await restore(projectId, joinChanges(changes).map(turned), true);
  return { applied: done, ...rest };
}
