import { conversationKey } from '../../shared/conversationKey';
import { sortConversations } from '../../shared/conversationOrder';
import { baseName } from '../../shared/paths';
import type { ConversationRecord } from '../../shared/records/conversation';
import type { ProjectScene } from '../../shared/records/project';
import { bridge } from '../bridge/bridge';
import type { ListedProject, ProjectLocation } from '../bridge/projectOperations';
import { track } from './analytics';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { forgetComposers, recallComposers } from './documents/keptComposers';
import { moveOlderDrafts } from './documents/olderDrafts';
import { flushEdits } from './documents/openDocument';
import { errorText } from './errorText';
import type { MessageRoad } from './messages/messageActions';
import { useSettingsStore } from './settingsStore';
import { toast } from './toastStore';
import { keepUnchanged } from './unchanged';
import { useWorkspaceStore } from './workspaceStore';

export interface NewProject {
  readonly name: string;
  readonly scene: ProjectScene;
  readonly location: ProjectLocation;
  readonly description: string;
}

export interface ProjectActions
  extends Pick<
    SharedActions,
    | 'refreshProjects'
    | 'refreshAllConversations'
    | 'refreshProjectData'
    | 'refreshReferenceFiles'
    | 'openFolder'
    | 'openProject'
  > {
  createProject(input: NewProject): Promise<void>;
  openCreateProjectDialog(): void;
  openProjectFromFolderDialog(): void;
  openProjectDirectory(project: ListedProject): Promise<void>;
  exportProjectLog(project: ListedProject): Promise<void>;
  renameProject(project: ListedProject): void;
  deleteProject(project: ListedProject): void;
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

type Conversations = readonly ConversationRecord[];
type Works = readonly ListedProject[];

/** A late answer, without the works that were deleted since it was asked for, and with those begun. */
function withChangesSince(before: Works, now: Works, answer: Works): Works {
  const isIn = (works: Works) => (work: ListedProject) => works.some(({ id }) => id === work.id);
  const isNew = (work: ListedProject) => !isIn(before)(work);
  return [
    ...now.filter((work) => isNew(work) && !isIn(answer)(work)),
    ...answer.filter((work) => isNew(work) || isIn(now)(work)),
  ];
}

export function projectActions(
  { get, set, writeState }: ConversationStoreAccess,
  { threads, scroll, presentation, queue }: MessageRoad,
): ProjectActions {
  const workspace = () => useWorkspaceStore.getState();

  const selectFirstConversation = (projectId: string) => {
    const conversations = get().projectConversations[projectId] ?? [];
    writeState({ conversations });
    workspace().setSelection(projectId, conversations[0]?.id ?? null);
  };

  /** A list that cannot be read stays as it is known. */
  const readConversations = (projectId: string): Promise<Conversations> =>
    bridge
      .listConversations(projectId)
      .then(sortConversations, () => get().projectConversations[projectId] ?? []);

  /** The host's records do not tell of runs in progress. */
  const withRuns = (projectId: string, read: Conversations): Conversations => {
    const { runningRunTokens, messageQueue } = get();
    const scheduled = messageQueue.scheduled?.map((run) =>
      conversationKey(run.projectId, run.conversationId),
    );
    return read.map((conversation) => {
      const key = conversationKey(projectId, conversation.id);
      const isAtWork = key in runningRunTokens || scheduled?.includes(key);
      return isAtWork ? { ...conversation, status: 'running' } : conversation;
    });
  };

  /**
   * What was read, unless the store knows better by now: a conversation may have begun since, or a run
   * have ended.
   */
  const newest = (
    projectId: string,
    before: Conversations | undefined,
    read: Conversations | undefined,
  ): Conversations | undefined => {
    const known = get().projectConversations[projectId];
    return known === before && read ? keepUnchanged(known, withRuns(projectId, read)) : known;
  };

  const refreshConversations = async (projectIds: readonly string[]) => {
    const { projectConversations: before } = get();
    const lists = new Map(
      await Promise.all(projectIds.map(async (id) => [id, await readConversations(id)] as const)),
    );
    const projectConversations = Object.fromEntries(
      get().projects.flatMap(({ id }) => {
        const list = newest(id, before[id], lists.get(id));
        return list ? [[id, list]] : [];
      }),
    );
    const selected = projectConversations[workspace().selectedProjectId ?? ''];
    writeState({ projectConversations, ...(selected && { conversations: selected }) });
  };

  const knownIn = (location: ProjectLocation) =>
    get().projects.filter((project) => project.location === location);

  /** Lists the works, and reads what belongs to those that were just found. */
  const showProjects = async (projects: Works, found: Works) => {
    writeState({ projects: keepUnchanged(get().projects, projects) });
    // The queue may have been read first: its messages wait until their works are known.
    queue.startWaiting();
    const ids = found.map(({ id }) => id);
    await moveOlderDrafts(ids);
    const isSelected = projects.some(({ id }) => id === workspace().selectedProjectId);
    if (projects[0] && !isSelected) {
      // The author waits for this one, and for the others only when looking through the list.
      const first = [projects[0].id];
      await Promise.all([refreshConversations(first), recallComposers(first)]);
      selectFirstConversation(projects[0].id);
    }
    await recallComposers(ids);
    await refreshConversations(ids);
  };

  return {
    async refreshProjects() {
      set({ isLoadingProjects: true });
      try {
        const local = await bridge.listProjects();
        await showProjects([...local, ...knownIn('cloud')], local);
      } finally {
        set({ isLoadingProjects: false });
      }
      // The service may take its time, or never answer: nobody's own works wait for that.
      const before = knownIn('cloud');
      const answer = await bridge.listCloudProjects().catch((error) => {
        toast.error(`云项目加载失败：${errorText(error)}`);
        // The author may be in the middle of one.
        return knownIn('cloud');
      });
      const now = knownIn('cloud');
      const cloud = withChangesSince(before, now, answer);
      if (cloud.length > 0 || now.length > 0) {
        await showProjects([...knownIn('local'), ...cloud], cloud);
      }
    },

    refreshAllConversations: () => refreshConversations(get().projects.map(({ id }) => id)),

    async refreshProjectData(projectId) {
      const before = get().projectConversations[projectId];
      const [list, skillConfig, skills] = await Promise.all([
        readConversations(projectId),
        bridge.getSkillConfig(projectId).catch(() => null),
        bridge.listSkills(projectId).catch(() => []),
      ]);
      if (workspace().selectedProjectId !== projectId) return;
      const conversations = newest(projectId, before, list) ?? [];
      const { selectedConversationId } = workspace();
      writeState({
        conversations,
        projectConversations: { ...get().projectConversations, [projectId]: conversations },
        skillConfig,
        skills,
      });
      const isGone =
        selectedConversationId !== null &&
        !conversations.some(({ id }) => id === selectedConversationId);
      if (isGone) workspace().setSelectedConversationId(conversations[0]?.id ?? null);
      void get().keepSkillsUpToDate(projectId);
    },

    async refreshReferenceFiles() {
      const projectId = workspace().selectedProjectId;
      if (!projectId) return;
      const { showHiddenDirectories } = useSettingsStore.getState();
      const referenceFiles = await bridge.listFiles(projectId, '', showHiddenDirectories, true);
      if (workspace().selectedProjectId === projectId) set({ referenceFiles });
    },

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
      workspace().openNewSheet();
      showWork();
    },

    openCreateProjectDialog: () => useSettingsStore.getState().setCreationPageOpen(true),

    openProjectFromFolderDialog: () =>
      set({
        dialogRequest: {
          id: `open-project-folder-${crypto.randomUUID()}`,
          kind: 'project-create',
          mode: 'existing',
          title: '打开本地文件夹',
          description: '先选择项目类型，再选择本地文件夹；已存在的项目会直接打开。',
          name: '',
          scene: 'novel',
          confirmText: '选择文件夹',
          onConfirm: ({ scene }) => get().openFolder(scene),
        },
      }),

    async openFolder(scene) {
      const known = new Set(get().projects.map(({ id }) => id));
      const record = await bridge.openProjectFolder(scene);
      if (!record) return;
      const project: ListedProject = { ...record, location: 'local' };
      writeState({
        projects: [project, ...get().projects.filter(({ id }) => id !== project.id)],
        projectConversations: { [project.id]: [], ...get().projectConversations },
      });
      if (known.has(project.id)) {
        get().openProject(project);
        return;
      }
      get().createConversationForProject(project);
      showWork();
    },

    openProject(project) {
      track('project_opened', { source: 'workspace' });
      selectFirstConversation(project.id);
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
          id: `rename-project-${id}`,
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

    deleteProject: ({ id, name, location }) =>
      set({
        dialogRequest: {
          id: `delete-project-${id}`,
          kind: 'confirm',
          destructive: true,
          title: '删除项目',
          description:
            location === 'cloud'
              ? `确定删除「${name}」吗？它会从云端永久删除，其中的文件和对话都无法恢复。`
              : `确定删除「${name}」吗？工作区内创建的项目会删除本地项目文件夹，外部打开的文件夹只会从列表移除。`,
          confirmText: '删除',
          onConfirm: async () => {
            // A folder of the author's own stays, and with it what was typed last.
            await flushEdits();
            await bridge.deleteProject(id);
            track('project_deleted', { source: 'workspace' });
            const projects = get().projects.filter((project) => project.id !== id);
            if (threads.isSelected(id)) {
              workspace().setSelectedFile(null);
              if (projects[0]) selectFirstConversation(projects[0].id);
              else {
                workspace().setSelection(null, null);
              }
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
      }),
  };
}
