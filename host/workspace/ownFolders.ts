import { ancestorDirectories } from '../../shared/paths';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { inThread } from '../disk/threads/inThread';

/**
 * Tells later which folders have come or gone together with the files in them. An undo leaves none of them empty, while
 * an empty one that its author had made before stays.
 */
export async function followFolders({ folderPath }: ProjectRecord) {
  const list = async () => new Set(await inThread('listFoldersCompared', folderPath));
  const before = await list();
  return async (changes: ProjectFileChange[]): Promise<ProjectFileChange[]> => {
    if (changes.every(({ action }) => action === 'modify')) return changes;
    const after = await list();
    return changes.map((change) => {
      const others = change.action === 'create' ? before : after;
      const own = ancestorDirectories(change.path).filter((folder) => !others.has(folder));
      return own.length > 0 ? { ...change, ownFolders: own } : change;
    });
  };
}
