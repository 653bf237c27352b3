import { conversationKey } from '../../shared/conversationKey';
import { groupBy } from '../../shared/groupBy';
import type { ConversationRecord } from '../../shared/records/conversation';
import { bridge } from '../bridge/bridge';
import type { ListedProject } from '../bridge/projectOperations';
import { track } from './analytics';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { errorText } from './errorText';
import type { MessageRoad } from './messages/messageActions';
import { usePendingDraftStore } from './pendingDraftStore';
import { useSettingsStore } from './settingsStore';
import { toast } from './toastStore';
import { useWorkspaceStore } from './workspaceStore';

export interface ConversationActions extends Pick<SharedActions, 'createConversationForProject'> {
  /** @param writesOn whether its author goes on there at once */
  selectConversation(
    project: ListedProject,
    conversationId: string | null,
    writesOn?: boolean,
  ): void;
  /** A new sheet in the selected project. Its record is made with the first message. */
  createConversation(): void;
  toggleConversationPin(project: ListedProject, conversation: ConversationRecord): Promise<void>;
  renameConversation(project: ListedProject, conversation: ConversationRecord): void;
  deleteConversation(project: ListedProject, conversation: ConversationRecord): void;
  /** Asks once for all of them; `onDone` follows only when every one is gone. */
  deleteConversations(selection: readonly ConversationSelection[], onDone?: () => void): void;
}

export interface ConversationSelection {
  readonly project: ListedProject;
  readonly conversation: ConversationRecord;
}

const LISTED_TITLES = 3;

const BUSY = '运行中的对话需要等任务结束后再试。';
const isRunning = ({ status }: ConversationRecord) => status === 'running';

function deletionText(conversations: readonly ConversationRecord[]): string {
  const count = conversations.length;
  const titles = conversations
    .slice(0, LISTED_TITLES)
    .map(({ title }) => `「${title}」`)
    .join('、');
  const more = count > LISTED_TITLES ? ` 等 ${count} 个` : '';
  const running = conversations.some(isRunning) ? BUSY : '';
  return `${titles}${more}和其中的消息、没发出的文字、改动记录会永久删除，算力记录与项目文件会保留。${running}`;
}

export function conversationActions(
  { get, set, writeState }: ConversationStoreAccess,
  { threads, scroll, presentation }: MessageRoad,
): ConversationActions {
  const workspace = () => useWorkspaceStore.getState();

  /** Starts from the record as it is by now: a run may have begun or ended since it was drawn. */
  const change = (projectId: string, id: string, changed: Partial<ConversationRecord>) =>
    threads.changeConversations(projectId, (list) =>
      list.map((now) => (now.id === id ? { ...now, ...changed } : now)),
    );

  /** Drops deleted conversations from the page; a selected one gives way to the first that is left. */
  const forget = (projectId: string, ids: ReadonlySet<string>) => {
    for (const id of ids) {
      const key = conversationKey(projectId, id);
      presentation.clearRunStreamState(key);
      threads.forget(key);
      scroll.forget(key);
    }
    const left = threads.changeConversations(projectId, (list) =>
      list.filter(({ id }) => !ids.has(id)),
    );
    const { selectedProjectId, selectedConversationId } = workspace();
    if (selectedProjectId === projectId && ids.has(selectedConversationId ?? '')) {
      workspace().setSelectedConversationId(left[0]?.id ?? null);
    }
  };

  const deleteGroup = async (projectId: string, ids: readonly string[]): Promise<boolean> => {
    try {
      await bridge.deleteConversationBatch(projectId, ids);
      forget(projectId, new Set(ids));
      return true;
    } catch (error) {
      get().showNotice('删除对话失败', errorText(error));
      // Some of them may be gone all the same: the list tells which.
      const left = await bridge.listConversations(projectId).catch(() => undefined);
      const isLeft = new Set(left?.map(({ id }) => id));
      if (left) forget(projectId, new Set(ids.filter((id) => !isLeft.has(id))));
      return false;
    }
  };

  const select = (project: ListedProject, conversationId: string | null) => {
    const { selectedProjectId, selectedConversationId } = workspace();
    if (selectedProjectId !== project.id) {
      writeState({ conversations: get().projectConversations[project.id] ?? [] });
    } else if (selectedConversationId !== conversationId) workspace().setSelectedFile(null);
    workspace().setSelection(project.id, conversationId);
  };

  /** What waits for a conversation goes behind the words that already stand in its composer. */
  const takePendingDraft = () => {
    const { pendingDraft, clearPendingDraft } = usePendingDraftStore.getState();
    if (pendingDraft === null) return;
    clearPendingDraft();
    const begun = workspace().instruction.trimEnd();
    workspace().setInstruction(begun ? `${begun}\n\n${pendingDraft}` : pendingDraft);
    workspace().incrementComposerFocusSignal();
  };

  return {
    selectConversation(project, conversationId, writesOn) {
      useSettingsStore.getState().setRightPanelCollapsed(true);
      workspace().setActivePage('workspace');
      select(project, conversationId);
      takePendingDraft();
      // A question may stand in the composer's place.
      const isAsking = get().askUserPendingRunKeys.has(conversationKey(project.id, conversationId));
      if (writesOn && !isAsking) workspace().incrementComposerFocusSignal();
    },

    createConversation() {
      const { selectedProject } = get();
      if (selectedProject) get().createConversationForProject(selectedProject);
    },

    createConversationForProject(project) {
      workspace().setActivePage('workspace');
      workspace().incrementComposerFocusSignal();
      if (threads.isSelected(project.id, null)) return;
      useSettingsStore.getState().setRightPanelCollapsed(true);
      select(project, null);
      workspace().openNewSheet();
      threads.setMessages(conversationKey(project.id), []);
      track('conversation_created', { source: 'new_conversation' });
    },

    async toggleConversationPin(project, { id, pinnedAt: before }) {
      const show = (pinnedAt: string | undefined) => change(project.id, id, { pinnedAt });
      show(before ? undefined : new Date().toISOString());
      try {
        const { pinnedAt } = await bridge.toggleConversationPin(project.id, id, !before);
        show(pinnedAt);
      } catch (error) {
        show(before);
        get().showNotice('置顶失败', errorText(error, '未能更新会话置顶状态。'));
      }
    },

    renameConversation: (project, conversation) =>
      set({
        dialogRequest: {
          kind: 'prompt',
          title: '重命名对话',
          description: '对话名称会同步显示在工作空间列表中。',
          label: '对话名称',
          value: conversation.title,
          confirmText: '保存',
          onConfirm: async (title) => {
            if (title === conversation.title) return;
            await bridge.renameConversation(project.id, conversation.id, title);
            const updatedAt = new Date().toISOString();
            change(project.id, conversation.id, { title, updatedAt });
          },
        },
      }),

    deleteConversation: (project, conversation) =>
      set({
        dialogRequest: {
          kind: 'confirm',
          destructive: true,
          title: '删除对话',
          description: `确定删除「${conversation.title}」吗？其中的消息、没发出的文字和改动记录会永久删除，项目文件保持现在的样子。`,
          confirmText: '删除',
          onConfirm: async () => {
            await bridge.deleteConversation(project.id, conversation.id);
            forget(project.id, new Set([conversation.id]));
          },
        },
      }),

    deleteConversations(selection, onDone) {
      const conversations = selection.map(({ conversation }) => conversation);
      if (conversations.length === 0) return;
      const title = `删除 ${conversations.length} 个对话`;
      set({
        dialogRequest: {
          kind: 'confirm',
          destructive: true,
          title,
          description: deletionText(conversations),
          confirmText: title,
          onConfirm: async () => {
            // A run may have begun since its conversation was picked.
            const idle = selection.filter(
              ({ project, conversation: { id } }) =>
                !get().projectConversations[project.id]?.some(
                  (now) => now.id === id && isRunning(now),
                ),
            );
            let isComplete = idle.length === selection.length;
            if (!isComplete) toast.warning(BUSY);
            for (const [projectId, picked] of groupBy(idle, ({ project }) => project.id)) {
              const ids = picked.map(({ conversation }) => conversation.id);
              if (!(await deleteGroup(projectId, ids))) isComplete = false;
            }
            if (isComplete) onDone?.();
          },
        },
      });
    },
  };
}
