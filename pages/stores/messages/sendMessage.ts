import { conversationKey } from '../../../shared/conversationKey';
import { withoutGoalCommand } from '../../../shared/goalCommand';
import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { cloudId, projectCapabilities } from '../../cloud/cloudIds';
import { CloudRunError } from '../../cloud/cloudRunState';
import { allAttached } from '../attaching';
import { signedInUserId, useAuthStore } from '../authStore';
import {
  DEFAULT_CONVERSATION_MODE,
  expertInForce,
  FREE_MODE,
  isDeletedExpert,
  isLocalExpert,
} from '../conversationModes';
import { keepComposers } from '../documents/keptComposers';
import { flushEdits } from '../documents/saveDocument';
import { asSentence, errorText } from '../errorText';
import { expandLibraryMentions } from '../libraryBooks';
import { readExperts } from '../readExperts';
import { useSettingsStore } from '../settingsStore';
import { composerIn, type OnItsWay, useWorkspaceStore } from '../workspaceStore';
import { lostRunId } from './lostMessages';
import type { MessageQueue } from './messageQueue';
import type { RunFlow } from './runFlow';
import { buildAgentRunInput } from './runInput';
import { giveBack, letGo, noteArrival, noteShown, takeMessage, takeRest } from './sentDraft';

const TITLE_LENGTH = 28;

const titleOf = (text: string, { projectPaths }: Sheet) =>
  libraryMentionPlainText(withoutGoalCommand(text), projectPaths).slice(0, TITLE_LENGTH) ||
  '新对话';

/** Where a message was written, and for whom: its author may turn to another one before it has gone out. */
interface Sheet {
  readonly project: ListedProject;
  /** Null until the first message has begun the conversation. */
  readonly conversationId: string | null;
  readonly conversationMode: string;
  /** The files that it can name. */
  readonly projectPaths: readonly string[];
}

/** Answers where a message has arrived, if it has. */
type Submission = Promise<Sheet | undefined>;

const keyOf = ({ project, conversationId }: Sheet) => conversationKey(project.id, conversationId);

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
  { get, threads }: RunFlow,
  queue: MessageQueue,
  startCloudRun: (input: AgentRunInput) => Promise<void>,
) {
  /** By conversation, the last message on its way there. */
  const sending = new Map<string, Submission>();
  const workspace = () => useWorkspaceStore.getState();

  /** The conversation takes over the sheet, with what the author has written since. */
  const beginConversation = async (sheet: Sheet, text: string): Promise<Sheet> => {
    const { project } = sheet;
    const title = titleOf(text, sheet);
    const conversation = await bridge.createConversation(project.id, { title });
    // A picture that is still being read belongs there as well.
    await allAttached(keyOf(sheet));
    threads.changeConversations(project.id, (others) => [conversation, ...others]);
    threads.setMessages(conversationKey(project.id, conversation.id), []);
    workspace().beginConversation(project.id, conversation.id);
    const begun = { ...sheet, conversationId: conversation.id };
    // Whoever begins another one meanwhile waits for nothing.
    const submission = sending.get(keyOf(sheet));
    if (submission) sending.set(keyOf(begun), submission);
    sending.delete(keyOf(sheet));
    return begun;
  };

  /** Whoever writes at once after the start may have chosen an expert whom the service has yet to name. */
  const expertsFor = async (mode: string) => {
    const { experts } = get();
    const isKnown = [FREE_MODE, DEFAULT_CONVERSATION_MODE].includes(mode) || isLocalExpert(mode);
    return experts.length > 0 || isKnown ? experts : readExperts().catch(() => experts);
  };

  const deliver = async (
    { project, conversationId, conversationMode, projectPaths }: Sheet,
    instruction: string,
    externalReferences: readonly RunReference[],
  ) => {
    const settings = useSettingsStore.getState();
    const experts = await expertsFor(conversationMode);
    // The agent shall read the documents as the author sees them.
    await flushEdits();
    const { messageQueue: isQueued } = projectCapabilities(project.id);
    const newRunId = crypto.randomUUID();
    const cloudRunId = () =>
      lostRunId(conversationKey(project.id, conversationId), instruction) ??
      cloudId(signedInUserId() ?? '', newRunId);
    await (isQueued ? queue.enqueue : startCloudRun)(
      buildAgentRunInput({
        projectId: project.id,
        conversationId: conversationId ?? '',
        clientRunId: isQueued ? newRunId : cloudRunId(),
        instruction,
        conversationMode: expertInForce(conversationMode, experts),
        experts,
        externalReferences,
        projectPaths,
        model: settings.selectedModel,
        writingModel: settings.selectedWritingModel,
        imageModel: settings.selectedImageModel,
        imageGenerationEnabled: settings.imageGenerationEnabled,
      }),
    );
  };

  /**
   * Brings a message to its conversation, after the one that was sent there before. Answers where it has
   * arrived; nothing when it did not go out.
   */
  const submit = async (
    sheet: Sheet,
    { id, instruction, isDraft }: OnItsWay,
    before: Submission | undefined,
  ): Submission => {
    const askedAt = Date.now();
    const text = instruction.trim();
    const attached =
      isDraft && allAttached(keyOf(sheet)).then((areThere) => areThere && takeRest(id));
    const arrival = before ? await before : sheet;
    // That one stands in the composer again, and this one behind it.
    if (!arrival) return undefined;
    let place = { ...sheet, conversationId: arrival.conversationId };
    try {
      const isSignedIn = await useAuthStore.getState().ensureSignedIn('请先登录后再发送消息。');
      const references = isDraft ? await attached : [];
      if (!isSignedIn || !references) {
        giveBack(id);
        return undefined;
      }
      const { messageQueue: isQueued } = projectCapabilities(sheet.project.id);
      if (!isQueued && threads.runTokenOf(keyOf(place))) {
        throw new Error('当前对话有未结束的云任务');
      }
      // What is sent again finds the conversation in which it did not arrive. It begins before anything
      // that may take its time: until then its author cannot begin another one.
      if (place.conversationId === null) place = await beginConversation(place, text);
      // Whoever has sent a message does not expect to write it again after a crash.
      void keepComposers();
      const written = await expandLibraryMentions(text);
      if (!isQueued) noteShown(id);
      await deliver(place, written, references);
    } catch (error) {
      giveBack(id);
      get().showNotice(...noticeOf(error), askedAt);
      return undefined;
    }
    noteArrival(id);
    // At once: after a crash the message would stand in the composer again.
    void keepComposers();
    // The host tells of the queue again; the message has arrived all the same.
    await queue.refreshMessageQueue().catch(() => {});
    letGo(id);
    return place;
  };

  return async function handleSubmit(
    event?: { readonly preventDefault: () => void },
    givenText?: string,
  ): Promise<boolean> {
    event?.preventDefault();
    const { selectedProject: project, referenceFiles, experts } = get();
    if (!project) return false;
    const { selectedConversationId: conversationId, conversationMode } = workspace();
    const projectPaths = referenceFiles.map(({ path }) => path);
    const sheet: Sheet = { project, conversationId, conversationMode, projectPaths };
    const key = keyOf(sheet);
    const before = sending.get(key);
    const text = givenText ?? composerIn(workspace(), key).instruction;
    // A button can be pressed again.
    if (!text.trim() || (before && givenText !== undefined)) return false;
    if (isDeletedExpert(conversationMode, experts)) {
      get().showNotice('专家已删除', '请重新选择专家后发送。');
      return false;
    }
    const submission = submit(sheet, takeMessage(key, givenText), before);
    sending.set(key, submission);
    const arrival = await submission;
    for (const [place, other] of sending) if (other === submission) sending.delete(place);
    return arrival !== undefined;
  };
}
