import { conversationOfKey } from '../../shared/conversationKey';
import { bridge } from '../bridge/bridge';
import { track } from './analytics';
import type { ConversationStoreAccess } from './conversationState';
import { errorText } from './errorText';
import type { MessageRoad } from './messages/messageActions';
import type { ThreadMessage } from './messages/threadMessage';
import { toast } from './toastStore';

const ERROR_DURATION = 5200;

const tellEarlier = () => toast.success('这次失败已经反馈过了');

/** Asks whether a failed run may be told to the maker, and sends it. */
export async function reportRunFailure(
  { set }: ConversationStoreAccess,
  { threads, currentKey }: MessageRoad,
  { failure }: ThreadMessage,
): Promise<void> {
  const { projectId, conversationId } = conversationOfKey(currentKey() ?? '');
  if (!failure || !conversationId || failure.feedbackStatus === 'uploading') return;
  if (failure.feedbackStatus === 'submitted') {
    tellEarlier();
    return;
  }
  const { runId, errorCode, failureStage, failedToolName } = failure;
  const about = { errorCode, failureStage, ...(failedToolName && { failedToolName }) };
  track('run_feedback_opened', about, runId);

  const send = async (draftId: string, sizes: Readonly<Record<string, number>>, note: string) => {
    threads.setFeedbackStatus(runId, 'uploading');
    const startedAt = Date.now();
    const told = () => ({ errorCode, failureStage, durationMs: Date.now() - startedAt });
    try {
      const result = await bridge.submitRunFeedback(draftId, note);
      threads.setFeedbackStatus(runId, 'submitted', result.feedbackId);
      toast.success('感谢反馈，我们会尽快排查');
      const outcome = result.alreadySubmitted ? 'already_submitted' : 'success';
      track('run_feedback_submitted', { ...told(), ...sizes, result: outcome }, runId);
    } catch (error) {
      threads.setFeedbackStatus(runId, 'available');
      const failed = { ...told(), errorCode: 'upload_failed', result: 'error' };
      track('run_feedback_failed', failed, runId);
      toast.error(errorText(error, '诊断信息上传失败，请稍后重试。'), ERROR_DURATION);
    }
  };

  try {
    const draft = await bridge.prepareRunFeedback(projectId, conversationId, runId);
    if (draft.alreadySubmitted) {
      threads.setFeedbackStatus(runId, 'submitted', draft.feedbackId);
      tellEarlier();
      return;
    }
    const { draftId, payloadBytes, messageCount, eventCount } = draft;
    set({
      dialogRequest: {
        kind: 'prompt',
        title: '上传诊断信息？',
        description:
          '为帮助定位这次失败，将上传当前对话最近 3 轮的运行信息，包括这几轮的消息和回复原文。不会上传项目文件、附件内容和图片。我们将对优质反馈提供算力奖励。',
        label: '补充说明（可选）',
        value: '',
        placeholder: '例如：失败前执行了什么、期望结果是什么，或问题是否可以稳定复现',
        allowEmpty: true,
        multiline: true,
        maxLength: 4000,
        confirmText: '确认上传',
        cancelText: '取消',
        // The button in the thread shows how it goes on.
        onConfirm: (note) => void send(draftId, { payloadBytes, messageCount, eventCount }, note),
      },
    });
  } catch (error) {
    toast.error(errorText(error, '暂时无法准备诊断信息。'), ERROR_DURATION);
  }
}
