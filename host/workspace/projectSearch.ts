import type { Dirent } from 'node:fs';
import { extname, join } from 'node:path';
import type { ProjectSearchHit } from '../../shared/records/file';
import { excludedProjectDirectoryNames } from '../constants';
import { requireProject } from '../projects/projectStore';
import { searchFiles } from './bulkReading';
import { byName, readShownEntries } from './fileListing';
import { resolveProjectPath } from './projectPaths';

const MAX_HITS = 80;
const SEARCHED = ['.md', '.txt', '.json', '.csv', '.tsv'];

const inOrder = (entries: readonly Dirent[]): string[] =>
  entries.map(({ name }) => name).sort(byName);

/** In the order of the listings, where sub-folders stand before files. */
async function listSearched(root: string, prefix = ''): Promise<string[]> {
  const entries = await readShownEntries(join(root, prefix)).catch(() => []);
  const folders = entries.filter(
    (entry) => entry.isDirectory() && !excludedProjectDirectoryNames.has(entry.name),
  );
  const files = entries.filter(
    (entry) => !entry.isDirectory() && SEARCHED.includes(extname(entry.name).toLowerCase()),
  );
  const below = await Promise.all(
    inOrder(folders).map((name) => listSearched(root, `${prefix}${name}/`)),
  );
  return [...below.flat(), ...inOrder(files).map((name) => `${prefix}${name}`)];
}

/** The first lines of the author's texts that hold the words, whatever their case. */
export async function searchProjectFiles(
  projectId: string,
  query: string,
): Promise<ProjectSearchHit[]> {
  const words = query.trim().toLowerCase();
  if (!words) return [];
  const root = await resolveProjectPath(await requireProject(projectId));
  return searchFiles(root, await listSearched(root), words, MAX_HITS);
}
