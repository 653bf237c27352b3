import type { FileNews, ProjectFileContent } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../conversationStore';
import { keepAsking } from '../keepAsking';
import { useWorkspaceStore } from '../workspaceStore';
import { followRenames } from './movedDocuments';
import { followDisk, noticeGone } from './openDocument';

/** How often the open document is compared with the disk. */
const LOOK_MS = 2000;

/** Reads a file; from the second time on, that may take until there is something new in it. */
function newsReader() {
  let known: (FileNews & { readonly path: string }) | undefined;
  return async (projectId: string, path: string): Promise<ProjectFileContent> => {
    const before = known?.path === path ? known : undefined;
    const news = await bridge.awaitFileNews(projectId, path, before?.stamp);
    if (news) known = { path, ...news };
    // No news: the file still is what it was.
    return news?.file ?? before?.file ?? bridge.readFile(projectId, path);
  };
}

/** Any program may write to the open document at any time: it follows until it is no longer shown. */
export function keepFollowing(): () => void {
  const readNews = newsReader();
  const { selectedFile } = useWorkspaceStore.getState();
  const { referenceFiles, refreshReferenceFiles } = useConversationStore.getState();
  // Who makes a chapter in another program soon gives it its name there.
  const isListed = referenceFiles.some(({ path }) => path === selectedFile?.path);
  if (selectedFile && !isListed) refreshReferenceFiles().catch(() => {});
  // What the author has typed over a newer text may be taken back, which is no news on the disk.
  const follow = () =>
    followDisk(
      useWorkspaceStore.getState().pendingDiskFilePath === null ? readNews : undefined,
    ).catch(async () => {
      await followRenames(useConversationStore.getState().referenceFiles);
      await noticeGone();
    });
  return keepAsking(follow, LOOK_MS);
}
