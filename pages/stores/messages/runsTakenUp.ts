import { conversationKey, conversationOfKey } from '../../../shared/conversationKey';
import { isAsking } from '../../../shared/isAsking';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import { bridge } from '../../bridge/bridge';
import { showStoredMessages } from './earlierReplies';
import type { RunFlow } from './runFlow';
import { isPlaceholder, placeholderOf } from './threadMessage';
import { mergeRunEvents } from './traceEvents';

/**
 * A run outlives the page that began it. The next page shows it where it stands, with the question
 * that it may be waiting to have answered. Its reply comes from the host's log.
 */
export function takingUpRuns(flow: RunFlow) {
  const { threads, presentation } = flow;
  const taken = new Set<string>();
  /** A run may end while its conversation is still being read. */
  const over = new Set<string>();

  const show = async (run: ScheduledRun, expertName?: string) => {
    const { projectId, conversationId, runId } = run;
    const key = conversationKey(projectId, conversationId);
    const messages =
      threads.messagesOf(key) ?? (await bridge.readConversation(projectId, conversationId));
    if (over.has(runId) || threads.runTokenOf(key) !== undefined) return;
    threads.setMessages(key, [...messages, placeholderOf(runId, [], expertName)]);
    threads.rememberRun(runId, key, { isNew: true });
    threads.setRunToken(key, runId);
    threads.setStatus(projectId, conversationId, 'running');
    const stored = await bridge.readRunEvents(projectId, runId);
    if (threads.runTokenOf(key) !== runId) return;
    threads.updateMessages(key, (current) =>
      current.map((reply) =>
        isPlaceholder(reply)
          ? { ...reply, events: mergeRunEvents(stored, reply.events ?? []) }
          : reply,
      ),
    );
    threads.setAskUserPending(key, isAsking(stored));
    // A thread that was read before the run began lacks what it was asked.
    await showStoredMessages(flow, key, runId);
  };

  return {
    /** Does nothing for a run that has been taken up before. */
    async takeUp(run: ScheduledRun, expertName?: string): Promise<void> {
      if (taken.has(run.runId)) return;
      taken.add(run.runId);
      await show(run, expertName).catch(() => taken.delete(run.runId));
    },
    /** The run is over: the thread waits for nothing more of it. */
    letGo(key: string, runId: string): void {
      over.add(runId);
      if (!taken.has(runId) || threads.runTokenOf(key) !== runId) return;
      threads.setRunToken(key);
      const { projectId, conversationId = '' } = conversationOfKey(key);
      threads.setStatus(projectId, conversationId, 'idle');
      presentation.clearRunStreamState(key);
    },
  };
}

export type RunsTakenUp = ReturnType<typeof takingUpRuns>;
