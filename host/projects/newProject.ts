import { rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { CreateProjectInput, ProjectRecord } from '../../shared/records/project';
import { writeMissingDocument } from '../disk/documents';
import { fileExists, ifPresent } from '../disk/existence';
import { makeFolder } from '../disk/makeFolder';
import { removeFolder } from '../disk/onceReleased';
import { reachFolder } from '../disk/reachFolder';
import { isReadOnly } from '../disk/refusals';
import { ensureUserWorkspace } from './dataRoots';
import { ensureDramaSkeleton } from './dramaSkeleton';
import { folderMark } from './folderMark';
import { NEW_PROJECT_DESCRIPTION, UNNAMED_PROJECT } from './placeholders';
import { sanitizeProjectId } from './projectId';
import { changingProjects, initializeProjectIndex, readProjectIndex } from './projectIndex';
import { readProject, writeProjectMetadata } from './projectStore';
import {
  BOOK_DECON_CONTAINER_ID,
  bookDeconFolder,
  projectStateRoot,
  projectStateRootForNewProject,
  rememberProjectStateRoot,
} from './stateRoots';

async function findFreeId(wanted: string, projectsPath: string): Promise<string> {
  const index = await readProjectIndex();
  for (let copy = 1; ; copy++) {
    const id = copy === 1 ? wanted : `${wanted}-${copy}`;
    // Records that the index has lost may still lie where the new ones would go.
    const newStateRoot = await projectStateRootForNewProject(id);
    const places = [join(projectsPath, id), projectStateRoot(id), newStateRoot];
    const isTaken =
      index.some((entry) => entry.id === id) ||
      (await Promise.all(places.map(fileExists))).includes(true);
    if (!isTaken) return id;
  }
}

/** The documents that a project begins with; those that its folder already has stay. */
async function layDownDocuments(project: ProjectRecord): Promise<void> {
  const { folderPath, name, description, scene } = project;
  try {
    if (scene === 'short-drama') await ensureDramaSkeleton(folderPath, name, description);
    await writeMissingDocument(join(folderPath, 'README.md'), `# ${name}\n\n${description}\n`);
  } catch (error) {
    // What the author keeps on a disk that can only be read is a work all the same.
    if (!isReadOnly(error as NodeJS.ErrnoException)) throw error;
  }
}

/** Brings what a project has from the start. It runs before there is one, which a crash may thus prevent. */
type Furnish = (project: ProjectRecord) => Promise<void>;

/** Only while projects change: nobody else may take the same id. */
export async function createProjectInTurn(
  input: CreateProjectInput,
  furnish: Furnish = async () => {},
): Promise<ProjectRecord> {
  const { projectsPath } = await ensureUserWorkspace();
  const wantedName = input.name.trim() || UNNAMED_PROJECT;
  const wantedId = sanitizeProjectId(wantedName);
  const id = await findFreeId(wantedId, projectsPath);
  const createdAt = new Date().toISOString();
  const project: ProjectRecord = {
    id,
    // Two works that the workbench keeps itself never bear the same name.
    name: input.folderPath || id === wantedId ? wantedName : id,
    description: input.description?.trim() || NEW_PROJECT_DESCRIPTION,
    createdAt,
    updatedAt: createdAt,
    scene: input.scene === 'short-drama' ? 'short-drama' : 'novel',
    folderPath: input.folderPath || join(projectsPath, id),
  };
  rememberProjectStateRoot(id, await projectStateRootForNewProject(id));
  try {
    await makeFolder(project.folderPath);
    await furnish(project);
    await writeProjectMetadata(project, { now: await folderMark(project.folderPath) });
  } catch (error) {
    // The next try, with more room on the disk, shall get the name that its author asked for.
    await removeFolder(projectStateRoot(id)).catch(() => {});
    if (!input.folderPath) await rmdir(project.folderPath).catch(() => {});
    throw error;
  }
  await layDownDocuments(project);
  return project;
}

export async function createProject(
  input: CreateProjectInput,
  furnish?: Furnish,
): Promise<ProjectRecord> {
  await initializeProjectIndex();
  // Before its turn: a silent disk must not hold up the changes of other works.
  if (input.folderPath) {
    await ifPresent(reachFolder(input.folderPath));
  }
  return changingProjects(() => createProjectInTurn(input, furnish));
}

/** The hidden container belongs to no work and is never listed. */
export function ensureBookDeconProject(): Promise<ProjectRecord> {
  return changingProjects(async () => {
    const existing = await readProject(BOOK_DECON_CONTAINER_ID);
    if (existing) return existing;
    const createdAt = new Date().toISOString();
    const container: ProjectRecord = {
      id: BOOK_DECON_CONTAINER_ID,
      name: '拆书',
      description: '拆书独立容器：承载拆书对话与运行，不属于任何写作项目。',
      createdAt,
      updatedAt: createdAt,
      scene: 'novel',
      folderPath: bookDeconFolder(),
    };
    await writeProjectMetadata(container);
    return container;
  });
}
