import type { ProjectRecord } from '../../shared/records/project';
import type { FileDigest } from './threads/digests';
import { inThread, inThreads } from './threads/inThread';

/** What each file of a work was at one moment, by its path in the project. */
export type ProjectFileSnapshot = ReadonlyMap<string, FileDigest>;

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
  const snapshot = new Map<string, FileDigest>();
  digests.forEach((digest, index) => {
    if (digest) snapshot.set(paths[index] as string, digest);
  });
  return snapshot;
}
