import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectRecord } from '../../shared/records/project';
import type { FileDigest } from '../disk/threads/digests';
import { inThread, inThreads } from '../disk/threads/inThread';

/**
 * What each file of a work was at one moment, by its path in the project. Null for a file that was
 * there but could not be read, and for such a folder, whose path ends in "/".
 */
export type ProjectFileSnapshot = ReadonlyMap<string, FileDigest | null>;

async function digest(
  folderPath: string,
  paths: readonly string[],
  earlier?: ProjectFileSnapshot,
): Promise<ProjectFileSnapshot> {
  const digests = await inThreads(paths, (part) =>
    inThread(
      'digestFiles',
      folderPath,
      part,
      part.map((path) => earlier?.get(path)?.hash),
    ),
  );
  return new Map(paths.map((path, index) => [path, digests[index] ?? null]));
}

/** With an earlier snapshot, only files that are other than then come with their text. */
export async function snapshotProjectFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  earlier?: ProjectFileSnapshot,
): Promise<ProjectFileSnapshot> {
  return digest(folderPath, await inThread('listCompared', folderPath), earlier);
}

/** Only what stands at one path: a file, or all files of a folder. */
export async function snapshotPath(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  path: string,
): Promise<ProjectFileSnapshot> {
  const entry = await lstat(join(folderPath, path)).catch(() => undefined);
  if (entry?.isFile()) return digest(folderPath, [path]);
  if (!entry?.isDirectory()) return new Map();
  return digest(folderPath, await inThread('listCompared', folderPath, `${path}/`));
}
