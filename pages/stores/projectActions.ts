import { conversationKey } from '../../shared/conversationKey';
import { baseName } from '../../shared/paths';
import type { ProjectRecord, ProjectScene } from '../../shared/records/project';
import { bridge } from '../bridge/bridge';
import type { ListedProject, ProjectLocation } from '../bridge/projectOperations';
import { track } from './analytics';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { forgetComposers } from './documents/keptComposers';
import { forgetDraft, keptDrafts } from './documents/keptDrafts';
import { flushEdits } from './documents/saveDocument';
import { errorText } from './errorText';
import { folderRequest } from './folderRequest';
import type { MessageRoad } from './messages/messageActions';
import { selectFirstConversation } from './projectLists';
import { useProjectSiteStore } from './projectSiteStore';
import { useSettingsStore } from './settingsStore';
import { toast } from './toastStore';
import { useWorkspaceStore } from './workspaceStore';

export interface NewProject {
  readonly name: string;
  readonly scene: ProjectScene;
  readonly location: ProjectLocation;
  readonly description: string;
}

/** What an author does with a work. */
export interface ProjectActions extends Pick<SharedActions, 'openFolder' | 'openProject'> {
  createProject(input: NewProject): Promise<void>;
  openCreateProjectDialog(): void;
  openProjectFromFolderDialog(): void;
  openProjectDirectory(project: ListedProject): Promise<void>;
  exportProjectLog(project: ListedProject): Promise<void>;
  renameProject(project: ListedProject): void;
  deleteProject(project: ListedProject): Promise<void>;
}

/** Shows the work at a glance beside the conversation, or its files where the author has no such tab. */
function showWork(): void {
  const workspace = useWorkspaceStore.getState();
  const { projectSiteEnabled, setRightPanelCollapsed } = useSettingsStore.getState();
  workspace.setActivePage('workspace');
  workspace.resetRightPanelTabs();
  if (projectSiteEnabled) workspace.setRightPanelTab('projectSite');
  else workspace.addRightPanelFileTab();
  setRightPanelCollapsed(false);
}

const LONG_TOAST = 5200;

const LOSSES = {
  cloud: '它会从云端永久删除，其中的文件和对话都无法恢复。',
  folder: '它的文件夹和里面的全部文稿会永久删除，对话、档案和改动记录也一样，都无法恢复。',
  records: '它的对话、档案和改动记录会永久删除；文件夹留在原处，其中的文稿不受影响。',
};

async function findLoss({ id, location }: ListedProject): Promise<keyof typeof LOSSES> {
  if (location === 'cloud') return 'cloud';
  return (await bridge.takesFolderAlong(id).catch(() => true)) ? 'folder' : 'records';
}

export function projectActions(
  access: ConversationStoreAccess,
  { threads, scroll, presentation }: MessageRoad,
): ProjectActions {
  const { get, set, writeState } = access;
  const workspace = () => useWorkspaceStore.getState();

  /** Shows the work that a folder was opened as; without one, there may be a question about it. */
  async function showOpened(
    record: ProjectRecord | null,
    known: ReadonlySet<string>,
  ): Promise<void> {
    if (!record) {
      const question = await bridge.readFolderQuestion();
      const answer = async (id: string, isThisWork: boolean) =>
        showOpened(await bridge.answerFolderQuestion(id, isThisWork), known);
      if (question) set({ dialogRequest: folderRequest(question, answer) });
      return;
    }
    const project: ListedProject = { ...record, location: 'local' };
    writeState({
      projects: [project, ...get().projects.filter(({ id }) => id !== project.id)],
      projectConversations: { [project.id]: [], ...get().projectConversations },
    });
    if (known.has(project.id)) return get().openProject(project);
    get().createConversationForProject(project);
    showWork();
  }

  return {
    async createProject(input) {
      const project = await bridge.createProject(input);
      track('project_created', { source: 'workspace' });
      writeState({
        projects: [project, ...get().projects.filter(({ id }) => id !== project.id)],
        projectConversations: { ...get().projectConversations, [project.id]: [] },
        conversations: [],
      });
      threads.setMessages(conversationKey(project.id), []);
      workspace().setSelection(project.id, null);
      showWork();
    },

    openCreateProjectDialog: () => useSettingsStore.getState().setCreationPageOpen(true),

    openProjectFromFolderDialog: () =>
      set({
        dialogRequest: {
          kind: 'project-create',
          mode: 'existing',
          title: '打开本地文件夹',
          description: '选择本地文件夹；已存在的项目会直接打开。',
          name: '',
          confirmText: '选择文件夹',
          onConfirm: ({ scene }) => get().openFolder(scene),
        },
      }),

    async openFolder(scene) {
      const known = new Set(get().projects.map(({ id }) => id));
      await showOpened(await bridge.openProjectFolder(scene), known);
    },

    openProject(project) {
      track('project_opened', { source: 'workspace' });
      selectFirstConversation(access, project.id);
      showWork();
    },

    openProjectDirectory: ({ id }) =>
      bridge.openProjectDirectory(id).catch((error) => {
        toast.error(errorText(error));
      }),

    async exportProjectLog({ id }) {
      // A work of years takes a while.
      const begun = toast.success('已开始打包项目日志，完成后会告诉你。', 0);
      try {
        const { filePath } = await bridge.exportProjectLog(id);
        toast.success(`项目日志已打包：${baseName(filePath)}`, LONG_TOAST);
      } catch (error) {
        const reason = errorText(error);
        const text = reason ? `打包项目日志失败：${reason}` : '打包项目日志失败，请稍后重试。';
        toast.error(text, LONG_TOAST);
      } finally {
        toast.dismiss(begun);
      }
    },

    renameProject: ({ id, name: oldName, location }) =>
      set({
        dialogRequest: {
          kind: 'prompt',
          title: '重命名项目',
          description: '为当前工作空间设置一个新的显示名称。',
          label: '项目名称',
          value: oldName,
          confirmText: '保存',
          onConfirm: async (name) => {
            if (name === oldName) return;
            const renamed = { ...(await bridge.renameProject(id, name)), location };
            writeState({
              projects: get().projects.map((project) => (project.id === id ? renamed : project)),
            });
          },
        },
      }),

    async deleteProject(project) {
      const { id, name } = project;
      const loss = await findLoss(project);
      await flushEdits();
      const unsaved = loss === 'records' ? await keptDrafts(id).catch(() => []) : [];
      const paths = unsaved.map(({ selectedFile }) => selectedFile?.path ?? '');
      const words = `「${paths.join('」「')}」里还有没存进文件的文字，会一起删除：想留着，请先打开它确认。`;
      set({
        dialogRequest: {
          kind: 'confirm',
          destructive: true,
          title: '删除项目',
          description: `确定删除「${name}」吗？${LOSSES[loss]}${paths.length > 0 ? words : ''}`,
          confirmText: '删除',
          onConfirm: async () => {
            // A folder of the author's own stays, and with it what was typed last.
            await flushEdits();
            await bridge.deleteProject(id, loss === 'folder');
            track('project_deleted', { source: 'workspace' });
            // Its folder may come back as a work with the same id, and of another kind.
            const site = useProjectSiteStore.getState();
            if (site.projectId === id) site.resetProjectSite();
            const projects = get().projects.filter((project) => project.id !== id);
            if (threads.isSelected(id)) {
              workspace().closeFiles(() => true);
              for (const path of paths) void forgetDraft(id, path);
              if (projects[0]) selectFirstConversation(access, projects[0].id);
              else workspace().setSelection(null, null);
            }
            const { [id]: conversations = [], ...projectConversations } =
              get().projectConversations;
            for (const conversation of [null, ...conversations]) {
              const key = conversationKey(id, conversation?.id);
              presentation.clearRunStreamState(key);
              threads.forget(key);
            }
            forgetComposers(id);
            scroll.removeScrollPositionsForProject(id);
            writeState({ projects, projectConversations });
          },
        },
      });
    },
  };
}
