import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import type { ConfirmRequest } from '../../stores/dialogRequest';
import { forgetFiles } from '../../stores/documents/keptDrafts';
import { errorText } from '../../stores/errorText';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { toast } from '../../stores/toastStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import type { FileTree } from './useFileTree';

/** Asks before a file or a folder goes for good, and takes it out of the tree and the tabs. */
export function deleteRequest(
  projectId: string,
  { kind, name, path }: ProjectFileEntry,
  { refresh, forget }: Pick<FileTree, 'refresh' | 'forget'>,
): ConfirmRequest {
  const isFolder = kind === 'directory';
  const what = isFolder ? '文件夹' : '文件';
  const contents = isFolder ? '及其中的全部内容' : '';
  return {
    kind: 'confirm',
    title: `删除${what}`,
    description: `确定删除${what}「${name}」${contents}吗？此操作不可撤销。`,
    confirmText: '删除',
    destructive: true,
    onConfirm: async () => {
      try {
        await bridge.deleteProjectFile(projectId, path);
        useProjectSiteStore.getState().noteChange(projectId);
        const isGone = (file: string) => file === path || file.startsWith(`${path}/`);
        useWorkspaceStore.getState().closeFiles(isGone);
        await forgetFiles(projectId, isGone);
        forget(isGone);
        await refresh(parentPath(path));
        toast.success(`已删除${what}「${name}」`);
      } catch (error) {
        toast.error(`删除失败：${errorText(error)}`);
      }
    },
  };
}
