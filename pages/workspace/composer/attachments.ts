import { conversationKey } from '../../../shared/conversationKey';
import { MAX_IMAGE_COUNT } from '../../../shared/imageLimit';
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

const notify = (title: string, text: string) =>
  useConversationStore.getState().showNotice(title, text);

function attach(key: string, references: readonly RunReference[]): void {
  const workspace = useWorkspaceStore.getState();
  const all = withReferences(composerIn(workspace, key).externalReferences, references);
  let room = MAX_IMAGE_COUNT;
  const externalReferences = all.filter(({ kind }) => kind !== 'image' || room-- > 0);
  workspace.changeComposer(key, { externalReferences });
  // The message would fail as a whole, and its author attach all of them anew.
  if (room < 0) notify('图片没有全部添加', `一次最多添加 ${MAX_IMAGE_COUNT} 张图片。`);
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

/** Answers whether all has come. */
async function attachAll(projectId: string, key: string, files: readonly File[]): Promise<boolean> {
  if (!projectCapabilities(projectId).attachLocalFiles) {
    notify('云项目附件', '暂不支持上传本机附件');
    return false;
  }
  const read = await Promise.allSettled(files.map((file) => referenceOf(projectId, file)));
  const references = read.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
  const failures = read.flatMap((one, i) =>
    one.status === 'rejected'
      ? `${files[i]?.name}：${errorText(one.reason, '无法读取这张图片。')}`
      : [],
  );
  attach(key, references);
  if (failures.length > 0) notify('添加图片失败', failures.join('\n'));
  else if (references.length === 0)
    notify(
      '无法添加拖入的文件',
      '当前环境没有返回文件路径，请在桌面版中拖拽文件，或使用附件按钮选择文件。',
    );
  return failures.length === 0 && references.length > 0;
}

/** Lets the author pick files in the system's own dialog. */
export async function chooseAttachments(projectId: string): Promise<void> {
  const key = placeIn(projectId);
  try {
    attach(key, await bridge.chooseExternalFiles(projectId));
    useWorkspaceStore.getState().incrementComposerFocusSignal();
  } catch (error) {
    notify('选择附件失败', errorText(error, '未能打开系统文件选择器。'));
  }
}
