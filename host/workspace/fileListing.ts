import { normalizeRelativePath } from '../../shared/paths';
import type { FolderListing, ProjectFileEntry } from '../../shared/records/file';
import { ifPresent } from '../disk/existence';
import { folderPrefix, resolveProjectPath } from '../disk/projectPaths';
import { inThread } from '../disk/threads/inThread';
import { untilNew } from '../disk/untilNew';
import { requireProject } from '../projects/projectStore';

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
  // The author may have moved the folder, or its disk is away: the work's conversations still open.
  const root = await ifPresent(resolveProjectPath(project));
  if (root === undefined) return [];
  const task = recursive ? 'listTree' : 'listFolder';
  return inThread(task, root, folderPrefix(root, path), includeHidden);
}

/** What lies in each of the folders that the author has opened, looked at in one go. */
export async function awaitFolderNews(
  projectId: string,
  folders: readonly string[],
  includeHidden: boolean,
  knownStamps: readonly (string | undefined)[] = [],
): Promise<(FolderListing | null)[]> {
  const project = await requireProject(projectId);
  const look = async () => {
    const root = await resolveProjectPath(project);
    const prefixes = folders.map((folder) => folderPrefix(root, folder));
    return inThread('listFolders', root, prefixes, includeHidden, knownStamps);
  };
  return untilNew('folders', look, (lists) => lists.some((list) => list !== null));
}
