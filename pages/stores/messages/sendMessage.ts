import { conversationKey } from '../../../shared/conversationKey';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import { withoutSkillKeys } from '../../../shared/mentions';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { RunReference } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { allAttached } from '../attaching';
import { useAuthStore } from '../authStore';
import { isLocalExpert } from '../conversationModes';
import { flushEdits } from '../documents/openDocument';
import { errorText } from '../errorText';
import { expandLibraryMentions } from '../libraryBooks';
import { useSettingsStore } from '../settingsStore';
import { useWorkspaceStore, type WorkspaceStore } from '../workspaceStore';
import type { MessageQueue } from './messageQueue';
import type { RunFlow } from './runFlow';
import { buildAgentRunInput } from './runInput';
import { takeDraft } from './sentDraft';

const TITLE_LENGTH = 28;

const titleOf = (text: string) =>
  libraryMentionPlainText(withoutSkillKeys(text)).slice(0, TITLE_LENGTH) || '新对话';

/** Where a message goes, and who is to answer it there. */
type Sheet = Pick<WorkspaceStore, 'selectedConversationId' | 'conversationMode'>;

/** Takes what stands in the composer, or the given text, and puts it into the queue. */
export function messageSending({ get, threads, currentKey }: RunFlow, queue: MessageQueue) {
  /** By conversation, the message that is on its way; it answers whether it has arrived. */
  const sending = new Map<string, Promise<boolean>>();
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
    workspace().setInstruction('');
    workspace().setConversationComposerState(id, { conversationMode, instruction });
    workspace().setSelectedConversationId(id);
  };

  /** Answers the conversation, where the message begins one. */
  const send = async (
    project: ListedProject,
    { selectedConversationId, conversationMode }: Sheet,
    text: string,
    references: readonly RunReference[],
  ) => {
    const settings = useSettingsStore.getState();
    const instruction = await expandLibraryMentions(text);
    const conversation =
      selectedConversationId === null ? await createConversation(project, text) : undefined;
    // The agent shall read the documents as the author sees them.
    await flushEdits();
    await queue.enqueue(
      buildAgentRunInput({
        projectId: project.id,
        conversationId: conversation?.id ?? selectedConversationId ?? '',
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
    return conversation;
  };

  const sendDraft = async (project: ListedProject, sheet: Sheet): Promise<boolean> => {
    const draft = takeDraft(project.id, sheet.selectedConversationId);
    let references: readonly RunReference[] = [];
    try {
      if (!(await allAttached())) {
        draft.giveBack();
        return false;
      }
      references = workspace().externalReferences;
      workspace().clearExternalReferences();
      const conversation = await send(project, sheet, draft.text.trim(), references);
      draft.arrived();
      if (conversation) moveInto(conversation);
      return true;
    } catch (error) {
      draft.giveBack();
      workspace().addExternalReferences(references);
      throw error;
    }
  };

  const submit = async (project: ListedProject, givenText?: string): Promise<boolean> => {
    const sheet: Sheet = workspace();
    const { conversationMode: mode } = sheet;
    if (isLocalExpert(mode) && !get().experts.some(({ id }) => id === mode)) {
      get().showNotice('专家已删除', '请重新选择专家后发送。');
      return false;
    }
    try {
      if (!(await useAuthStore.getState().ensureSignedIn('请先登录后再发送消息。'))) return false;
      if (givenText === undefined) {
        if (!(await sendDraft(project, sheet))) return false;
      } else {
        const conversation = await send(project, sheet, givenText, []);
        if (conversation) moveInto(conversation);
      }
      await queue.refreshMessageQueue();
      return true;
    } catch (error) {
      get().showNotice('消息发送失败', errorText(error));
      return false;
    }
  };

  return async function handleSubmit(
    event?: { readonly preventDefault: () => void },
    givenText?: string,
  ): Promise<void> {
    event?.preventDefault();
    const textNow = () => (givenText ?? workspace().instruction).trim();
    const text = textNow();
    const before = () => sending.get(currentKey() ?? '');
    // A quick author sends the second message before the first one has its conversation.
    while (before()) if (givenText !== undefined || !(await before())) return;
    const project = get().selectedProject;
    const key = currentKey();
    if (!project || !key || !text || !textNow().startsWith(text)) return;
    const submission = submit(project, givenText?.trim());
    sending.set(key, submission);
    await submission;
    sending.delete(key);
  };
}
