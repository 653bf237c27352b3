import type { FileNews, ProjectFileContent } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../conversationStore';
import { keepAsking } from '../keepAsking';
import { useWorkspaceStore } from '../workspaceStore';
import { followDisk, noticeGone } from './openDocument';

/** How often the open document is compared with the disk. */
const LOOK_MS = 2000;

/** Reads a file; from the second time on, that may take until there is something new in it. */
function newsReader() {
  let known: (FileNews & { readonly path: string }) | undefined;
  return async (projectId: string, path: string): Promise<ProjectFileContent> => {
    // What the page has not taken over is news still: its author may take back what stands in the way.
    const isTaken = known?.file.content === useWorkspaceStore.getState().selectedFile?.content;
    const before = known?.path === path && isTaken ? known : undefined;
    const news = await bridge.awaitFileNews(projectId, path, before?.stamp);
    if (news) known = { path, ...news };
    // No news: the file still is what it was.
    return news?.file ?? before?.file ?? bridge.readFile(projectId, path);
  };
}

/** The open document follows its file: what the file says, and where it lies. */
export async function follow(read = bridge.readFile): Promise<void> {
  const { refreshReferenceFiles } = useConversationStore.getState();
  const readInPlace = async (projectId: string, path: string) => {
    const file = await read(projectId, path);
    // This may be another chapter, which has come here from its own place.
    const { selectedFile } = useWorkspaceStore.getState();
    if (file.content !== selectedFile?.content) await refreshReferenceFiles().catch(() => {});
    return file;
  };
  try {
    await followDisk(readInPlace);
  } catch {
    await refreshReferenceFiles();
    await noticeGone();
  }
}

/** Any program may write to the open document at any time: it follows until it is no longer shown. */
export function keepFollowing(): () => void {
  const readNews = newsReader();
  return keepAsking(() => follow(readNews), LOOK_MS);
}
