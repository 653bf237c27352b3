import { conversationKey } from '../../shared/conversationKey';
import type { ConversationRecord } from '../../shared/records/conversation';
import { bridge } from '../bridge/bridge';
import type { ListedProject } from '../bridge/projectOperations';
import { track } from './analytics';
import { sortConversations } from './conversationOrder';
import type { ConversationStoreAccess } from './conversationStore';
import { useSettingsStore } from './settingsStore';
import { useWorkspaceStore } from './workspaceStore';

export interface ConversationActions {
  selectConversation(project: ListedProject, conversationId: string | null): void;
  /** A new sheet in the selected project. Its record is made with the first message. */
  createConversation(): void;
  createConversationForProject(project: ListedProject): void;
  toggleConversationPin(project: ListedProject, conversation: ConversationRecord): Promise<void>;
  renameConversation(project: ListedProject, conversation: ConversationRecord): void;
  deleteConversation(project: ListedProject, conversation: ConversationRecord): void;
}

export function conversationActions({
  get,
  set,
  writeState,
}: ConversationStoreAccess): ConversationActions {
  const workspace = () => useWorkspaceStore.getState();

  const writeConversations = (
    projectId: string,
    change: (list: readonly ConversationRecord[]) => readonly ConversationRecord[],
  ) => {
    const list = sortConversations(change(get().projectConversations[projectId] ?? []));
    writeState({
      projectConversations: { ...get().projectConversations, [projectId]: list },
      ...(workspace().selectedProjectId === projectId && { conversations: list }),
    });
    return list;
  };
  const replace = (projectId: string, conversation: ConversationRecord) =>
    writeConversations(projectId, (list) =>
      list.map((old) => (old.id === conversation.id ? conversation : old)),
    );

  const selectProject = (project: ListedProject) => {
    if (workspace().selectedProjectId === project.id) return;
    writeState({ conversations: get().projectConversations[project.id] ?? [] });
    workspace().setSelectedProjectId(project.id);
  };

  return {
    selectConversation(project, conversationId) {
      useSettingsStore.getState().setRightPanelCollapsed(true);
      workspace().setActivePage('workspace');
      selectProject(project);
      if (workspace().selectedConversationId !== conversationId) workspace().setSelectedFile(null);
      workspace().setSelectedConversationId(conversationId);
    },

    createConversation() {
      const { selectedProject } = get();
      if (selectedProject) get().createConversationForProject(selectedProject);
    },

    createConversationForProject(project) {
      useSettingsStore.getState().setRightPanelCollapsed(true);
      workspace().setActivePage('workspace');
      selectProject(project);
      // First the selection, then the sheet: the text of the conversation left behind stays there.
      workspace().setSelectedConversationId(null);
      workspace().setSelectedFile(null);
      workspace().setSelectedArtifactId(null);
      workspace().setInstruction('');
      workspace().clearExternalReferences();
      writeState({
        conversationMessagesByKey: {
          ...get().conversationMessagesByKey,
          [conversationKey(project.id)]: [],
        },
      });
      track('conversation_created', { source: 'new_conversation' });
    },

    async toggleConversationPin(project, conversation) {
      const { pinnedAt, ...unpinned } = conversation;
      const isPinned = !pinnedAt;
      replace(
        project.id,
        isPinned ? { ...unpinned, pinnedAt: new Date().toISOString() } : unpinned,
      );
      try {
        replace(
          project.id,
          await bridge.toggleConversationPin(project.id, conversation.id, isPinned),
        );
      } catch (error) {
        replace(project.id, conversation);
        const reason = error instanceof Error && error.message;
        get().showNotice('置顶失败', reason || '未能更新会话置顶状态。');
      }
    },

    renameConversation: (project, conversation) =>
      set({
        dialogRequest: {
          id: `rename-conversation-${conversation.id}`,
          kind: 'prompt',
          title: '重命名对话',
          description: '对话名称会同步显示在工作空间列表中。',
          label: '对话名称',
          value: conversation.title,
          confirmText: '保存',
          onConfirm: async (title) => {
            if (title === conversation.title) return;
            await bridge.renameConversation(project.id, conversation.id, title);
            replace(project.id, {
              ...conversation,
              title,
              updatedAt: new Date().toISOString(),
            });
          },
        },
      }),

    deleteConversation: (project, conversation) =>
      set({
        dialogRequest: {
          id: `delete-conversation-${conversation.id}`,
          kind: 'confirm',
          destructive: true,
          title: '删除对话',
          description: `确定删除「${conversation.title}」吗？删除后这个对话将不再显示在当前项目中。`,
          confirmText: '删除',
          onConfirm: async () => {
            await bridge.deleteConversation(project.id, conversation.id);
            const left = writeConversations(project.id, (list) =>
              list.filter(({ id }) => id !== conversation.id),
            );
            if (workspace().selectedConversationId === conversation.id) {
              workspace().setSelectedConversationId(left[0]?.id ?? null);
            }
          },
        },
      }),
  };
}
