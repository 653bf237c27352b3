import { isEditableTextPath, isImagePath } from '../../shared/fileKinds';
import type {
  ProjectFileChange,
  ProjectFileEntry,
  SkippedFileChange,
} from '../../shared/records/file';
import { withMember } from '../../shared/withMember';
import { bridge } from '../bridge/bridge';
import { isCloudId } from '../bridge/cloudIds';
import {
  flushEdits,
  followDisk,
  loadFromDisk,
  saveDocument,
  showDocument,
} from '../files/openDocument';
import { OTHER_ENCODING } from '../files/saveDraft';
import { fileChangeBatchKey } from '../workspace/diff/fileChanges';
import { track } from './analytics';
import type { ConversationStoreAccess } from './conversationStore';
import { errorText } from './errorText';
import type { OpenFile } from './rightPanelTabs';
import { toast } from './toastStore';
import { useWorkspaceStore } from './workspaceStore';

/** A file or folder as a tree, a link or a card names it. */
export type FileTarget = Pick<ProjectFileEntry, 'kind' | 'path'> &
  Partial<Pick<ProjectFileEntry, 'name' | 'updatedAt'>>;

type FileChangeBatch = readonly ProjectFileChange[];

export interface FileActions {
  /** Shows a file in the files view, or the folder. Fails when the file cannot be read. */
  openFile(target: FileTarget): Promise<void>;
  /** Takes over what is on disk, in the place of the author's unsaved text. */
  adoptPendingDiskFile(): Promise<void>;
  saveSelectedFile(options?: { readonly showNotice?: boolean }): Promise<void>;
  /** After a run: the open file follows, unless it holds unsaved text. */
  reloadOpenFile(projectId: string, changedPaths: readonly string[]): Promise<void>;
  reviewChangedFiles(changes: FileChangeBatch, focusPath?: string): void;
  revertChangedFiles(changes: FileChangeBatch): void;
  applyChangedFiles(changes: FileChangeBatch): void;
}

interface ChangeOutcome {
  readonly done: readonly string[];
  readonly skipped: readonly SkippedFileChange[];
}

/** The two ways of one road: what a reply changed is taken back, or put in again. */
const directions = {
  revert: {
    title: '撤销本次文件变更',
    question: (count: number) =>
      `将尝试撤销这条回复对 ${count} 个文件的本地修改。若文件已被之后的操作改动，会自动跳过以避免覆盖新内容。`,
    verb: '撤销',
    event: 'file_change_reverted',
    partly: '无法撤销全部变更',
    completely: '撤销完成',
    failed: '无法撤销变更',
    run: async (projectId: string, changes: FileChangeBatch): Promise<ChangeOutcome> => {
      const { reverted, skipped } = await bridge.revertFileChanges(projectId, changes);
      return { done: reverted, skipped };
    },
  },
  apply: {
    title: '重新应用文件变更',
    question: (count: number) =>
      `将尝试重新应用这条回复对 ${count} 个文件的本地修改。若文件已在撤销后被改动，会自动跳过以避免覆盖新内容。`,
    verb: '重新应用',
    event: 'file_change_applied',
    partly: '无法重新应用全部变更',
    completely: '重新应用完成',
    failed: '无法重新应用变更',
    run: async (projectId: string, changes: FileChangeBatch): Promise<ChangeOutcome> => {
      const { applied, skipped } = await bridge.applyFileChanges(projectId, changes);
      return { done: applied, skipped };
    },
  },
} as const;

const LISTED_SKIPS = 3;

function outcomeText(verb: string, { done, skipped }: ChangeOutcome): string {
  const sentence = `已${verb} ${done.length} 个文件。`;
  if (skipped.length === 0) return sentence;
  const listed = skipped
    .slice(0, LISTED_SKIPS)
    .map(({ path, reason }) => `${path}（${reason}）`)
    .join('；');
  const more = skipped.length > LISTED_SKIPS ? '。' : '';
  return `${sentence}\n跳过 ${skipped.length} 个文件：${listed}${more}`;
}

const normalizeChangePath = (path: string) => path.replaceAll('\\', '/').replace(/^(?:\.?\/)+/, '');

const extensionOf = (path: string) => /\.([^./\\]+)$/.exec(path)?.[1]?.toLowerCase() ?? 'unknown';

let savedToast: number | undefined;

/** In passing: authors save while they write, and a dialog would take the next letters. */
function tellSaved(path: string): void {
  if (savedToast !== undefined) toast.dismiss(savedToast);
  savedToast = toast.success(`文件已保存：${path}`);
}

export function fileActions({ get, set }: ConversationStoreAccess): FileActions {
  const workspace = () => useWorkspaceStore.getState();
  const isOpen = (path: string) => workspace().selectedFile?.path === path;
  const isSelected = (projectId: string) => workspace().selectedProjectId === projectId;

  const followReverted = async (projectId: string, paths: readonly string[]) => {
    const path = workspace().selectedFile?.path;
    if (path === undefined || !isSelected(projectId) || !paths.includes(path)) return;
    await followDisk().catch(() => {
      if (isOpen(path)) workspace().setSelectedFile(null);
    });
  };

  const change = async (
    direction: keyof typeof directions,
    projectId: string,
    changes: FileChangeBatch,
  ) => {
    const words = directions[direction];
    // The dialog that asked closes first; what is raised before that would go with it.
    const tell = (title: string, text: string) => setTimeout(() => get().showNotice(title, text));
    try {
      const outcome = await words.run(projectId, changes);
      await followReverted(projectId, outcome.done);
      const text = outcomeText(words.verb, outcome);
      if (outcome.skipped.length > 0 || outcome.done.length === 0) {
        tell(words.partly, text);
        return;
      }
      set({
        revertedFileChangeBatchKeys: withMember(
          get().revertedFileChangeBatchKeys,
          fileChangeBatchKey(changes),
          direction === 'revert',
        ),
      });
      workspace().bumpFileTreeRefresh();
      track(words.event, { changeCount: outcome.done.length, result: 'success' });
      tell(words.completely, text);
      await get()
        .refreshProjectData(projectId)
        .catch(() => {});
    } catch (error) {
      tell(words.failed, errorText(error));
    }
  };

  const ask = (direction: keyof typeof directions) => (changes: FileChangeBatch) => {
    const { selectedProject } = get();
    if (!selectedProject || changes.length === 0) return;
    const { title, question, verb } = directions[direction];
    set({
      dialogRequest: {
        id: `${direction}-file-changes-${crypto.randomUUID()}`,
        kind: 'confirm',
        title,
        description: question(new Set(changes.map(({ path }) => path)).size),
        confirmText: verb,
        destructive: direction === 'revert',
        onConfirm: () => change(direction, selectedProject.id, changes),
      },
    });
  };

  /** Why a file of this kind is only shown, never written. */
  const readOnlyNotice = (
    projectId: string,
    { path, isReadOnly }: OpenFile,
  ): [string, string] | undefined => {
    if (isCloudId(projectId)) return ['云文件为只读预览', '请通过云端对话修改项目文件。'];
    if (isImagePath(path)) {
      return ['图片为只读预览', '当前文件是图片格式，右侧面板只提供预览，不会作为文本保存。'];
    }
    if (isReadOnly) return ['文件没有保存', OTHER_ENCODING];
    if (isEditableTextPath(path)) return undefined;
    return ['暂不支持该类文件预览', '当前文件类型不能作为文本编辑或保存。'];
  };

  return {
    async openFile({ kind, path, updatedAt }) {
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
      track('file_opened', { nodeKind: kind, source: 'workspace_tree' });
      showDocument(projectId, file);
    },

    async adoptPendingDiskFile() {
      const projectId = get().selectedProject?.id;
      const { pendingDiskFilePath: path } = workspace();
      if (projectId === undefined || path === null || !isOpen(path)) return;
      try {
        await loadFromDisk(projectId, path);
      } catch (error) {
        get().showNotice('载入磁盘内容失败', errorText(error));
      } finally {
        workspace().setPendingDiskFilePath(null);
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
      if (readOnly) {
        tell(...readOnly);
        return;
      }
      try {
        // Only when the author asks for it is someone else's newer text written over.
        const { kind: outcome } = await saveDocument({ overwrites: showNotice });
        if (outcome === 'saved') {
          track('file_saved', { fileExt: extensionOf(path), result: 'success' });
        }
        if (showNotice) tellSaved(path);
      } catch (error) {
        tell('保存文件失败', errorText(error));
        throw error;
      }
    },

    async reloadOpenFile(projectId, changedPaths) {
      const path = workspace().selectedFile?.path;
      const isChanged =
        path !== undefined &&
        isSelected(projectId) &&
        isEditableTextPath(path) &&
        changedPaths.map(normalizeChangePath).includes(normalizeChangePath(path));
      if (isChanged) await followDisk();
    },

    reviewChangedFiles(changes, focusPath) {
      if (!get().selectedProject || changes.length === 0) return;
      get().openRightPanel();
      workspace().setFileReviewChanges(changes);
      workspace().setFileReviewFocusPath(focusPath ?? null);
      workspace().openRightPanelReviewTab();
    },
    revertChangedFiles: ask('revert'),
    applyChangedFiles: ask('apply'),
  };
}
