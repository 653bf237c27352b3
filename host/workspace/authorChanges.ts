import type { ProjectRecord } from '../../shared/records/project';
import { changingDocuments, copyingFiles } from '../disk/documents';
import { resolveProjectPath, toProjectRelative } from '../disk/projectPaths';
import { digestBytes, type FileDigest, isComparedPath } from '../disk/threads/digests';
import { type ProjectFileSnapshot, snapshotPath, snapshotProjectFiles } from './snapshots';

/** What somebody else did to a file: what stood there, and what stood there afterwards. */
export interface AuthorStep {
  readonly found?: FileDigest;
  readonly left?: FileDigest;
  /** Not the author, but the run of another conversation. */
  readonly isRun?: true;
}

export interface AuthorWatch {
  /**
   * What the author has done to a file since the first snapshot and not taken back, and other runs as well where
   * this one has written to it: each then answers for its own text, and an undo finds that of the other.
   */
  stepsOf(path: string): readonly AuthorStep[];
  /** Also those that neither of two snapshots knows: written by the author, and gone before the second. */
  paths(): Iterable<string>;
  /** The first one is what the agent's work is compared with, and later ones are the comparison. */
  snapshot(earlier?: ProjectFileSnapshot): Promise<ProjectFileSnapshot>;
  end(): void;
}

/** What is just being written is there, and has told of itself. */
async function authorPauses(projectId: string): Promise<void> {
  await changingDocuments(projectId, async () => {});
  await copyingFiles(projectId, async () => {});
}

interface Writer {
  readonly runId: string;
  /** Whether a command was only at work while the file changed, and did not say that it writes there. */
  readonly isGuess?: boolean;
}

interface Listener {
  readonly runId: string | undefined;
  onAuthor(path: string, step: AuthorStep): void;
  onRun(path: string, left: FileDigest | undefined, by: Writer): void;
  /** Whether its run has said that it wrote this text. */
  hasWritten(path: string, text: FileDigest | undefined): boolean;
}

/** Those who compare a work's files, by project. */
const listeners = new Map<string, Set<Listener>>();

/** A long text is kept nowhere but with the run that began before it. */
const isKept = (digest: FileDigest | undefined): boolean => !digest || digest.text !== undefined;

/** Follows what the author does to a work's files, so that none of it is taken for the agent's. */
export function watchAuthor(
  project: ProjectRecord,
  runId?: string,
  onStep: (path: string, left: FileDigest | undefined) => void = () => {},
): AuthorWatch {
  let steps: Map<string, AuthorStep[]> | undefined;
  /** How the author left the files that a snapshot may have read before. */
  let recent = new Map<string, FileDigest | undefined>();
  let first: ProjectFileSnapshot = new Map();
  /** What stood in the files that somebody has written since, and those that this run has written. */
  const texts = new Map<string, FileDigest | undefined>();
  const own = new Set<string>();

  const addStep = (path: string, { found, left, isRun }: AuthorStep) => {
    texts.set(path, left);
    const known = steps?.get(path) ?? [];
    const last = known.at(-1);
    // Save upon save is one step: of an hour's writing only the two ends are kept.
    const isNext = last && last.isRun === isRun && last.left?.hash === found?.hash;
    const step = { found: isNext ? last.found : found, left, ...(isRun && { isRun }) };
    steps?.set(path, [...(isNext ? known.slice(0, -1) : known), step]);
  };
  const listen: Listener = {
    runId,
    onAuthor(path, step) {
      recent.set(path, step.left);
      onStep(path, step.left);
      addStep(path, step);
    },
    onRun(path, left, by) {
      const found = texts.has(path) ? texts.get(path) : (first.get(path) ?? undefined);
      const isNew = found?.hash !== left?.hash;
      const hasWriter = own.has(path) || steps?.get(path)?.some(({ isRun }) => isRun);
      // Who has written over the chapter of another is told only where somebody is known to have written it.
      if (by.isGuess && !(hasWriter && isNew)) return;
      if (by.runId === runId) {
        own.add(path);
        texts.set(path, left);
      } else if (isNew && isKept(found) && isKept(left)) {
        addStep(path, { found, left, isRun: true });
      }
    },
    hasWritten: (path, text) => own.has(path) && texts.get(path)?.hash === text?.hash,
  };
  const others = listeners.get(project.id) ?? new Set();
  listeners.set(project.id, others.add(listen));

  return {
    stepsOf: (path) =>
      (steps?.get(path) ?? []).filter(
        ({ found, left, isRun }) => found?.hash !== left?.hash && (!isRun || own.has(path)),
      ),
    paths: () => steps?.keys() ?? [],
    async snapshot(earlier) {
      await authorPauses(project.id);
      recent = new Map();
      const snapshot = new Map(await snapshotProjectFiles(project, earlier));
      await authorPauses(project.id);
      for (const [path, left] of recent) {
        if (left) snapshot.set(path, left);
        else snapshot.delete(path);
      }
      if (!steps) first = snapshot;
      steps ??= new Map();
      return snapshot;
    },
    end() {
      others.delete(listen);
      if (others.size === 0) listeners.delete(project.id);
    },
  };
}

function tell(projectId: string, path: string, step: AuthorStep): void {
  if (!isComparedPath(path)) return;
  for (const { onAuthor } of listeners.get(projectId) ?? []) onAuthor(path, step);
}

/**
 * A run has written these files: what stands there now is its text, and no other run's. Answers them without those
 * that it was only thought to have written, and another run has.
 */
export async function noteRunTexts(
  project: ProjectRecord,
  by: Writer,
  paths: readonly string[],
): Promise<readonly string[]> {
  const ofOthers = new Set<string>();
  for (const path of paths.filter(isComparedPath)) {
    const left = (await snapshotPath(project, path)).get(path);
    // What cannot be read is nobody's news.
    if (left === null) continue;
    const told = [...(listeners.get(project.id) ?? [])];
    if (by.isGuess && told.some(({ hasWritten }) => hasWritten(path, left))) ofOthers.add(path);
    else for (const { onRun } of told) onRun(path, left, by);
  }
  return paths.filter((path) => !ofOthers.has(path));
}

const digestOf = (content: Uint8Array | string | undefined) =>
  content === undefined ? undefined : digestBytes(Buffer.from(content));

/** The author has put one text in the place of another; none stands for no file. */
export async function noteAuthorText(
  project: ProjectRecord,
  file: string,
  found: Uint8Array | string | undefined,
  left: Uint8Array | string | undefined,
): Promise<void> {
  if (!listeners.has(project.id)) return;
  const path = toProjectRelative(await resolveProjectPath(project), file);
  tell(project.id, path, { found: digestOf(found), left: digestOf(left) });
}

/** Lets the author delete a file or folder, or put one where there was nothing. */
export async function asAuthor<T>(
  project: ProjectRecord,
  path: string,
  change: () => Promise<T>,
): Promise<T> {
  if (!listeners.has(project.id)) return change();
  const found = await snapshotPath(project, path);
  try {
    return await change();
  } finally {
    // Also what was done before it failed.
    const left = await snapshotPath(project, path);
    for (const file of new Set([...found.keys(), ...left.keys()])) {
      tell(project.id, file, {
        found: found.get(file) ?? undefined,
        left: left.get(file) ?? undefined,
      });
    }
  }
}
