import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isCounted } from '../../lib/facts/countedFiles';
import { isTextChapterFileName } from '../../lib/manuscript';
import { createBreather } from '../../shared/breathe';
import { hasOnlyGotBack } from '../../shared/joinTexts';
import { baseName } from '../../shared/paths';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { inNameOrder } from '../../shared/sorting';
import { fileExists } from '../disk/existence';
import type { FileDigest } from '../disk/threads/digests';
import { draftHandlers } from '../projects/drafts';
import { noteWriting } from '../projects/facts/dailySnapshot';
import { isBookContainer } from '../projects/stateRoots';
import { diffText } from './diffText';
import {
  keepTexts,
  type Replacement,
  type Replacements,
  readKeptTexts,
  tellLongTexts,
} from './keptTexts';
import { followFolders } from './ownFolders';
import { type ProjectFileSnapshot, snapshotProjectFiles } from './snapshots';
import { type Authorship, watchWriters, whoWrote } from './whoWrote';

const ACTIONS = ['create', 'modify', 'delete'] as const;

/** The text of one side of a change: empty where there is no file, none for what is no text. */
function textOf(digest: FileDigest | undefined): string | undefined {
  if (!digest) return '';
  const { text } = digest;
  return text && Buffer.from(text.buffer, text.byteOffset, text.byteLength).toString();
}

/** Whether who reads a file as before finds no text in it any more. */
const isGarbled = (before: FileDigest | undefined, after: FileDigest | undefined): boolean =>
  before?.isText === true && before.size > 0 && after?.isText === false;

/** What became of one file; none when it is as it was. */
function describeChange(
  path: string,
  before: FileDigest | undefined,
  after: FileDigest | undefined,
): ProjectFileChange | undefined {
  if (before?.hash === after?.hash) return undefined;
  const [previousContent, nextContent] = [textOf(before), textOf(after)];
  const hasTexts = previousContent !== undefined && nextContent !== undefined;
  return {
    id: randomUUID(),
    action: !before ? 'create' : after ? 'modify' : 'delete',
    path,
    diff: hasTexts ? diffText(previousContent, nextContent) : undefined,
    previousContent: before && previousContent,
    nextContent: after && nextContent,
    previousHash: previousContent === undefined ? before?.hash : undefined,
    nextHash: after?.hash,
    ...(isGarbled(before, after) && { isGarbled: true }),
    status: 'applied',
  };
}

/** Another program may hold a file for a moment: what was not seen is neither new nor deleted. */
function findUnread(...snapshots: readonly ProjectFileSnapshot[]): (path: string) => boolean {
  const places = snapshots
    .flatMap((snapshot) => [...snapshot])
    .flatMap(([place, digest]) => (digest ? [] : [place]));
  const isFolder = (place: string) => place === '' || place.endsWith('/');
  return (path) =>
    places.some((place) => (isFolder(place) ? path.startsWith(place) : path === place));
}

/**
 * What became of one file without others. Each of their steps ends one change and begins the next: an
 * undo goes back to the author's own text, and never behind it.
 */
function describeChanges(
  path: string,
  before: FileDigest | undefined,
  steps: readonly Replacement[],
  after: FileDigest | undefined,
): ProjectFileChange[] {
  // A file that is as it was comes without its text the second time.
  const last = after && after.hash === before?.hash ? before : after;
  const begins = [before];
  const ends: (FileDigest | undefined)[] = [];
  for (const step of steps) {
    // Where others only bring back what the run had left out, its change ends with that.
    if (hasOnlyGotBack(textOf(begins.at(-1)), textOf(step.found), textOf(step.left))) continue;
    ends.push(step.found);
    begins.push(step.left);
  }
  ends.push(last);
  const changes = begins.flatMap((begin, index) => describeChange(path, begin, ends[index]) ?? []);
  const change = changes.at(-1);
  const isAuthors = change?.action === 'modify' && steps.at(-1)?.isAuthors;
  if (!isAuthors || !after || change.nextHash === after.hash) return changes;
  return [...changes.slice(0, -1), { ...change, endHash: after.hash }];
}

/**
 * What happened to the author's files since a snapshot, but for what the author did: new ones, then
 * changed, then deleted.
 */
export async function detectProjectFileChanges(
  project: ProjectRecord,
  before: ProjectFileSnapshot,
  steps: Replacements = new Map(),
  now?: ProjectFileSnapshot,
): Promise<ProjectFileChange[]> {
  const after = now ?? (await snapshotProjectFiles(project, before));
  const isUnread = findUnread(before, after);
  const breathe = createBreather();
  const files: ProjectFileChange[][] = [];
  // Some neither of the two knows: written since the first, and gone before the second.
  for (const path of new Set([...after.keys(), ...before.keys(), ...steps.keys()])) {
    const [begin, end] = [before.get(path) ?? undefined, after.get(path) ?? undefined];
    if (!isUnread(path)) files.push(describeChanges(path, begin, steps.get(path) ?? [], end));
    await breathe();
  }
  // Those of one file stay in their order: an undo begins with the last.
  const place = (changes: ProjectFileChange[]) =>
    ACTIONS.indexOf(changes.at(-1)?.action ?? 'create');
  return inNameOrder(files, ([first]) => first?.path ?? '')
    .sort((a, b) => place(a) - place(b))
    .flat();
}

/** The files of a work from one moment on. */
export interface FollowedFiles {
  readonly count: number;
  /** Documents that are not in UTF-8. */
  readonly otherEncodings?: readonly string[];
  /** Documents in traditional characters, where others are in simplified ones. */
  readonly traditional?: readonly string[];
  changes(): Promise<ProjectFileChange[]>;
  whoWrote(path: string): Authorship;
  end(): Promise<void>;
}

/**
 * With a folder for it, what stood in the files outlasts a killed host (`changesSinceKilled`), and long
 * ones can be brought back as well.
 */
export async function followProjectFiles(
  project: ProjectRecord,
  place?: string,
  runId?: string,
): Promise<FollowedFiles> {
  // The container's folder holds nothing but its own records.
  if (isBookContainer(project))
    return {
      count: 0,
      changes: async () => [],
      whoWrote: (path) => whoWrote(project, '', path),
      end: async () => {},
    };
  let kept: ReturnType<typeof keepTexts> | undefined;
  const writers = watchWriters(project, runId, (news) => kept?.note(news));
  try {
    // On a full disk the agent works without.
    if (place) await mkdir(place, { recursive: true }).catch(() => {});
    const [before, withFolders] = await Promise.all([writers.snapshot(), followFolders(project)]);
    if (place) {
      kept = keepTexts(project, before, place);
      kept.note(writers.isOpen());
      await kept.copied;
    }
    const documents = [...before].filter(([path]) => isTextChapterFileName(baseName(path)));
    const own = documents.filter(([path]) => isCounted(path));
    noteWriting(
      project.id,
      own.flatMap(([, digest]) => digest?.mtimeMs ?? []),
    );
    const pathsOf = (isMeant: (digest: FileDigest) => boolean) =>
      documents.flatMap(([path, digest]) => (digest && isMeant(digest) ? [path] : []));
    const hasSimplified = documents.some(([, digest]) => digest?.isTraditional === false);
    return {
      count: before.size,
      otherEncodings: pathsOf(({ size, isText }) => size > 0 && !isText),
      traditional: pathsOf(({ isTraditional }) => hasSimplified && isTraditional === true),
      async changes() {
        const now = await writers.snapshot(before);
        const changes = await detectProjectFileChanges(project, before, writers.steps(), now);
        return withFolders(kept ? await kept.tell(changes) : changes);
      },
      whoWrote: writers.whoWrote,
      async end() {
        writers.end();
        await kept?.end();
      },
    };
  } catch (error) {
    writers.end();
    throw error;
  }
}

/**
 * What the author saved beside agents is offered again where these have left it out. Where it was whole at the end of the
 * host, the author may have changed it since, on another computer: there it stays as it is.
 */
async function forgetSaved(
  { id }: ProjectRecord,
  isWhole: (path: string, text: string) => boolean,
) {
  for (const { kind, name, text } of await draftHandlers.readDrafts(id, 'saved')) {
    if (isWhole(name, text)) await draftHandlers.forgetDraft(id, kind, name);
  }
}

/**
 * What a run is known to have written before its host was killed, what has come `since`, if a step was at work that may
 * have gone on, and the files into which words came back that it had left out.
 */
export async function changesSinceKilled(
  project: ProjectRecord,
  place: string,
): Promise<
  Record<'known' | 'since', readonly ProjectFileChange[]> & {
    readonly completed: ReadonlyMap<string, string>;
  }
> {
  const kept = await readKeptTexts(place);
  if (!kept) return { known: [], since: [], completed: new Map() };
  const { before, steps, isOpen, leftOut, completed } = kept;
  const after = new Map(kept.after);
  const findSince = async () => (isOpen ? detectProjectFileChanges(project, after) : []);
  for (const { path, previousHash } of await findSince()) {
    if (!previousHash || (await fileExists(join(place, previousHash)))) continue;
    // Nobody has kept how the run had left this long text or picture: all that it did there is one change with the rest.
    const others = steps.get(path)?.at(-1);
    const begin = others ? others.left : before.get(path);
    if (begin) after.set(path, begin);
    else after.delete(path);
  }
  const known = await detectProjectFileChanges(project, before, steps, after);
  const since = await findSince();
  const isUnsure = new Set([...leftOut, ...since.map(({ path }) => path)]);
  const last = new Map([...known, ...since].map((change) => [change.path, change]));
  // A chapter that was only moved would come to stand in its old place as well.
  const isMoved = (path: string, text: string) =>
    last.get(path)?.action === 'delete' &&
    [...last.values()].some(({ nextContent }) => nextContent === text);
  const isWhole = (path: string, text: string) => !isUnsure.has(path) || isMoved(path, text);
  await forgetSaved(project, isWhole).catch(() => {});
  return {
    known: await tellLongTexts(project, known, place),
    since: await tellLongTexts(project, since, place),
    completed,
  };
}
