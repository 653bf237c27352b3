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

/** Only what stands at these paths. Files that are as they were known to be come without their text. */
export async function snapshotFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  paths: readonly string[],
  known?: ReadonlyMap<string, { readonly hash?: string | undefined } | null>,
): Promise<ProjectFileSnapshot> {
  const digests = await inThreads(paths, (part) =>
    inThread(
      'digestFiles',
      folderPath,
      part,
      part.map((path) => known?.get(path)?.hash),
    ),
  );
  return new Map(paths.map((path, index) => [path, digests[index] ?? null]));
}

/** With an earlier snapshot, only files that are other than then come with their text. */
export async function snapshotProjectFiles(
  project: Pick<ProjectRecord, 'folderPath'>,
  earlier?: ProjectFileSnapshot,
): Promise<ProjectFileSnapshot> {
  return snapshotFiles(project, await inThread('listCompared', project.folderPath), earlier);
}

/** Only what stands at one path: a file, or all files of a folder. */
export async function snapshotPath(
  project: Pick<ProjectRecord, 'folderPath'>,
  path: string,
): Promise<ProjectFileSnapshot> {
  const { folderPath } = project;
  const entry = await lstat(join(folderPath, path)).catch(() => undefined);
  if (entry?.isFile()) return snapshotFiles(project, [path]);
  if (!entry?.isDirectory()) return new Map();
  return snapshotFiles(project, await inThread('listCompared', folderPath, `${path}/`));
}
