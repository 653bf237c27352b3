import type { ProjectRecord } from '../../shared/records/project';
import { changingDocuments, copyingFiles } from '../disk/documents';
import { resolveProjectPath, toProjectRelative } from '../disk/projectPaths';
import { digestBytes, type FileDigest, isComparedPath } from '../disk/threads/digests';
import { type ProjectFileSnapshot, snapshotPath, snapshotProjectFiles } from './snapshots';

/** What the author did to a file: what stood there, and what stood there afterwards. */
export interface AuthorStep {
  readonly found?: FileDigest;
  readonly left?: FileDigest;
}

export interface AuthorWatch {
  /** What the author has done to a file since the first snapshot and not taken back. */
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

type Listener = (path: string, step: AuthorStep) => void;

/** Those who compare a work's files, by project. */
const listeners = new Map<string, Set<Listener>>();

/** Follows what the author does to a work's files, so that none of it is taken for the agent's. */
export function watchAuthor(
  project: ProjectRecord,
  onStep: (path: string, left: FileDigest | undefined) => void = () => {},
): AuthorWatch {
  let steps: Map<string, AuthorStep[]> | undefined;
  /** How the author left the files that a snapshot may have read before. */
  let recent = new Map<string, FileDigest | undefined>();

  const listen: Listener = (path, { found, left }) => {
    recent.set(path, left);
    onStep(path, left);
    const known = steps?.get(path) ?? [];
    const last = known.at(-1);
    // Save upon save is one step: of an hour's writing only the two ends are kept.
    const isNext = last !== undefined && last.left?.hash === found?.hash;
    steps?.set(
      path,
      isNext ? [...known.slice(0, -1), { ...last, left }] : [...known, { found, left }],
    );
  };
  const others = listeners.get(project.id) ?? new Set();
  listeners.set(project.id, others.add(listen));

  return {
    stepsOf: (path) =>
      (steps?.get(path) ?? []).filter(({ found, left }) => found?.hash !== left?.hash),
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
  for (const listen of listeners.get(projectId) ?? []) listen(path, step);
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
