import { normalizeRelativePath } from '../../shared/paths';
import type { ProjectFileEntry } from '../../shared/records/file';
import { requireProject } from '../projects/projectStore';
import { resolveProjectPath, toProjectRelative } from './projectPaths';
import { inThread } from './threads/inThread';

/** The author's files and folders: one level, or all of them in the order of their paths. */
export async function listFiles(
  projectId: string,
  folderPath = '',
  includeHidden = false,
  recursive = false,
): Promise<ProjectFileEntry[]> {
  const project = await requireProject(projectId);
  const path = normalizeRelativePath(folderPath);
  if (!includeHidden && path.split('/').some((part) => part.startsWith('.'))) return [];
  const root = await resolveProjectPath(project);
  const folder = toProjectRelative(root, await resolveProjectPath(project, path));
  const task = recursive ? 'listTree' : 'listFolder';
  return inThread(task, root, folder && `${folder}/`, includeHidden);
}
