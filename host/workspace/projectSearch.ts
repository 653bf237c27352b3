import { MAX_SEARCH_HITS, type ProjectSearchHit } from '../../shared/records/file';
import { resolveProjectPath } from '../disk/projectPaths';
import { inThread, inThreads } from '../disk/threads/inThread';
import { requireProject } from '../projects/projectStore';

/** The first lines of the author's texts that hold the words, whatever their case. */
export async function searchProjectFiles(
  projectId: string,
  query: string,
): Promise<ProjectSearchHit[]> {
  const words = query.trim().toLowerCase();
  if (!words) return [];
  const root = await resolveProjectPath(await requireProject(projectId));
  const paths = await inThread('listSearched', root);
  let found = 0;
  const hits = await inThreads(paths, async (part) => {
    // Parts begin in order, so whatever was found by now stands before this one.
    if (found >= MAX_SEARCH_HITS) return [];
    const inPart = await inThread('searchFiles', root, part, words);
    found += inPart.length;
    return inPart;
  });
  return hits.slice(0, MAX_SEARCH_HITS);
}
