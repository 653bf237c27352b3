import { conversationKey } from '../../../shared/conversationKey';
import { baseName } from '../../../shared/paths';
import type { RunReference } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { attaching } from '../../stores/attaching';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { withReferences } from '../../stores/externalReferences';
import { composerIn, useWorkspaceStore } from '../../stores/workspaceStore';

const isImage = ({ type, name }: File) =>
  type.startsWith('image/') || /\.(?:gif|jpe?g|png|webp)$/i.test(name);

/** The conversation in sight; its author may have turned to another one by the time that a picture is read. */
const placeIn = (projectId: string) =>
  conversationKey(projectId, useWorkspaceStore.getState().selectedConversationId);

function attach(key: string, references: readonly RunReference[]): void {
  const workspace = useWorkspaceStore.getState();
  const { externalReferences } = composerIn(workspace, key);
  workspace.changeComposer(key, {
    externalReferences: withReferences(externalReferences, references),
  });
}

/** Pictures are kept by the project; of other files only the place is noted. */
async function referenceOf(projectId: string, file: File): Promise<RunReference[]> {
  if (isImage(file)) return [await bridge.stageImageAttachment(projectId, file)];
  const path = bridge.getDroppedFilePath(file);
  return path ? [{ kind: 'external-file', label: file.name || baseName(path), path }] : [];
}

/** Adds files that were dropped or pasted to the next message. */
export function attachFiles(projectId: string, files: readonly File[]): Promise<void> {
  const key = placeIn(projectId);
  return attaching(key, attachAll(projectId, key, files));
}

/** Answers whether anything was added. */
async function attachAll(projectId: string, key: string, files: readonly File[]): Promise<boolean> {
  const { showNotice } = useConversationStore.getState();
  if (!projectCapabilities(projectId).attachLocalFiles) {
    showNotice('云项目附件', '暂不支持上传本机附件');
    return false;
  }
  try {
    const references = await Promise.all(files.map((file) => referenceOf(projectId, file)));
    if (references.flat().length > 0) {
      attach(key, references.flat());
      return true;
    }
    showNotice(
      '无法添加拖入的文件',
      '当前环境没有返回文件路径，请在桌面版中拖拽文件，或使用附件按钮选择文件。',
    );
  } catch (error) {
    showNotice('添加图片失败', errorText(error, '无法读取这张图片。'));
  }
  return false;
}

/** Lets the author pick files in the system's own dialog. */
export async function chooseAttachments(projectId: string): Promise<void> {
  const key = placeIn(projectId);
  try {
    attach(key, await bridge.chooseExternalFiles(projectId));
    useWorkspaceStore.getState().incrementComposerFocusSignal();
  } catch (error) {
    useConversationStore
      .getState()
      .showNotice('选择附件失败', errorText(error, '未能打开系统文件选择器。'));
  }
}
