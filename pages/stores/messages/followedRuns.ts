import { conversationKey } from '../../../shared/conversationKey';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import { bridge } from '../../bridge/bridge';
import { whileAgentWorks } from '../documents/openDocument';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import type { RunFlow } from './runFlow';
import type { RunsTakenUp } from './runsTakenUp';

/**
 * Runs that a rule of the author's has started have no page. This one takes them up like any run that
 * it did not begin, guards what the author saves meanwhile, and lets the next message go once the
 * thread holds what has come.
 */
export function followingScheduledRuns(
  { get, threads, currentKey }: RunFlow,
  { takeUp, letGo }: RunsTakenUp,
  startNext: (key: string) => void,
) {
  /** By run id, how to tell that it is over. */
  const atWork = new Map<string, () => void>();

  const showOutcome = async ({ projectId, conversationId, runId }: ScheduledRun) => {
    const key = conversationKey(projectId, conversationId);
    useWorkspaceStore.getState().bumpFileTreeRefresh();
    threads.markUnread(key, currentKey());
    // A thread that is not loaded is read when it is shown.
    const messages =
      threads.messagesOf(key) &&
      (await bridge.readConversation(projectId, conversationId).catch(() => undefined));
    letGo(key, runId);
    if (messages) threads.setStoredMessages(key, messages);
    startNext(key);
    await get().refreshAllConversations();
    await get().refreshProjectSiteAfterRun(projectId, true);
  };

  const follow = async (run: ScheduledRun) => {
    const { projectId, conversationId, runId } = run;
    threads.setStatus(projectId, conversationId, 'running');
    void takeUp(run);
    await whileAgentWorks(projectId, () => new Promise<void>((end) => atWork.set(runId, end)));
    threads.setStatus(projectId, conversationId, 'idle');
    await showOutcome(run).catch((error) =>
      noteWarning('scheduled.run.failed', error, { projectId }),
    );
  };

  return (runs: readonly ScheduledRun[] = []): void => {
    for (const run of runs) if (!atWork.has(run.runId)) void follow(run);
    for (const [runId, end] of atWork) {
      if (runs.some((run) => run.runId === runId)) continue;
      atWork.delete(runId);
      end();
    }
  };
}
