import { conversationKey } from '../../shared/conversationKey';
import { useConversationStore } from '../stores/conversationStore';
import { hasUnsavedDraft } from '../stores/rightPanelTabs';
import { toast } from '../stores/toastStore';
import { useWorkspaceStore } from '../stores/workspaceStore';

function hasUnsavedFile(): boolean {
  const workspace = useWorkspaceStore.getState();
  return (
    hasUnsavedDraft(workspace) ||
    workspace.rightPanelTabs.some((tab) => tab.kind === 'files' && hasUnsavedDraft(tab))
  );
}

/** A deleted conversation leaves its text behind: only those that still exist count. */
function hasUnsentText(): boolean {
  const { instruction, conversationComposerStateByKey: states } = useWorkspaceStore.getState();
  const { projectConversations } = useConversationStore.getState();
  const texts = Object.entries(projectConversations).flatMap(([projectId, conversations]) =>
    conversations.map(({ id }) => states[conversationKey(projectId, id)]?.instruction ?? ''),
  );
  const isSending = Object.values(states).some(({ onItsWay = [] }) => onItsWay.length > 0);
  return isSending || [instruction, ...texts].some((text) => text.trim() !== '');
}

/** Loads the pages anew, but only when nothing would be lost. */
export async function interfaceReloadGuard(): Promise<void> {
  const { isGenerating, runningRunTokens } = useConversationStore.getState();
  if (isGenerating || Object.keys(runningRunTokens).length > 0) {
    toast.error('任务运行中，请结束任务后再刷新界面。');
    return;
  }
  if (hasUnsavedFile()) {
    toast.error('有未保存的文件编辑，请保存后再刷新界面。');
    return;
  }
  if (hasUnsentText()) {
    toast.error('有未发送的对话草稿，请处理后再刷新界面。');
    return;
  }
  const question =
    '刷新将重新加载界面。请确认文件编辑已保存；首次切换到线上页面需要重新登录。是否继续？';
  if (!window.confirm(question)) return;
  try {
    await window.inkloomShell?.reload();
  } catch {
    toast.error('刷新失败，请稍后重试。');
  }
}
