import { refuseLargeImage } from '../../shared/imageLimit';
import { onCloudRunEvent } from '../cloud/cloudRunState';
import { bridgeFor } from './targets';

/** Reads an image of the author's whole and hands it to the project. */
async function stageImageAttachment(projectId: string, file: File) {
  const target = bridgeFor(projectId);
  if (!target) throw new Error('浏览器预览模式不支持添加本地图片。');
  refuseLargeImage(file.size);
  const image = {
    bytes: new Uint8Array(await file.arrayBuffer()),
    label: file.name,
    ...(file.type && { mimeType: file.type }),
  };
  if (!target.stageImageAttachment) throw new Error('当前环境不支持添加本地图片。');
  return target.stageImageAttachment(projectId, image);
}

export const agentOperations = {
  stageImageAttachment,
  /** Runs here and in the cloud; the one function ends both subscriptions. */
  onAgentRunEvent: (listener: Parameters<typeof onCloudRunEvent>[0]) => {
    const endings = [onCloudRunEvent(listener), bridgeFor()?.onAgentRunEvent?.(listener)];
    return () => {
      for (const end of endings) end?.();
    };
  },
};
