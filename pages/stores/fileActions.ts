import { isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import { isCloudId } from '../../shared/isCloudId';
import type { ProjectFileEntry } from '../../shared/records/file';
import { bridge } from '../bridge/bridge';
import { reportedExtension, track } from './analytics';
import type { ConversationStoreAccess } from './conversationState';
import { isGone, loadFromDisk, showDocument } from './documents/openDocument';
import { flushEdits, saveDocument } from './documents/saveDocument';
import { readOnlyReason } from './documents/saveDraft';
import { errorText } from './errorText';
import type { OpenFile } from './rightPanelTabs';
import { toast } from './toastStore';
import { useWorkspaceStore } from './workspaceStore';

/** A file or folder as a tree, a link or a card names it. */
export type FileTarget = Pick<ProjectFileEntry, 'kind' | 'path'> &
  Partial<Pick<ProjectFileEntry, 'name' | 'updatedAt'>> & {
    /** A text names it, not the author: then no link is followed out of the work. */
    readonly isLinked?: boolean;
  };

export interface FileActions {
  /** Shows a file in the files view, or the folder. Fails when the file cannot be read. */
  openFile(target: FileTarget): Promise<void>;
  /** Looks for the words of the tree's filter in the texts of the selected work. */
  search(): Promise<void>;
  /** Takes over what is on disk, in the place of the author's unsaved text. */
  adoptPendingDiskFile(): Promise<void>;
  saveSelectedFile(options?: { readonly showNotice?: boolean }): Promise<void>;
}

const CHANGED_MEANWHILE =
  '磁盘上的文件刚有了别的改动，你的修改没有写入。再保存一次会写入你的内容。';

let savedToast: number | undefined;

/** In passing: authors save while they write, and a dialog would take the next letters. */
function tellSaved(path: string): void {
  if (savedToast !== undefined) toast.dismiss(savedToast);
  savedToast = toast.success(`文件已保存：${path}`);
}

/** Why a file of this kind is only shown, never written. */
function readOnlyNotice(projectId: string, file: OpenFile): [string, string] | undefined {
  const { path } = file;
  if (isCloudId(projectId)) return ['云文件为只读预览', '请通过云端对话修改项目文件。'];
  if (isImagePath(path)) {
    return ['图片为只读预览', '当前文件是图片格式，右侧面板只提供预览，不会作为文本保存。'];
  }
  const reason = readOnlyReason(file);
  if (reason) return ['文件没有保存', reason];
  if (isEditableTextPath(path)) return undefined;
  return ['暂不支持该类文件预览', '当前文件类型不能作为文本编辑或保存。'];
}

export function fileActions({ get, set }: ConversationStoreAccess): FileActions {
  const workspace = () => useWorkspaceStore.getState();
  const isOpen = (path: string) => workspace().selectedFile?.path === path;
  const isSelected = (projectId: string) => workspace().selectedProjectId === projectId;

  const writeOver = async (path: string) => {
    await saveDocument({ overwrites: true });
    tellSaved(path);
  };

  return {
    async openFile({ kind, path, updatedAt, isLinked }) {
      const projectId = get().selectedProject?.id;
      if (projectId === undefined) return;
      workspace().setPendingDiskFilePath(null);
      if (kind === 'directory') {
        workspace().setFileDirectory(path);
        return;
      }
      if (!isEditableTextPath(path)) {
        workspace().setSelectedFile({ path, content: '', ...(updatedAt && { updatedAt }) });
        return;
      }
      // It may be this very file that the author is typing into.
      await flushEdits();
      const file = await bridge.readFile(projectId, path);
      if (!isSelected(projectId)) return;
      if (isLinked && file.isOutside) {
        throw new Error('它指向作品文件夹之外。要查看它，请从文件树打开。');
      }
      track('file_opened', { nodeKind: kind, source: 'workspace_tree' });
      await showDocument(projectId, file);
    },

    async search() {
      const projectId = get().selectedProject?.id;
      const { searchQuery } = workspace();
      if (projectId === undefined) return;
      // What was typed last is to be found as well.
      await flushEdits();
      const hits = await bridge.searchFiles(projectId, searchQuery);
      const isWanted = isSelected(projectId) && workspace().searchQuery === searchQuery;
      if (isWanted) workspace().setSearchResults(hits);
    },

    async adoptPendingDiskFile() {
      const projectId = get().selectedProject?.id;
      const { pendingDiskFilePath: path } = workspace();
      if (projectId === undefined || path === null || !isOpen(path)) return;
      try {
        await loadFromDisk(projectId, path);
      } catch (error) {
        if (await isGone(projectId, path).catch(() => false)) {
          const { questionGone } = await import('./placeQuestions');
          set({ dialogRequest: questionGone(path, () => writeOver(path)) });
        } else get().showNotice('载入磁盘内容失败', errorText(error));
      }
    },

    async saveSelectedFile({ showNotice = true } = {}) {
      const projectId = get().selectedProject?.id;
      const { selectedFile } = workspace();
      if (projectId === undefined || !selectedFile) return;
      const { path } = selectedFile;
      const tell = (title: string, words: string) => {
        if (showNotice) get().showNotice(title, words);
      };
      const readOnly = readOnlyNotice(projectId, selectedFile);
      if (readOnly) return tell(...readOnly);
      try {
        // Someone else's newer text is written over only when the author knows of it and asks for it.
        const overwrites = showNotice && workspace().pendingDiskFilePath === path;
        if (overwrites) {
          const { questionWhere } = await import('./placeQuestions');
          const ask = await questionWhere(projectId, selectedFile, () => writeOver(path));
          if (ask) return set({ dialogRequest: ask });
        }
        const { kind: outcome } = await saveDocument({ overwrites });
        if (outcome === 'saved') {
          track('file_saved', { fileExt: reportedExtension(path), result: 'success' });
        }
        if (showNotice && outcome === 'changed on disk') toast.warning(CHANGED_MEANWHILE);
        else if (showNotice) tellSaved(path);
      } catch (error) {
        tell('保存文件失败', errorText(error));
        throw error;
      }
    },
  };
}
