import { conversationKey } from '../../../shared/conversationKey';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import type { ConversationRecord } from '../../../shared/records/conversation';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { useAuthStore } from '../authStore';
import { isLocalExpert } from '../conversationModes';
import { flushEdits } from '../documents/openDocument';
import { errorText } from '../errorText';
import { expandLibraryMentions } from '../libraryBooks';
import { useSettingsStore } from '../settingsStore';
import { useWorkspaceStore } from '../workspaceStore';
import type { MessageQueue } from './messageQueue';
import type { RunFlow } from './runFlow';
import { buildAgentRunInput } from './runInput';

const TITLE_LENGTH = 28;

const titleOf = (text: string) => libraryMentionPlainText(text).slice(0, TITLE_LENGTH) || '新对话';

/** Takes what stands in the composer, or the given text, and puts it into the queue. */
export function messageSending({ get, threads }: RunFlow, queue: MessageQueue) {
  const submittingKeys = new Set<string>();
  const workspace = () => useWorkspaceStore.getState();

  const createConversation = async (project: ListedProject, text: string) => {
    const conversation = await bridge.createConversation(project.id, { title: titleOf(text) });
    threads.changeConversations(project.id, (others) => [conversation, ...others]);
    threads.setMessages(conversationKey(project.id, conversation.id), []);
    return conversation;
  };

  /** The new conversation takes over the sheet, with what the author has typed since. */
  const moveInto = ({ projectId, id }: ConversationRecord) => {
    if (!threads.isSelected(projectId, null)) return;
    const { conversationMode, instruction } = workspace();
    workspace().setConversationComposerState(id, { conversationMode, instruction });
    workspace().setSelectedConversationId(id);
  };

  const send = async (project: ListedProject, text: string, isFromComposer: boolean) => {
    const { selectedConversationId, conversationMode, externalReferences } = workspace();
    const references = isFromComposer ? externalReferences : [];
    const settings = useSettingsStore.getState();
    const instruction = await expandLibraryMentions(text);
    if (!(await useAuthStore.getState().ensureSignedIn('请先登录后再发送消息。'))) return;
    const conversation =
      selectedConversationId === null ? await createConversation(project, text) : undefined;
    const conversationId = conversation?.id ?? selectedConversationId ?? '';
    // The agent shall read the documents as the author sees them.
    await flushEdits();
    await queue.enqueue(
      buildAgentRunInput({
        projectId: project.id,
        conversationId,
        clientRunId: crypto.randomUUID(),
        instruction,
        conversationMode,
        experts: get().experts,
        externalReferences: references,
        projectPaths: get().referenceFiles.map(({ path }) => path),
        model: settings.selectedModel,
        writingModel: settings.selectedWritingModel,
        imageModel: settings.selectedImageModel,
        imageGenerationEnabled: settings.imageGenerationEnabled,
      }),
    );
    if (conversation) moveInto(conversation);
    if (threads.isSelected(project.id, conversationId)) {
      // What was typed or attached while the message was on its way stays.
      if (workspace().instruction.trim() === text) workspace().setInstruction('');
      if (workspace().externalReferences === references) workspace().clearExternalReferences();
    }
    await queue.refreshMessageQueue();
  };

  return async function handleSubmit(
    event?: { readonly preventDefault: () => void },
    givenText?: string,
  ): Promise<void> {
    event?.preventDefault();
    const project = get().selectedProject;
    const text = (givenText ?? workspace().instruction).trim();
    if (!project || !text) return;
    const { conversationMode, selectedConversationId } = workspace();
    if (
      isLocalExpert(conversationMode) &&
      !get().experts.some(({ id }) => id === conversationMode)
    ) {
      get().showNotice('专家已删除', '请重新选择专家后发送。');
      return;
    }
    const key = conversationKey(project.id, selectedConversationId);
    if (submittingKeys.has(key)) return;
    submittingKeys.add(key);
    try {
      await send(project, text, givenText === undefined);
    } catch (error) {
      get().showNotice('消息发送失败', errorText(error));
    } finally {
      submittingKeys.delete(key);
    }
  };
}
