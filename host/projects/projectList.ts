import { readdir } from 'node:fs/promises';
import type { ProjectRecord } from '../../shared/records/project';
import { newestFirst } from '../../shared/sorting';
import { ensureUserWorkspace } from './dataRoots';
import { createProjectInTurn } from './newProject';
import { AUTO_CREATED_PROJECT_DESCRIPTION, UNNAMED_PROJECT } from './placeholders';
import { changingProjects, readProjectIndex } from './projectIndex';
import { readProjectOf } from './projectRecord';

async function readAllProjects(): Promise<ProjectRecord[]> {
  const index = await readProjectIndex();
  const { projectsPath } = await ensureUserWorkspace();
  const folders = (await readdir(projectsPath, { withFileTypes: true }))
    .filter((entry) => entry.isDirectory())
    .map((entry) => entry.name);
  const ids = new Set([...index.map((entry) => entry.id), ...folders]);
  const projects = await Promise.all([...ids].map((id) => readProjectOf(id, index)));
  return projects
    .filter((project) => project !== null)
    .sort((a, b) => newestFirst(a.updatedAt, b.updatedAt));
}

/** Newest first, and never empty: an author always has a place to begin. */
export async function listProjects(): Promise<ProjectRecord[]> {
  const projects = await readAllProjects();
  if (projects.length > 0) return projects;
  return changingProjects(async () => {
    const others = await readAllProjects();
    if (others.length > 0) return others;
    const description = AUTO_CREATED_PROJECT_DESCRIPTION;
    return [await createProjectInTurn({ name: UNNAMED_PROJECT, description })];
  });
}
