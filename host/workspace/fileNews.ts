import { normalizeRelativePath } from '../../shared/paths';
import type { FileNews } from '../../shared/records/file';
import { resolveProjectPath } from '../disk/projectPaths';
import { inThread } from '../disk/threads/inThread';
import { untilNew } from '../disk/untilNew';
import { requireProject } from '../projects/projectStore';
import { readProjectFile } from './projectFiles';

/** The open document, once it says something else than the window knows. */
export async function awaitFileNews(
  projectId: string,
  filePath: string,
  knownStamp?: string,
): Promise<FileNews | null> {
  const project = await requireProject(projectId);
  const path = normalizeRelativePath(filePath);
  const look = async (): Promise<FileNews | null> => {
    await resolveProjectPath(project, path);
    const [digest] = await inThread('digestFiles', project.folderPath, [path], [knownStamp]);
    if (digest && digest.hash === knownStamp) return null;
    // Read after its digest: what changes in between is news the next time.
    const file = await readProjectFile(projectId, path);
    return { stamp: digest?.hash ?? '', file };
  };
  return untilNew('document', look, (news) => news !== null);
}
