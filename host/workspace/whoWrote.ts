import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isEditableTextPath } from '../../shared/fileKinds';
import type { ProjectRecord } from '../../shared/records/project';
import { changingDocuments, copyingFiles } from '../disk/documents';
import { readIfPresent } from '../disk/existence';
import { resolveProjectPath, resolveWritablePath, toProjectRelative } from '../disk/projectPaths';
import { unlessSilent } from '../disk/reachFolder';
import { replaceDocument } from '../disk/replaceDocument';
import { digestBytes, type FileDigest, isComparedPath } from '../disk/threads/digests';
import { inThread } from '../disk/threads/inThread';
import { describeWorkFiles } from '../disk/workFiles';
import { draftHandlers } from '../projects/drafts';
import { keepRemoved } from '../projects/keptForUndo';
import {
  type KeptNews,
  type KeptWriting,
  longTexts,
  MOST_BYTES,
  type Replacement,
  type Replacements,
} from './keptTexts';
import {
  hasInHand,
  hasOverlappingRootRunWindow,
  isNamedBeside,
  isNamedBy,
  type RunWindow,
  runsWriting,
  stepsAtWork,
} from './runWindows';
import {
  type ProjectFileSnapshot,
  snapshotFiles,
  snapshotPath,
  snapshotProjectFiles,
} from './snapshots';
import { followUnread, type LeftOut } from './unreadWords';

/*
 * Who wrote a file, and when. The author, the agent's runs and other programs share a work's folder, and an undo takes
 * back what one run wrote, and nothing else. Say a chapter reads 雾 when the run 甲 begins:
 *
 *   then it reads   while                                     so the last word was written by
 *   雾外            its model thinks, and no step is at work  another program
 *   雾外甲          a step of 甲 is at work                   甲
 *   雾外甲我        the workbench saves what was typed        the author
 *   雾外甲我乙      a step of the run 乙 is at work           乙
 *
 * So 甲 answers for one change, from 雾外 to 雾外甲. All this is known because the files are looked at whenever the steps
 * of a run begin or end (`changeSteps`). A patch is at work on the files that it names, and a command that only reads on
 * none. While another command runs, nobody can tell who else writes.
 */

const AUTHOR = 'the author';

interface Writing extends Replacement {
  /** The author, or the runs of which one did it; nobody for another program. */
  readonly by: readonly string[];
}

/** Whose a change is that has come about since a run began. */
export interface Authorship {
  /** It is the run's, as far as anybody can tell. */
  readonly isOwn: boolean;
  /** Another run has written there as well. */
  readonly hasOtherWriter: boolean;
  /** Somebody has, and the agent has not read that. */
  readonly isPartlyUnseen?: boolean;
  /** What it has written itself, where words came back into it that it had left out. */
  readonly writtenHash?: string | undefined;
  /** It is, and a command was at work, whose texts nobody can tell from those of others. */
  readonly isBesideCommand?: boolean;
}

/** Tells whose a change is by what has been written there since; of a run whose host was killed, the steps alone tell. */
export function whoWrote(
  { id: projectId }: Pick<ProjectRecord, 'id'>,
  runId: string,
  path: string,
  writings: readonly Writing[] = [],
): Authorship {
  const isOthersAlone = writings.length > 0 && writings.every(({ by }) => !by.includes(runId));
  return {
    isOwn:
      isNamedBy(runId, path) || !(isOthersAlone || hasOverlappingRootRunWindow(projectId, runId)),
    hasOtherWriter:
      isNamedBeside(projectId, runId, path) ||
      writings.some(({ by }) => by.some((one) => one !== runId && one !== AUTHOR)),
  };
}

interface Watcher {
  readonly runId: string;
  readonly unread: ReturnType<typeof followUnread>;
  /** The files that it has written since what it had left out was last put back. */
  readonly latest: Set<string>;
  /** By the files into which words came back that it had left out, the digest of what the run has written itself. */
  readonly completed: Map<string, string>;
  /** The files that the run has written, as it has left them; without a digest where it has deleted one. */
  written(): ReadonlyMap<string, FileDigest | undefined>;
  /** Answers what of it is news. Other files may have been written in the same step. */
  note(
    path: string,
    by: readonly string[],
    left: FileDigest | undefined,
    beside?: () => readonly string[],
  ): Omit<KeptWriting, 'isLeftOut'> | undefined;
  keep(news: KeptNews): Promise<void> | undefined;
}

/** A work's folder, from when somebody begins to compare its files until somebody does so anew. */
interface Folder {
  readonly watchers: Set<Watcher>;
  /** The documents that were saved beside agents, and whether one of these has left out words there unread. */
  readonly leftOut: Map<string, LeftOut>;
  /** When each file was written, and how long it was, at the last look or in the first snapshot. */
  seen?: ReadonlyMap<string, string>;
}

const stampOf = (details?: Pick<FileDigest, 'mtimeMs' | 'size'> | null) =>
  `${details?.mtimeMs} ${details?.size}`;

const folders = new Map<string, Folder>();

const watchersOf = (projectId: string) => [...(folders.get(projectId)?.watchers ?? [])];

/** For the pages, which know only what was saved since this agent began. */
function keepSaved(projectId: string, path: string, unread: Watcher['unread']): void {
  const { text, asRead: startedFrom } = unread.savedWords(path) ?? {};
  if (text === undefined || startedFrom === undefined) return;
  const saved = { kind: 'saved', name: path, startedFrom, text } as const;
  draftHandlers.keepDraft(projectId, saved).catch(() => {});
}

/** Notes what stands in a file: none, once it is gone. Unless told otherwise, it is the work of those who write now. */
function note(
  projectId: string,
  path: string,
  left: FileDigest | undefined,
  by = runsWriting(projectId, path),
  beside?: () => readonly string[],
): void {
  const watchers = watchersOf(projectId);
  const news = watchers.map((watcher) => watcher.note(path, by, left, beside));
  // Of what was left out before a save, its author knows.
  const isLeftOut = !by.includes(AUTHOR) && Boolean(folders.get(projectId)?.leftOut.get(path));
  for (const [index, writing] of news.entries()) {
    if (writing) watchers[index]?.keep({ ...writing, isLeftOut });
  }
  if (isLeftOut) for (const { unread } of watchers) keepSaved(projectId, path, unread);
}

function digestOf(content: Uint8Array | string | undefined): FileDigest | undefined {
  if (content === undefined) return undefined;
  const bytes = Buffer.from(content);
  const digest = digestBytes(bytes);
  if (!digest.text) longTexts.set(digest, bytes);
  return digest;
}

async function noteFound(project: ProjectRecord, paths: readonly string[]): Promise<void> {
  const { id, folderPath } = project;
  const found = [...(await snapshotFiles(project, paths))];
  for (const [path, digest] of found) {
    // What cannot be read is nobody's news.
    if (!digest) continue;
    const isLong = !digest.text && digest.size <= MOST_BYTES && isEditableTextPath(path);
    const read = () => readIfPresent(join(folderPath, path));
    const text = isLong ? await unlessSilent(folderPath, read).catch(() => undefined) : undefined;
    const beside = () =>
      found.flatMap(([other, left]) => (left && other !== path ? textOf(left) : []));
    note(id, path, digestOf(text) ?? digest, undefined, beside);
  }
}

/**
 * Notes what has been written since the last look, and answers whether all could be seen. Whose steps are at work has not
 * changed in between.
 */
async function look(project: ProjectRecord): Promise<boolean> {
  const folder = folders.get(project.id);
  if (!folder?.seen || folder.watchers.size === 0) return true;
  const paths = await inThread('listCompared', project.folderPath);
  // Nobody has deleted the files of a disk that is away, or of a folder that cannot be read.
  if (paths.some((path) => /(?:^|\/)$/.test(path))) return false;
  const details = await describeWorkFiles(project.folderPath, paths);
  const now = new Map(paths.map((path, index) => [path, stampOf(details[index])]));
  const { seen } = folder;
  folder.seen = now;
  const gone = [...seen].filter(([path]) => !now.has(path));
  for (const [path, stamp] of gone) {
    // A file keeps its time and its length when it is moved.
    const to = paths.find((other) => !seen.has(other) && now.get(other) === stamp);
    if (to) for (const { unread } of folder.watchers) unread.onMoved(path, to);
  }
  await noteFound(
    project,
    paths.filter((path) => seen.get(path) !== now.get(path)),
  );
  for (const [path] of gone) note(project.id, path, undefined);
  return true;
}

/**
 * Puts back what an agent has left out unread, before anybody sees its text without: together they are what its step has
 * written.
 */
async function putBack(
  project: ProjectRecord,
  { runId, unread, written, latest, completed }: Watcher,
): Promise<void> {
  const { id } = project;
  const leftOut = folders.get(id)?.leftOut ?? new Map<string, LeftOut>();
  if (latest.size === 0) return;
  const files = written();
  if (![...files.keys()].some(unread.savedWords)) return;
  const missed = [...leftOut].flatMap(([path, isLeftOut]) => (isLeftOut ? path : []));
  const texts = new Map(Array.from(files, ([path, left]) => [path, left && textOf(left)]));
  for (const [path, text] of unread.putBack(texts, (path) => latest.has(path))) {
    const now = texts.get(path) ?? '';
    if (text === now) continue;
    const isAsWritten = (present: Buffer | undefined) => `${present}` === now;
    const isDone = await resolveWritablePath(project, path)
      .then((file) => replaceDocument(file, text, isAsWritten))
      .catch(() => false);
    // Another program may hold the file, or the disk be full: a page tries again, or asks.
    if (!isDone) leftOut.set(path, true);
    if (!isDone) continue;
    const own = files.get(path);
    if (own?.text) {
      // Its next answers may begin with it.
      await keepRemoved(id, own.hash, own.text).catch(() => {});
      completed.set(path, own.hash);
    }
    note(id, path, digestOf(text), [runId]);
  }
  latest.clear();
  // Offered back as well, these words would stand there twice.
  for (const path of missed) {
    if (!leftOut.get(path)) await draftHandlers.forgetDraft(id, 'saved', path).catch(() => {});
  }
  for (const [path, isLeftOut] of leftOut) if (isLeftOut) keepSaved(id, path, unread);
}

/** Whether a step of an agent may be writing to a work's files. */
const isWrittenTo = (projectId: string): boolean =>
  watchersOf(projectId)
    .flatMap(({ runId }) => [...(stepsAtWork(runId)?.values() ?? [])])
    .some((reach) => reach?.size !== 0);

/** Finds out who has written until now, and only then lets steps of a run begin or end. */
export async function changeSteps(
  project: ProjectRecord,
  runId: string,
  change: (steps: RunWindow['steps']) => void,
): Promise<void> {
  // No save comes between what is read and what is noted of it.
  const kept = await changingDocuments(project.id, async () => {
    const steps = stepsAtWork(runId) ?? new Map();
    const next = new Map(steps);
    change(next);
    // While the same ones are at work, a later look tells as much.
    if (isDeepStrictEqual(next, steps)) return [];
    const isSeen = await look(project).catch(() => false);
    const watcher = watchersOf(project.id).find((one) => one.runId === runId);
    if (watcher && isSeen && next.size < steps.size)
      await putBack(project, watcher).catch(() => {});
    change(steps);
    const isOpen = !isSeen || isWrittenTo(project.id);
    const keeping = watchersOf(project.id).map(({ keep }) => keep(isOpen));
    return isOpen ? keeping : [];
  });
  // A step that begins before would be unknown once the host is killed.
  await Promise.all(kept);
}

const bytesOf = (digest: FileDigest) => digest.text ?? longTexts.get(digest);
/** With its byte order mark, as it is written back. */
const textOf = (digest?: FileDigest) =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(digest && bytesOf(digest));
const isKept = (digest?: FileDigest) => !digest || bytesOf(digest) !== undefined;

/**
 * Follows who writes to a work's files, so that nothing of it is taken for the work of this run. `keep` hears all that
 * still tells so once the host has been killed.
 */
export function watchWriters(
  project: ProjectRecord,
  runId = '',
  keep: Watcher['keep'] = () => undefined,
) {
  let first: ProjectFileSnapshot | undefined;
  /** How the author left the files that a snapshot may have read before. */
  let recent = new Map<string, FileDigest | undefined>();
  const writings = new Map<string, readonly Writing[]>();
  const besideCommands = new Set<string>();
  const completed = new Map<string, string>();

  const present = folders.get(project.id);
  const folder: Folder = present?.watchers.size
    ? present
    : { watchers: new Set(), leftOut: new Map() };
  const unread = followUnread(folder.leftOut);
  const watcher: Watcher = {
    runId,
    unread,
    latest: new Set(),
    completed,
    keep,
    written() {
      const isOwn = ({ by }: Writing) => by.includes(runId);
      // One that somebody else has deleted has gone on nowhere.
      const own = [...writings].filter(([, known]) =>
        (known.at(-1)?.left ? known : known.slice(-1)).some(isOwn),
      );
      return new Map(Array.from(own, ([path, known]) => [path, known.at(-1)?.left]));
    },
    note(path, by, left, beside) {
      if (by.includes(AUTHOR)) recent.set(path, left);
      if (!first) return undefined;
      const known = writings.get(path) ?? [];
      const last = known.at(-1);
      const begin = first.get(path) ?? undefined;
      const found = last ? last.left : begin;
      if (found?.hash === left?.hash) return undefined;
      const writing = { path, found, left, by };
      // Save upon save is one step: of an hour's writing only the two ends are kept.
      const isNext = last && isDeepStrictEqual(last.by, by);
      writings.set(path, isNext ? known.with(-1, { ...last, left }) : [...known, writing]);
      const isOwn = by.includes(runId);
      if (isOwn) watcher.latest.add(path);
      else unread.onOthers(path);
      if (isOwn && !hasInHand(runId, path)) besideCommands.add(path);
      if (isOwn || by.length === 0) {
        const texts = [begin, ...known.map((one) => one.left), left];
        unread.onWritten(path, () => texts.map(textOf), isOwn, beside);
      }
      // What another agent or program has written there is no more to be left out unread than its author's words.
      const isOthers = !isOwn && !by.includes(AUTHOR);
      if (isOthers && left && !folder.leftOut.get(path)) {
        unread.onSaved(path, textOf(found), textOf(left));
      }
      // What the run found, the news before that tell.
      const writtenHash = isOwn ? completed.get(path) : undefined;
      return { path, found: isOwn ? undefined : found, left, isOwn, writtenHash };
    },
  };
  folders.set(project.id, folder);
  folder.watchers.add(watcher);

  const ask = (path: string): Authorship => {
    const told = whoWrote(project, runId, path, writings.get(path));
    const isBesideCommand = told.isOwn && besideCommands.has(path);
    const isPartlyUnseen = unread.isPartlyUnseen(path);
    return { ...told, isPartlyUnseen, writtenHash: completed.get(path), isBesideCommand };
  };
  return {
    whoWrote: ask,
    isOpen: () => isWrittenTo(project.id),
    /**
     * What the author has done since the first snapshot and not taken back, and others as well where this run may have
     * written: each then answers for its own text, and an undo finds that of the other.
     */
    steps: (): Replacements =>
      new Map(
        Array.from(writings, ([path, known]) => {
          const isOwn = ask(path).isOwn || known.some(({ by }) => by.includes(runId));
          const isStep = ({ by, found, left }: Writing, index: number) =>
            found?.hash !== left?.hash &&
            (by.includes(AUTHOR) ||
              // What stood there at first is with the run.
              (isOwn && !by.includes(runId) && (index === 0 || isKept(found)) && isKept(left)));
          const steps = known.filter(isStep);
          return [path, steps.map((one) => ({ ...one, isAuthors: one.by.includes(AUTHOR) }))];
        }),
      ),
    /** The first one is what the agent's work is compared with, and later ones are the comparison. */
    async snapshot(earlier?: ProjectFileSnapshot): Promise<ProjectFileSnapshot> {
      if (earlier) await changingDocuments(project.id, () => look(project).catch(() => {}));
      await copyingFiles(project.id, async () => {});
      recent = new Map();
      let snapshot = new Map(await snapshotProjectFiles(project, earlier));
      // What is just being written is there then, and has told of itself.
      await changingDocuments(project.id, async () => {});
      await copyingFiles(project.id, async () => {});
      if (first && snapshot.has('')) {
        // The disk has gone away, with all as it was last seen.
        snapshot = new Map(first);
        recent = new Map(Array.from(writings, ([path, known]) => [path, known.at(-1)?.left]));
      }
      for (const [path, left] of recent) {
        if (left) snapshot.set(path, left);
        else snapshot.delete(path);
      }
      first ??= snapshot;
      folder.seen ??= new Map(Array.from(snapshot, ([path, digest]) => [path, stampOf(digest)]));
      return snapshot;
    },
    end: () => void folder.watchers.delete(watcher),
  };
}

/** What a run has not read of the files that are saved beside it. */
export const unreadBy = (projectId: string, runId: string): Watcher['unread'] | undefined =>
  watchersOf(projectId).find((watcher) => watcher.runId === runId)?.unread;

/**
 * Whether an agent has left out what its author had saved in a document beside it, and it had not read; undefined where
 * nobody has watched.
 */
export async function lacksUnread(project: ProjectRecord, path: string) {
  const hasLeftOut = () => folders.get(project.id)?.leftOut.get(path);
  if (hasLeftOut() !== false) return hasLeftOut();
  // The step that writes there may not have ended.
  return changingDocuments(project.id, async () => {
    const [details] = await describeWorkFiles(project.folderPath, [path]);
    // What is gone from there may have come to another file.
    if (folders.get(project.id)?.seen?.get(path) !== stampOf(details)) await look(project);
    return hasLeftOut();
  });
}

function noteAuthor(
  projectId: string,
  path: string,
  found: FileDigest | undefined,
  left: FileDigest | undefined,
): void {
  if (!isComparedPath(path)) return;
  // What stood there last may have been written since the last look.
  note(projectId, path, found);
  note(projectId, path, left, [AUTHOR]);
  for (const { unread } of watchersOf(projectId)) unread.onSaved(path, textOf(found), textOf(left));
}

/** The author has put one text in the place of another; none stands for no file. */
export async function noteAuthorText(
  project: ProjectRecord,
  file: string,
  found: Uint8Array | string | undefined,
  left: Uint8Array | string | undefined,
): Promise<void> {
  if (watchersOf(project.id).length === 0) return;
  const path = toProjectRelative(await resolveProjectPath(project), file);
  noteAuthor(project.id, path, digestOf(found), digestOf(left));
}

/** Lets the author delete a file or folder, or put one where there was nothing. */
export async function asAuthor<T>(
  project: ProjectRecord,
  path: string,
  change: () => Promise<T>,
): Promise<T> {
  if (watchersOf(project.id).length === 0) return change();
  const found = await snapshotPath(project, path);
  try {
    return await change();
  } finally {
    // Also what was done before it failed.
    const left = await snapshotPath(project, path);
    for (const file of new Set([...found.keys(), ...left.keys()])) {
      noteAuthor(project.id, file, found.get(file) ?? undefined, left.get(file) ?? undefined);
    }
  }
}
