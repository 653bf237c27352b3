import { mkdir, realpath, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { ProjectRecord } from '../../shared/records/project';
import { desktop } from '../desktop/port';
import { note } from '../devLog';
import { removeFolder } from '../disk/onceReleased';
import { isInside } from '../disk/projectPaths';
import { reachFolder } from '../disk/reachFolder';
import { followProjectName } from './archive/projectName';
import { ensureUserWorkspace } from './dataRoots';
import { findFolderMark, renewMarks } from './folderMark';
import { isPathSegment } from './projectId';
import { changeProjectIndex, changingProjects, readProjectIndex } from './projectIndex';
import { readProjectOf, recordPath, writeProjectRecord } from './projectRecord';
import { BOOK_DECON_CONTAINER_ID, forgetProjectStateRoot, projectStateRoot } from './stateRoots';

const STATE_FOLDERS = ['artifacts', 'conversations', 'runs', 'skills', 'index'];

const projectNotFound = (id: string): Error => new Error(`Project not found: ${id}`);

export async function readProject(id: string): Promise<ProjectRecord | null> {
  if (!isPathSegment(id)) return null;
  return readProjectOf(id, await readProjectIndex());
}

export async function requireProject(id: string): Promise<ProjectRecord> {
  const project = await readProject(id);
  if (!project) throw projectNotFound(id);
  return project;
}

export async function ensureProjectFolders(id: string): Promise<void> {
  const root = projectStateRoot(id);
  await Promise.all(STATE_FOLDERS.map((folder) => mkdir(join(root, folder), { recursive: true })));
}

/** The marks of the folder in which a project goes on, and of one that it leaves behind. */
interface SeenMarks {
  readonly now?: string;
  readonly left?: string;
}

/** Writes the record and moves the project to the head of the index; only while projects change. */
export async function writeProjectMetadata(
  project: ProjectRecord,
  { now, left }: SeenMarks = {},
): Promise<void> {
  const { id, folderPath } = project;
  const stateRoot = projectStateRoot(id);
  await ensureProjectFolders(id);
  await writeProjectRecord(project);
  if (id === BOOK_DECON_CONTAINER_ID) return;
  const home = desktop.app.getPath('home');
  await changeProjectIndex((entries) => {
    const marks = renewMarks(entries.find((entry) => entry.id === id) ?? {}, now, left);
    return [
      { id, folderPath, stateRoot, home, ...marks },
      ...entries.filter((entry) => entry.id !== id),
    ];
  });
}

/**
 * Changes only the given fields of what is stored now: a run that began an hour ago must not undo a
 * rename made meanwhile. None when the project is gone.
 */
function changeProject(
  id: string,
  change: Partial<Pick<ProjectRecord, 'name' | 'lastConversationId' | 'folderPath'>>,
  marks: SeenMarks & { readonly folderPath?: string } = {},
): Promise<ProjectRecord | null> {
  return changingProjects(async () => {
    const project = await readProject(id);
    if (!project) return null;
    const changed = { ...project, ...change, updatedAt: new Date().toISOString() };
    await writeProjectMetadata(changed, marks.folderPath === changed.folderPath ? marks : {});
    return changed;
  });
}

const MARK_PATIENCE_MS = 1000;

/**
 * Notes that a project was worked on. That work is done: it may not count as failed because the list
 * of works, perhaps on another disk than the work itself, cannot be written.
 */
export async function touchProject(
  id: string,
  change: Pick<ProjectRecord, 'lastConversationId'> = {},
): Promise<void> {
  try {
    const { folderPath } = (await readProject(id)) ?? {};
    // Another folder may have taken its place: a backup, of which nobody has told. The next change looks
    // again where the disk takes its time.
    const late = setTimeout(MARK_PATIENCE_MS, undefined, { ref: false });
    const now = folderPath && (await Promise.race([findFolderMark(folderPath), late]));
    await changeProject(id, change, now ? { folderPath, now } : {});
  } catch (error) {
    note({ scope: 'projects', message: String(error), level: 'error', projectId: id });
  }
}

/** Goes on with a project where its folder lies now, with its conversations and all that it has. */
export async function followFolder(id: string, folderPath: string): Promise<ProjectRecord | null> {
  const before = await readProject(id);
  if (!before) return null;
  // Before its turn, as above: a silent disk must not hold up the changes of other works.
  const [now, left] = await Promise.all([folderPath, before.folderPath].map(findFolderMark));
  return changeProject(id, { folderPath }, { folderPath, now, left });
}

export async function renameProject(id: string, name: string): Promise<ProjectRecord> {
  const wanted = name.trim();
  const before = await readProject(id);
  const project = before && wanted ? await changeProject(id, { name: wanted }) : before;
  if (!before || !project) throw projectNotFound(id);
  if (project.scene === 'short-drama') {
    await followProjectName(id, before.name, project.name).catch(() => {});
  }
  return project;
}

/**
 * Only a folder that the workbench made, directly in its own place, is its to remove, and only while
 * no other work that the author opened lies in it.
 */
async function mayRemove(id: string, folderPath: string, folder: string): Promise<boolean> {
  const { projectsPath } = await ensureUserWorkspace();
  if (dirname(folder) !== (await realpath(projectsPath))) return false;
  // By their names alone: one of the others may lie on a disk that does not answer.
  const works = await readProjectIndex();
  return !works.some(
    (other) =>
      other.id !== id && [folder, folderPath].some((own) => isInside(own, other.folderPath)),
  );
}

export async function takesFolderAlong(id: string): Promise<boolean> {
  const { folderPath = '' } = (await readProject(id)) ?? {};
  const folder = await reachFolder(folderPath).catch(() => undefined);
  return folder !== undefined && mayRemove(id, folderPath, folder);
}

export async function deleteProject(id: string, mayTakeFolder = true): Promise<void> {
  const { folderPath = '' } = (await readProject(id)) ?? {};
  // Asked before its turn: a silent disk must not hold up the changes of other works.
  const folder = mayTakeFolder && (await reachFolder(folderPath).catch(() => undefined));
  await changingProjects(async () => {
    const project = await readProject(id);
    if (!project) return;
    const stateRoot = projectStateRoot(id);
    await changeProjectIndex((entries) => entries.filter((entry) => entry.id !== id));
    // Without its record the project stays away, even when a crash leaves some of its files.
    await rm(recordPath(id), { force: true });
    if (folder && (await mayRemove(id, folderPath, folder))) await removeFolder(folderPath);
    await removeFolder(stateRoot);
    forgetProjectStateRoot(id);
  });
}
