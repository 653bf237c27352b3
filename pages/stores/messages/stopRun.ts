import { STOPPED_BY_AUTHOR } from '../../../shared/runFailure';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { track } from '../analytics';
import { errorText } from '../errorText';
import { toast } from '../toastStore';
import { type MessageQueue, messageKey } from './messageQueue';
import type { RunFlow } from './runFlow';
import { isPlaceholder, stoppedMessageId } from './threadMessage';

/** Ends the run of the shown conversation. The thread says so at once, whatever the host does. */
export function runStopping(flow: RunFlow, queue: MessageQueue) {
  const { get, threads, presentation, scroll, pet, pauseReasons, currentKey } = flow;

  return function cancelGeneration(): void {
    const key = currentKey();
    const { selectedProject: project, selectedConversation: conversation, messageQueue } = get();
    if (!key || !project || !conversation) return;
    const runId =
      threads.runTokenOf(key) ??
      messageQueue.messages.find(
        (message) => message.status === 'running' && messageKey(message) === key,
      )?.input.clientRunId;
    if (!runId) return;
    if (!projectCapabilities(project.id).localExecution) {
      // The run goes on until the service has stopped it, and the thread follows it until then.
      bridge.cancelAgentRun(runId).then(
        ({ cancelled, reason }) => {
          if (!cancelled && reason) toast.warning(reason);
        },
        (error) => get().showNotice('停止云任务失败', errorText(error)),
      );
      return;
    }
    threads.setRunToken(key);
    threads.forgetRuns(key);
    pauseReasons.set(key, '已停止任务，队列已暂停');
    // Whether a full disk takes note of it or not, the run ends, and this page starts no other.
    queue.pause({ projectId: project.id, conversationId: conversation.id });
    pet.set('idle', 'agent-run-cancelled');
    bridge.cancelAgentRun(runId).catch((error) => {
      get().showNotice('结束对话失败', errorText(error, '未能通知主进程终止本次运行。'));
    });
    track('run_cancelled', { result: 'cancelled' }, runId);
    threads.setStatus(project.id, conversation.id, 'idle');
    const at = new Date().toISOString();
    scroll.holdReply(key);
    threads.updateMessages(key, (messages) =>
      messages.map(({ pendingAnswerText: answer = '', ...message }) =>
        isPlaceholder(message)
          ? {
              ...message,
              id: stoppedMessageId(runId),
              content: `${answer}\n\n已结束本次对话。`.trim(),
              presentationPhase: 'completed',
              events: [
                ...(message.events ?? []),
                {
                  type: 'warning',
                  at,
                  code: STOPPED_BY_AUTHOR,
                  message: '用户已结束本次生成，稍后返回的结果不会再写入当前界面。',
                },
              ],
            }
          : message,
      ),
    );
    presentation.clearRunStreamState(key);
    scroll.stopAutoFollowAfterFinalScroll(key);
  };
}
