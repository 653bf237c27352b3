import type { ExpertRecord } from '../../../shared/records/expert';
import { useConversationStore } from '../../stores/conversationStore';
import { askBeforeNewSheet } from '../../stores/skillConversations';
import { useWorkspaceStore } from '../../stores/workspaceStore';

/** Opens a new conversation with this expert, and with the first words if there are any. */
export function startExpertConversation({ id }: ExpertRecord, prompt = ''): void {
  const { selectedProject, showNotice, createConversation } = useConversationStore.getState();
  if (!selectedProject) {
    showNotice('未选择项目', '请先选择或创建一个项目。');
    return;
  }
  askBeforeNewSheet(() => {
    createConversation();
    const { setConversationMode, setInstruction, clearExternalReferences } =
      useWorkspaceStore.getState();
    clearExternalReferences();
    setConversationMode(id);
    setInstruction(prompt);
  });
}
