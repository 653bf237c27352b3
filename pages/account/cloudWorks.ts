import { bridge } from '../bridge/bridge';
import { useConversationStore } from '../stores/conversationStore';
import { noticeRequest } from '../stores/dialogRequest';
import { errorText } from '../stores/errorText';
import { toast } from '../stores/toastStore';
import { accountOperations } from './accountOperations';

/**
 * Brings the author's works from the cloud to a machine that has none; the host knows whether that is
 * so. Says what came and what did not, and that the works here are copies.
 */
export async function bringCloudWorks(): Promise<void> {
  const { ask, refreshProjects } = useConversationStore.getState();
  try {
    const { triggered, synced, skipped, failed } = await bridge.syncCloudProjects();
    if (!triggered) return;
    await refreshProjects();
    const { projects } = await accountOperations.listDesktopCloudProjects();
    const named = (ids: readonly string[]) =>
      projects
        .filter(({ id }) => ids.includes(id))
        .map(({ name }) => `《${name}》`)
        .join('、');
    const sentences = [
      synced.length > 0 &&
        `${named(synced)}已复制到这台电脑。它们是副本，原作仍在云端；在这里写的内容不会传回去。`,
      skipped.length > 0 && `${named(skipped)}太大或不支持下载，仍在云端。`,
      failed.length > 0 && `${named(failed)}没有下载成功，仍在云端。`,
    ];
    ask(noticeRequest('云端作品', sentences.filter(Boolean).join('')));
  } catch (error) {
    // Works may have come all the same; without any, the author has no need to know that one asked.
    const { length } = useConversationStore.getState().projects;
    await refreshProjects();
    if (useConversationStore.getState().projects.length === length) return;
    toast.warning(`云端作品已复制到这台电脑，但没能通知云端：${errorText(error)}`);
  }
}
