import type { FolderQuestion } from '../../shared/records/project';
import type { ConfirmRequest } from './dialogRequest';

/** Asks whether a chosen folder is that of a work. To open it as a new one loses nothing. */
export function folderRequest(
  { projectId, name, lastPlace, isGone }: FolderQuestion,
  answer: (projectId: string, isThisWork: boolean) => Promise<void>,
): ConfirmRequest {
  const place = isGone
    ? `它上次在 ${lastPlace}，现在那里找不到，也许所在的磁盘没有连接。`
    : `它现在的文件夹是 ${lastPlace}，仍然在那里。`;
  return {
    kind: 'confirm',
    title: `选中的是「${name}」的文件夹吗？`,
    description: `${place}如果今后要在选中的文件夹里接着写它，对话和记录都会跟过来；如果只是一份副本，请作为新作品打开。`,
    confirmText: '作为新作品打开',
    onConfirm: () => answer(projectId, false),
    alternative: { text: '就是这部作品', onChoose: () => answer(projectId, true) },
  };
}
