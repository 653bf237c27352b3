import type { ProjectFileContent } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import { keepAsking } from '../keepAsking';
import { useWorkspaceStore } from '../workspaceStore';
import { followDisk } from './openDocument';

/** How often the open document is compared with the disk. */
const LOOK_MS = 2000;

interface Known {
  readonly path: string;
  readonly stamp: string;
  readonly file: ProjectFileContent;
}

/** Reads a file; from the second time on, that may take until there is something new in it. */
function newsReader() {
  let last: Known | undefined;
  return async (projectId: string, path: string): Promise<ProjectFileContent> => {
    const known = last?.path === path ? last : undefined;
    const news = await bridge.awaitFileNews(projectId, path, known?.stamp);
    // News without a file say that the known one still stands.
    const now = { path, ...known, ...news } as Known;
    last = now;
    return now.file;
  };
}

/** Any program may write to the open document at any time: it follows until it is no longer shown. */
export function keepFollowing(): () => void {
  const readNews = newsReader();
  // What the author has typed over a newer text may be taken back, which is no news on the disk.
  const follow = () =>
    followDisk(useWorkspaceStore.getState().pendingDiskFilePath === null ? readNews : undefined);
  return keepAsking(follow, LOOK_MS);
}
