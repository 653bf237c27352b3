import type { ProjectRecord } from '../../shared/records/project';
import type { FileDigest } from './threads/digests';
import { inThread, inThreads } from './threads/inThread';

/**
 * What each file of a work was at one moment, by its path in the project. Null for a file that was
 * there but could not be read, and for such a folder, whose path ends in "/".
 */
export type ProjectFileSnapshot = ReadonlyMap<string, FileDigest | null>;

/** With an earlier snapshot, only files that are other than then come with their text. */
export async function snapshotProjectFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  earlier: ProjectFileSnapshot = new Map(),
): Promise<ProjectFileSnapshot> {
  const paths = await inThread('listCompared', folderPath);
  const digests = await inThreads(paths, (part) =>
    inThread(
      'digestFiles',
      folderPath,
      part,
      part.map((path) => earlier.get(path)?.hash),
    ),
  );
  return new Map(paths.map((path, index) => [path, digests[index] ?? null]));
}
