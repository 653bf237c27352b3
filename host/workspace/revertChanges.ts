import { readdir, readFile, realpath, rm, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { isEditableTextPath } from '../../shared/fileKinds';
import { hasOnlyGotBack, joinTexts } from '../../shared/joinTexts';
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
import { digestBytes, MAX_KEPT_BYTES } from '../disk/threads/digests';
import { keepRemoved, keepTaken, readRemoved } from '../projects/keptForUndo';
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

/** The folders that came with a file go with it. One in which anything else stands by now stays. */
async function clearOwnFolders(project: ProjectRecord, { ownFolders = [] }: ProjectFileChange) {
  for (const folder of ownFolders.toReversed()) {
    await resolveWritablePath(project, folder)
      .then((path) => rmdir(path))
      .catch(() => {});
  }
}

async function hashOf(path: string): Promise<string | undefined> {
  const name = basename(path);
  return (await snapshotFiles({ folderPath: dirname(path) }, [name])).get(name)?.hash;
}

/** Changes to one file that are taken back as one. */
interface JoinedChange extends ProjectFileChange {
  readonly ids: readonly string[];
  /** It is an undo itself: to take it back makes the change again. */
  readonly isUndo?: boolean;
}

/** What takes a change back, as a change that can be taken back in turn. */
const turned = (change: JoinedChange): JoinedChange => ({
  ...takenBack({ ...change, previousContent: textBefore(change), diff: undefined }),
  isUndo: !change.isUndo,
});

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

/** Why a change cannot be taken back. */
async function refuse(file: string, change: JoinedChange, content: Buffer | undefined) {
  const { action, nextContent, nextHash, isUndo } = change;
  const since = isUndo ? '撤销' : '本轮';
  if (action !== 'create' && content === undefined) {
    return isUndo ? '缺少可重新应用的目标内容。' : '缺少可回滚的文本快照。';
  }
  const isThere = await fileExists(file);
  if (action === 'delete') {
    const isFree = !isThere || (isUndo && (await readCurrentTextIfPresent(file)) === `${content}`);
    return isFree ? undefined : `文件已在${since}之后重新创建，已跳过。`;
  }
  if ((nextContent ?? nextHash) === undefined) {
    // What an older record cannot tell counts as unchanged.
    if (!isUndo) return undefined;
    return action === 'create' ? '缺少可重新应用的文本快照。' : '缺少可校验的撤销后内容。';
  }
  const isGone = isUndo && action === 'create' && !isThere;
  const isFree = isGone || (await isAsLeft(file, change));
  return isFree ? undefined : `文件已在${since}之后被修改，已跳过。`;
}

const MOVED_TOGETHER = '它和另一个文件的内容相互关联，那个文件已被跳过。';

const isSame = (one: Buffer | undefined, other: Buffer | undefined): boolean =>
  one && other ? one.equals(other) : one === other;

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

/** The last change of each path, which is the one that counts, in the order in which they are taken back. */
function lastChanges(changes: readonly JoinedChange[]): ReadonlyMap<string, JoinedChange> {
  const last = new Map<string, JoinedChange>();
  for (const change of changes.toReversed()) {
    const path = normalizeRelativePath(change.path);
    if (path && !last.has(path)) last.set(path, change);
  }
  // What goes away goes first. Where a disk takes A.md and a.md for one file, a document that only
  // changed the case of its name would otherwise stand in its own way and be gone in the end.
  const writes = ({ action }: ProjectFileChange) => Number(action !== 'create');
  return new Map([...last].sort(([, a], [, b]) => writes(a) - writes(b)));
}

/** Whether a file is as an undo has left it, and a turned change could make it again. */
async function isReverted(projectId: string, path: string, again: JoinedChange): Promise<boolean> {
  // Where a disk takes A.md and a.md for one file, it is there by both names, and bears one.
  const real = await realpath(path).catch(() => path);
  if (real !== path && real.toLowerCase() === path.toLowerCase()) return again.action === 'delete';
  const content = await contentBefore(projectId, again);
  if (again.action === 'delete' && (await isFolder(path))) return content !== undefined;
  return !(await refuse(path, again, content)) && isAsLeft(path, again);
}

/** Tells from the files themselves which changes have been taken back, by their ids. */
export async function listRevertedChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<string[]> {
  const project = await requireProject(projectId);
  const taken = await mapWithConcurrency(joinChanges(changes), 8, (change) =>
    asTaken(projectId, change).catch(() => change),
  );
  const last = [...lastChanges(taken.map(turned))];
  const areReverted = await mapWithConcurrency(last, 8, ([path, change]) =>
    resolveProjectPath(project, path)
      .then((file) => isReverted(projectId, file, change))
      // What cannot be compared any more cannot be applied either.
      .catch(() => false),
  );
  return last.flatMap(([, { ids }], index) => (areReverted[index] ? ids : []));
}

/** Takes a change back; answers whether that was still to be done. */
async function restoreFile(project: ProjectRecord, change: JoinedChange, isMoved = false) {
  const file = await resolveWritablePath(project, change.path);
  const content = await contentBefore(project.id, change);
  if (content !== undefined) await clearEmptyFolder(file);
  const found = await readFile(file).catch(() => undefined);
  const reason = await refuse(file, change, content);
  if (reason) throw new Error(reason);
  // Somebody has taken it on from here: it would come to stand in a second place.
  if (isMoved && !found && content === undefined) throw new Error(MOVED_TOGETHER);
  const { nextContent, nextHash } = change;
  // It may stand nowhere else.
  if (found && nextContent === undefined && nextHash) {
    await keepRemoved(project.id, nextHash, { file });
  }
  if (content === undefined) {
    await rm(file, { force: true });
    await clearOwnFolders(project, change);
  } else if (!(await replaceDocument(file, content, (now) => isSame(found, now)))) {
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
async function groupChanges(project: ProjectRecord, changes: readonly JoinedChange[]) {
  const read = async (change: JoinedChange): Promise<LongTexts> => {
    if (!isEditableTextPath(change.path)) return {};
    const file = await resolveProjectPath(project, change.path);
    // As the run has made it.
    const first = change.isUndo ? turned(change) : change;
    const old = textBefore(first) === undefined && (await contentBefore(project.id, first));
    const isRefused = async () => refuse(file, change, await contentBefore(project.id, change));
    // The record holds no chapter of an old editor either, short as it is.
    const counts = old && (old.length <= MAX_KEPT_BYTES || (await isRefused().catch(() => true)));
    // One side alone would look like all that there was.
    const told = changedLines(first.diff);
    const isMade = !told && first.nextContent === undefined && (await isAsLeft(file, first));
    const made = isMade && (await readIfPresent(file));
    const before = counts ? (told?.before ?? decodeDocument(old)) : undefined;
    const after = made ? decodeDocument(made) : told?.after;
    return change.isUndo ? { before: after, after: before } : { before, after };
  };
  const texts = await mapWithConcurrency(changes, 8, (change) => read(change).catch(() => ({})));
  return groupMoves(changes, texts);
}

/** Brings a chapter back that no file holds any more, say as its author has deleted the one that it was moved to. */
const bringBack = (project: ProjectRecord, change: JoinedChange): Promise<boolean> =>
  changingDocuments(project.id, async () => {
    if (!(await isLost(project, change))) return false;
    // Its place has to be free, as after a deletion.
    return restoreFile(project, { ...change, action: 'delete' });
  }).catch(() => false);

/** Takes back file by file. `halfDone` is what had been taken back before another one of its group had to stay. */
async function restoreEach(
  project: ProjectRecord,
  changes: readonly JoinedChange[],
  leftOut: readonly JoinedChange[],
) {
  const last = lastChanges(changes);
  const groups = await groupChanges(project, [...changes, ...leftOut]);
  // Where the author has written into what the first of two changes left, that one stays.
  const counted = new Set(last.values());
  const earlier = changes.filter((change) => !counted.has(change));
  /** The groups of which something has to stay, and so all of it. */
  const held = new Set([...earlier, ...leftOut].map((change) => groups.get(change)));
  const isHeld = (change: JoinedChange) => held.has(groups.get(change));
  const restored: JoinedChange[] = [];
  const reasons = new Map<string, string>();
  for (const [path, change] of last) {
    try {
      if (isHeld(change)) throw new Error(MOVED_TOGETHER);
      const isMoved = (groups.get(change)?.length ?? 0) > 1;
      const restoring = () => restoreFile(project, change, isMoved);
      if (await changingDocuments(project.id, restoring)) restored.push(change);
    } catch (error) {
      held.add(groups.get(change));
      reasons.set(path, messageOf(explainRefusal(error)));
    }
  }
  return { last, reasons, halfDone: restored.filter(isHeld) };
}

/**
 * Takes changes back. A file that its author has touched since stays, with all that was moved together with it: no text
 * may come to stand in two files, or in none. Say an agent has swapped two chapters, and the author has written on in
 * the first since:
 *
 *   2.md   gets back its old text, which now stands in both
 *   1.md   has to stay, or the author's words would be gone
 *   2.md   has to stay as well: what was just done to it is taken back in turn
 */
async function restore(
  projectId: string,
  changes: readonly JoinedChange[],
  leftOut: readonly JoinedChange[] = [],
) {
  const project = await requireProject(projectId);
  const { last, reasons, halfDone } = await restoreEach(project, changes, leftOut);
  if (halfDone.length > 0) {
    // These are fewer each time: one that had to stay is not among them.
    const { done } = await restore(projectId, halfDone.map(turned));
    for (const path of done) reasons.set(path, MOVED_TOGETHER);
  }
  for (const [path, change] of last) {
    const isHeld = reasons.get(path) === MOVED_TOGETHER;
    if (isHeld && (await bringBack(project, change))) reasons.delete(path);
  }
  const done = [...last.keys()].filter((path) => !reasons.has(path));
  // Those first that hold the others up.
  const skipped = Array.from(reasons, ([path, reason]) => ({ path, reason })).sort(
    (a, b) => Number(a.reason === MOVED_TOGETHER) - Number(b.reason === MOVED_TOGETHER),
  );
  const changeIds = done.flatMap((path) => last.get(path)?.ids ?? []);
  if (done.length > 0) await touchProject(projectId);
  return { done, changeIds, skipped };
}

/** A change as if it had been made beside what its author has written in other lines of `now`. */
function beside(change: JoinedChange, now: string): JoinedChange | undefined {
  const [before, written] = [textBefore(change), change.nextContent];
  if (before === undefined || written === undefined) return undefined;
  const previousContent = joinTexts(written, now, before);
  return previousContent === undefined
    ? undefined
    : { ...change, previousContent, nextContent: now };
}

/**
 * A change as its file is now. What its author had written there by the end of the run stays in an undo. What others have
 * only brought back, since the agent had left it out, goes along: it stood there before. The text that is taken back is
 * kept to make the change again.
 */
async function asItIsNow(project: ProjectRecord, change: JoinedChange): Promise<JoinedChange> {
  const { id, nextContent: written, endHash } = change;
  const file = await resolveProjectPath(project, change.path);
  const now = await readCurrentTextIfPresent(file);
  if (now === written) await keepTaken(project.id, id);
  if (now === undefined || now === written) return change;
  const isAsRunLeftIt = endHash !== undefined && digestBytes(Buffer.from(now)).hash === endHash;
  if (!isAsRunLeftIt && !hasOnlyGotBack(textBefore(change), written, now)) return change;
  const joined = beside(change, now);
  if (joined) await keepTaken(project.id, id, now);
  return joined ?? change;
}

/** A change as an undo has found it. */
async function asTaken(projectId: string, change: JoinedChange): Promise<JoinedChange> {
  const text = await readRemoved(projectId, change.id);
  return (text && beside(change, `${text}`)) || change;
}

/** What stands of `others`, which the same reply has made in other files, holds all that was moved together with it. */
export async function revertProjectFileChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
  others: readonly ProjectFileChange[] = [],
): Promise<FileChangeRevertResult> {
  const project = await requireProject(projectId);
  const present = await mapWithConcurrency(joinChanges(changes), 8, (change) =>
    asItIsNow(project, change).catch(() => change),
  );
  const paths = new Set(changes.map(({ path }) => path));
  const elsewhere = joinChanges(others.filter(({ path }) => !paths.has(path)));
  const { done, ...rest } = await restore(projectId, present, elsewhere);
  return { reverted: done, ...rest };
}

export async function applyProjectFileChanges(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<FileChangeApplyResult> {
  const taken = await mapWithConcurrency(joinChanges(changes), 8, async (change) =>
    turned(await asTaken(projectId, change)),
  );
  const { done, ...rest } = await restore(projectId, taken);
  return { applied: done, ...rest };
}
