import { isCloudId } from '../../shared/isCloudId';
import { bridge } from '../bridge/bridge';
import { parseCloudId } from '../cloud/cloudIds';
import { errorText } from './errorText';
import type { MessageRoad } from './messages/messageActions';
import { toast } from './toastStore';

/**
 * Brings the author's works from the cloud to a machine that has none; the host knows whether that is
 * so. Says what came and what did not, and that the works here are copies.
 */
export async function bringCloudWorks(
  { get }: MessageRoad,
  onlyUnfinished: boolean,
): Promise<void> {
  const countLocal = () => get().projects.filter(({ id }) => !isCloudId(id)).length;
  const before = countLocal();
  try {
    const { triggered, synced, skipped, failed } = await bridge.syncCloudProjects(onlyUnfinished);
    if (!triggered) return;
    await get().refreshProjects();
    const cloud = get().projects.filter(({ id }) => isCloudId(id));
    const named = (ids: readonly string[]) => {
      const known = cloud.filter(({ id }) => ids.includes(parseCloudId(id).id));
      if (known.length < ids.length) return `${ids.length} 部作品`;
      return known.map(({ name }) => `《${name}》`).join('、');
    };
    const sentences = [
      synced.length > 0 &&
        `${named(synced)}已复制到这台电脑。它们是副本，原作仍在云端；在副本里写的内容不会传回去。`,
      skipped.length > 0 && `${named(skipped)}太大或不支持下载，仍在云端。`,
      failed.length > 0 && `${named(failed)}没有下载成功，仍在云端。`,
    ];
    get().showNotice('云端作品', sentences.filter(Boolean).join(''), 0);
  } catch (error) {
    // Works may have come all the same; without any, the author has no need to know that one asked.
    await get().refreshProjects();
    if (countLocal() === before) return;
    toast.warning(`云端作品已复制到这台电脑，但没能通知云端：${errorText(error)}`);
  }
}
