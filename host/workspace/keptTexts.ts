import { constants, copyFile, type FileHandle, mkdir, open, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { type FileKind, fileKindOf, isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import { groupBy } from '../../shared/groupBy';
import { joinTexts } from '../../shared/joinTexts';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { decodeDocument, isReadable, isText } from '../disk/documents';
import { fileExists, readIfPresent } from '../disk/existence';
import { removeFolder, renameReleased } from '../disk/onceReleased';
import { unlessSilent } from '../disk/reachFolder';
import { replaceFile } from '../disk/replaceFile';
import { digestBytes, type FileDigest } from '../disk/threads/digests';
import { placeOfRemoved } from '../projects/keptForUndo';
import { diffLongTexts } from './diffText';
import type { ProjectFileSnapshot } from './snapshots';

/*
 * What stood in the files before a run, and what was put there meanwhile, lies in a folder of the run while it works:
 * its host may be killed before it has compared anything. One file there holds the texts of chapters. A whole novel in
 * one document, a picture or a document of another program lies beside it, in a file that bears its digest, and once the
 * run has changed it, with the work's records for as long as these.
 */

/** A whole library of novels. What is longer is no writing, and would hold up the agent. */
export const MOST_BYTES = 32 * 1024 * 1024;

const ONLY_KEPT: ReadonlySet<FileKind> = new Set(['archive', 'audio', 'pdf', 'video']);

/** What an author writes comes first, then covers and portraits, and last what is only kept in the folder. */
const rankOf = (path: string): number =>
  isImagePath(path) ? 1 : ONLY_KEPT.has(fileKindOf(path)) ? 2 : 0;

/** Somebody has put one text in the place of another; none stands for no file. */
export interface Replacement {
  readonly path: string;
  readonly found: FileDigest | undefined;
  readonly left: FileDigest | undefined;
  /** It was the author of the work. */
  readonly isAuthors?: boolean;
}

/** What somebody has written. */
export interface KeptWriting extends Replacement {
  /** It may have been the run. */
  readonly isOwn: boolean;
  /** The text lacks what its author had saved there, and no agent had read. */
  readonly isLeftOut: boolean;
  /** The digest of what the run has written itself, where words came back into it that it had left out. */
  readonly writtenHash?: string | undefined;
}

/** What somebody has written, or whether a step of an agent may be writing from now on. */
export type KeptNews = KeptWriting | boolean;

/** By the files. */
export type Replacements = ReadonlyMap<string, readonly Replacement[]>;

/** Written at once: enough to be fast, and little enough to hold nobody up. */
const FILES_AT_ONCE = 100;
/** Between them the agent starts, for which its author waits. */
const PAUSE_MS = 15;

const recordIn = (place: string): string => join(place, 'texts');

/** Copies what an agent may write over, as far as there is room. */
async function copyLongOriginals(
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

const writeCopy = (file: string, text: Uint8Array): Promise<boolean> =>
  replaceFile(file, text, { temporary: `${file}.new` });

/** Puts a long text beside the copies, as far as there is room; answers whether it was not there yet. */
async function keepLongText(digest: FileDigest | undefined, place: string) {
  const text = digest && longTexts.get(digest);
  const file = join(place, digest?.hash ?? '');
  if (!text || (await fileExists(file))) return false;
  await writeCopy(file, text).catch(() => {});
  return true;
}

/** Keeps a snapshot in a folder for it, and what is done to the files from then on. */
export function keepTexts(project: ProjectRecord, snapshot: ProjectFileSnapshot, place: string) {
  const record = recordIn(place);
  let file: FileHandle | undefined;
  let isUseless = false;
  /** Each piece stands behind its length. */
  const append = async (piece: unknown) => {
    if (isUseless) return;
    const bytes = serialize(piece);
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    await file?.appendFile(Buffer.concat([length, bytes]));
  };
  let writing = Promise.resolve();
  const inTurn = (work: () => Promise<void>) => {
    // The work goes on without it, and a full disk needs the room for better things.
    writing = writing.then(work).catch(async () => {
      isUseless = true;
      await rm(record, { force: true }).catch(() => {});
    });
  };
  inTurn(async () => {
    file = await open(record, 'w');
    const entries = [...snapshot];
    await append(entries.length);
    while (entries.length > 0 && !isUseless) {
      await append(entries.splice(0, FILES_AT_ONCE));
      if (entries.length > 0) await pause(PAUSE_MS);
    }
  });
  /** The long texts that lie there only since a file was left with them, and these files. */
  const passing = new Map<string | undefined, string>();
  // A run that ends soon waits for these alone.
  let keeping = Promise.resolve();
  return {
    copied: copyLongOriginals(project, snapshot, place),
    /** Answers once it outlasts the host, and a power cut as well if a step is to begin. */
    note(news: KeptNews): Promise<void> {
      inTurn(async () => {
        await append(news);
        if (news === true) await file?.datasync().catch(() => {});
      });
      const isKept = writing;
      if (typeof news === 'boolean' || news.isOwn) return isKept;
      const { path, found, left } = news;
      keeping = keeping.then(async () => {
        // Save upon save is one step, and needs no text between its two ends.
        if (found && passing.get(found.hash) === path) {
          passing.delete(found.hash);
          await rm(join(place, found.hash), { force: true });
        } else if (!(await keepLongText(found, place))) passing.delete(found?.hash);
        if (await keepLongText(left, place)) passing.set(left?.hash, path);
        else passing.delete(left?.hash);
      });
      return isKept;
    },
    async tell(changes: readonly ProjectFileChange[]) {
      await keeping;
      return tellLongTexts(project, changes, place);
    },
    async end() {
      isUseless = true;
      await Promise.all([writing, keeping]);
      await file?.close();
      await removeFolder(place);
    },
  };
}

interface KeptTexts {
  readonly before: ProjectFileSnapshot;
  /** What others did. */
  readonly steps: Replacements;
  /** What stood there when somebody last looked. */
  readonly after: ProjectFileSnapshot;
  /** A step was at work then, and may have written since. */
  readonly isOpen: boolean;
  /** The files that lack what their author had saved beside agents. */
  readonly leftOut: ReadonlySet<string>;
  /** By the files into which words came back that the run had left out, the digest of what it has written itself. */
  readonly completed: ReadonlyMap<string, string>;
}

/** What was kept, as far as a killed host has come. None when the snapshot is not whole. */
export async function readKeptTexts(place: string): Promise<KeptTexts | undefined> {
  const bytes = await readFile(recordIn(place)).catch(() => Buffer.alloc(0));
  const pieces: unknown[] = [];
  try {
    for (let at = 0; at < bytes.length; ) {
      const begin = at + 4;
      at = begin + bytes.readUInt32LE(at);
      pieces.push(deserialize(bytes.subarray(begin, at)));
    }
  } catch {
    // The last piece is not whole, or after a power cut there are zeros.
  }
  const [count, ...rest] = pieces;
  const before: ProjectFileSnapshot = new Map(rest.filter(Array.isArray).flat());
  if (before.size !== count) return undefined;
  const news = rest.filter((piece): piece is KeptNews => !Array.isArray(piece));
  const writings = news.filter((piece) => typeof piece !== 'boolean');
  const after = new Map(before);
  const leftOut = new Set<string>();
  const completed = new Map<string, string>();
  for (const { path, left, isLeftOut, writtenHash } of writings) {
    if (writtenHash) completed.set(path, writtenHash);
    if (left) after.set(path, left);
    else after.delete(path);
    if (isLeftOut) leftOut.add(path);
    else leftOut.delete(path);
  }
  const others = writings.filter(({ isOwn }) => !isOwn);
  // An older record does not tell of steps.
  const isOpen = news.findLast((piece) => typeof piece === 'boolean') ?? true;
  return { before, steps: groupBy(others, ({ path }) => path), after, isOpen, leftOut, completed };
}

/** A change, and of a long text what stood in the file, as far as that is known. */
interface Told {
  readonly change: ProjectFileChange;
  readonly before?: Buffer | undefined;
  readonly after?: Buffer | undefined;
}

/** Makes one change of two, between which somebody else has written in other lines. */
function joinTold(former: Told | undefined, next: Told): Told | undefined {
  const texts = [former?.after, next.before, former?.before].filter((text) => text && isText(text));
  if (former?.change.path !== next.change.path || texts.length < 3) return undefined;
  const text = joinTexts(...(texts.map(String) as [string, string, string]));
  return text === undefined ? undefined : { ...next, before: Buffer.from(text) };
}

/** What differs, also where an old editor wrote it. */
function diffOf({ change: { action }, before, after }: Told): string | undefined {
  const sides = [action === 'create' || before, action === 'delete' || after];
  const [old, now] = sides.map((side) =>
    side === true ? '' : side && isReadable(side) ? decodeDocument(side) : undefined,
  );
  return old === undefined || now === undefined ? undefined : diffLongTexts(old, now);
}

const isLong = ({ action, path, previousContent, nextContent }: ProjectFileChange): boolean =>
  isEditableTextPath(path) &&
  ((action !== 'create' && previousContent === undefined) ||
    (action !== 'delete' && nextContent === undefined));

/**
 * Of the copies, those stay that an undo needs. They also tell what has changed: of a text that was ever too long, the
 * record holds the lines that differ, since one side alone would look like all that there was.
 */
export async function tellLongTexts(
  { id, folderPath }: ProjectRecord,
  detected: readonly ProjectFileChange[],
  place: string,
): Promise<ProjectFileChange[]> {
  const long = new Set(detected.filter(isLong).map(({ path }) => path));
  const read = (file: string) => readIfPresent(file).catch(() => undefined);
  const sideOf = async (content: string | undefined, hash = '') => {
    if (content !== undefined) return Buffer.from(content);
    // Each round of a goal asks anew, and the one before it has kept the copy.
    return (await read(join(place, hash))) ?? (hash ? read(placeOfRemoved(id, hash)) : undefined);
  };
  const told: Told[] = [];
  for (const change of detected) {
    const { path, previousContent, nextContent, previousHash, nextHash } = change;
    if (!long.has(path)) {
      told.push({ change });
      continue;
    }
    const left = (await sideOf(nextContent, nextHash)) ?? (await read(join(folderPath, path)));
    // Somebody may have written to it since.
    const after = left && digestBytes(left).hash === nextHash ? left : undefined;
    const next = { change, before: await sideOf(previousContent, previousHash), after };
    const joined = joinTold(told.at(-1), next);
    if (joined) told.pop();
    told.push(joined ?? next);
  }
  const keep = async (hash: string, text: Buffer | undefined): Promise<boolean> => {
    const kept = placeOfRemoved(id, hash);
    await mkdir(dirname(kept), { recursive: true });
    // It was too long to be copied, or is none of the copies.
    await renameReleased(join(place, hash), kept).catch(() => text && writeCopy(kept, text));
    return true;
  };
  const changes: ProjectFileChange[] = [];
  for (const one of told) {
    const { previousContent, nextContent, ...change } = one.change;
    const previousHash = one.before ? digestBytes(one.before).hash : change.previousHash;
    const isKept = !previousHash || (await keep(previousHash, one.before).catch(() => false));
    if (!long.has(change.path)) changes.push(one.change);
    else
      changes.push({ ...(isKept ? { ...change, previousHash } : one.change), diff: diffOf(one) });
  }
  return changes;
}
