import type { Dirent } from 'node:fs';
import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { normalizeRelativePath } from '../../shared/paths';
import type { ProjectFileEntry } from '../../shared/records/file';
import { excludedProjectDirectoryNames } from '../constants';
import { isMissing } from '../jsonFiles';
import { requireProject } from '../projects/projectStore';
import { isUnfinishedDocument } from './documents';
import { resolveProjectPath, toProjectRelative } from './projectPaths';

/** Names in the order that a Chinese reader expects. */
export const byName = new Intl.Collator('zh-CN').compare;

const isHidden = (name: string): boolean => name.startsWith('.');

export async function readShownEntries(folder: string, includeHidden = false): Promise<Dirent[]> {
  return (await readdir(folder, { withFileTypes: true })).filter(
    ({ name }) => (includeHidden || !isHidden(name)) && !isUnfinishedDocument(name),
  );
}

async function listFolder(
  root: string,
  folder: string,
  includeHidden: boolean,
): Promise<ProjectFileEntry[]> {
  const entries = await Promise.all(
    (await readShownEntries(folder, includeHidden)).map(async ({ name }) => {
      const path = join(folder, name);
      // A dangling link, or a file that went away meanwhile, is no entry; the others stay.
      const details = await stat(path).catch(() => null);
      return (
        details && {
          name,
          path: toProjectRelative(root, path),
          kind: details.isDirectory() ? ('directory' as const) : ('file' as const),
          ...(details.isFile() ? { size: details.size } : {}),
          updatedAt: details.mtime.toISOString(),
        }
      );
    }),
  );
  return entries
    .filter((entry) => entry !== null)
    .filter(({ name, kind }) => kind === 'file' || !excludedProjectDirectoryNames.has(name))
    .sort((a, b) => (a.kind === b.kind ? byName(a.name, b.name) : a.kind === 'file' ? 1 : -1));
}

/** A linked folder may lead out of the project, or round in a circle. */
const isLinked = (path: string): Promise<boolean> =>
  lstat(path).then(
    (details) => details.isSymbolicLink(),
    () => true,
  );

async function listTree(
  root: string,
  folder: string,
  includeHidden: boolean,
): Promise<ProjectFileEntry[]> {
  const entries = await listFolder(root, folder, includeHidden).catch(() => []);
  const below = await Promise.all(
    entries
      .filter(({ kind }) => kind === 'directory')
      .map(async ({ name }) => {
        const child = join(folder, name);
        return (await isLinked(child)) ? [] : listTree(root, child, includeHidden);
      }),
  );
  return [...entries, ...below.flat()];
}

/** A folder that a work does not have yet shows as empty. */
export async function listFiles(
  projectId: string,
  folderPath = '',
  includeHidden = false,
  recursive = false,
): Promise<ProjectFileEntry[]> {
  const project = await requireProject(projectId);
  const path = normalizeRelativePath(folderPath);
  if (!includeHidden && path.split('/').some(isHidden)) return [];
  const root = await resolveProjectPath(project);
  const folder = await resolveProjectPath(project, path);
  if (recursive) {
    return (await listTree(root, folder, includeHidden)).toSorted((a, b) => byName(a.path, b.path));
  }
  return listFolder(root, folder, includeHidden).catch((error) => {
    if (isMissing(error)) return [];
    throw error;
  });
}
