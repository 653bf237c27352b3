import { conversationKey } from '../../../shared/conversationKey';
import { withoutGoalCommand } from '../../../shared/goalCommand';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import { withoutSkillKeys } from '../../../shared/mentions';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { cloudId, projectCapabilities } from '../../cloud/cloudIds';
import { CloudRunError } from '../../cloud/cloudRunState';
import { allAttached } from '../attaching';
import { signedInUserId, useAuthStore } from '../authStore';
import {
  DEFAULT_CONVERSATION_MODE,
  FREE_MODE,
  isDeletedExpert,
  isLocalExpert,
} from '../conversationModes';
import { flushEdits } from '../documents/saveDocument';
import { asSentence, errorText } from '../errorText';
import { expandLibraryMentions } from '../libraryBooks';
import { readExperts } from '../readExperts';
import { useSettingsStore } from '../settingsStore';
import { useWorkspaceStore, type WorkspaceStore } from '../workspaceStore';
import { lostRunId } from './lostMessages';
import type { MessageQueue } from './messageQueue';
import type { RunFlow } from './runFlow';
import { buildAgentRunInput } from './runInput';
import { takeDraft } from './sentDraft';

const TITLE_LENGTH = 28;

const titleOf = (text: string) =>
  libraryMentionPlainText(withoutSkillKeys(withoutGoalCommand(text))).slice(0, TITLE_LENGTH) ||
  '新对话';

/** Where a message goes, and who is to answer it there. */
type Sheet = Pick<WorkspaceStore, 'selectedConversationId' | 'conversationMode'>;

/** Why a message did not go out, as a title and a text. */
function noticeOf(error: unknown): [string, string] {
  const reason = errorText(error);
  if (!(error instanceof CloudRunError)) return ['消息发送失败', reason];
  if (!error.submissionUnknown) return ['云任务提交失败', reason];
  return [
    '云任务状态需确认',
    `${asSentence(reason)}已受理的云任务可能仍在执行。内容已放回输入框，原样再发一次不会重复执行。`,
  ];
}

/**
 * Takes what stands in the composer, or the given text, and puts it into the queue. The cloud has none:
 * there the run starts at once.
 */
export function messageSending(
  { get, threads, currentKey }: RunFlow,
  queue: MessageQueue,
  startCloudRun: (input: AgentRunInput) => Promise<void>,
) {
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

  /** Whoever writes at once after the start may have chosen an expert whom the service has yet to name. */
  const expertsFor = async (mode: string) => {
    const { experts } = get();
    const isKnown = [FREE_MODE, DEFAULT_CONVERSATION_MODE].includes(mode) || isLocalExpert(mode);
    return experts.length > 0 || isKnown ? experts : readExperts().catch(() => experts);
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
    const experts = await expertsFor(conversationMode);
    const conversation =
      selectedConversationId === null ? await createConversation(project, text) : undefined;
    // The agent shall read the documents as the author sees them.
    await flushEdits();
    const { messageQueue: isQueued } = projectCapabilities(project.id);
    const deliver = isQueued ? queue.enqueue : startCloudRun;
    const conversationId = conversation?.id ?? selectedConversationId ?? '';
    const newRunId = crypto.randomUUID();
    const cloudRunId = () =>
      lostRunId(conversationKey(project.id, conversationId), instruction) ??
      cloudId(signedInUserId() ?? '', newRunId);
    await deliver(
      buildAgentRunInput({
        projectId: project.id,
        conversationId,
        clientRunId: isQueued ? newRunId : cloudRunId(),
        instruction,
        conversationMode,
        experts,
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

  /** What is sent again must find the conversation in which its answer was lost. */
  const openCloudSheet = async (project: ListedProject, sheet: Sheet, text: string) => {
    if (threads.runTokenOf(conversationKey(project.id, sheet.selectedConversationId))) {
      throw new Error('当前对话有未结束的云任务');
    }
    if (sheet.selectedConversationId !== null) return sheet;
    const conversation = await createConversation(project, text);
    moveInto(conversation);
    return { ...sheet, selectedConversationId: conversation.id };
  };

  const submit = async (project: ListedProject, givenText?: string): Promise<boolean> => {
    const askedAt = Date.now();
    let sheet: Sheet = workspace();
    const { conversationMode: mode } = sheet;
    if (isDeletedExpert(mode, get().experts)) {
      get().showNotice('专家已删除', '请重新选择专家后发送。');
      return false;
    }
    try {
      if (!(await useAuthStore.getState().ensureSignedIn('请先登录后再发送消息。'))) return false;
      if (!projectCapabilities(project.id).messageQueue) {
        const text = givenText ?? workspace().instruction.trim();
        sheet = await openCloudSheet(project, sheet, text);
      }
      if (givenText === undefined) {
        if (!(await sendDraft(project, sheet))) return false;
      } else {
        const conversation = await send(project, sheet, givenText, []);
        if (conversation) moveInto(conversation);
      }
      await queue.refreshMessageQueue();
      return true;
    } catch (error) {
      get().showNotice(...noticeOf(error), askedAt);
      return false;
    }
  };

  return async function handleSubmit(
    event?: { readonly preventDefault: () => void },
    givenText?: string,
  ): Promise<boolean> {
    event?.preventDefault();
    const textNow = () => (givenText ?? workspace().instruction).trim();
    const text = textNow();
    const before = () => sending.get(currentKey() ?? '');
    // A quick author sends the second message before the first one has its conversation.
    while (before()) if (givenText !== undefined || !(await before())) return false;
    const project = get().selectedProject;
    const key = currentKey();
    if (!project || !key || !text || !textNow().startsWith(text)) return false;
    const submission = submit(project, givenText?.trim());
    sending.set(key, submission);
    const isSent = await submission;
    sending.delete(key);
    return isSent;
  };
}
