import { normalizeRelativePath } from '../../shared/paths';
import type { FileNews } from '../../shared/records/file';
import { resolveProjectPath } from '../disk/projectPaths';
import { inThread } from '../disk/threads/inThread';
import { untilNew } from '../disk/untilNew';
import { requireProject } from '../projects/projectStore';
import { readStampedFile } from './projectFiles';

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
    // What it says may be another text by now, and the next one that of the digest again.
    return readStampedFile(projectId, path);
  };
  return untilNew('document', look, (news) => news !== null);
}
