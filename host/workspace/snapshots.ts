import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectRecord } from '../../shared/records/project';
import { excludedProjectDirectoryNames } from '../constants';
import type { FileDigest } from './bulkReader';
import { digestFiles } from './bulkReading';
import { isUnfinishedDocument } from './documents';

/** What each file of a work was at one moment, by its path in the project. */
export type ProjectFileSnapshot = ReadonlyMap<string, FileDigest>;

const OWN_FOLDERS = ['.quenda', '.dorvane', '.git'];

const isSkipped = (name: string): boolean =>
  OWN_FOLDERS.includes(name) ||
  excludedProjectDirectoryNames.has(name) ||
  isUnfinishedDocument(name);

/** A folder that cannot be read is passed over, and links are not followed. */
async function listPaths(folder: string, prefix = ''): Promise<string[]> {
  const entries = await readdir(join(folder, prefix), { withFileTypes: true }).catch(() => []);
  const kept = entries.filter(({ name }) => !isSkipped(name));
  const paths = await Promise.all(
    kept.map((entry) => {
      const path = `${prefix}${entry.name}`;
      if (entry.isDirectory()) return listPaths(folder, `${path}/`);
      return entry.isFile() ? [path] : [];
    }),
  );
  return paths.flat();
}

/** With an earlier snapshot, only files that are other than then come with their text. */
export async function snapshotProjectFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  earlier: ProjectFileSnapshot = new Map(),
): Promise<ProjectFileSnapshot> {
  const paths = await listPaths(folderPath);
  const digests = await digestFiles(folderPath, paths, earlier);
  const snapshot = new Map<string, FileDigest>();
  digests.forEach((digest, index) => {
    if (digest) snapshot.set(paths[index] as string, digest);
  });
  return snapshot;
}
