import { conversationKey } from '../../../shared/conversationKey';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import { bridge } from '../../bridge/bridge';
import { whileAgentWorks } from '../documents/openDocument';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import type { RunFlow } from './runFlow';

/**
 * Runs that a rule of the author's has started have no page. This one guards what the author saves
 * meanwhile, and shows what has come when they are over.
 */
export function followingScheduledRuns({ get, threads, currentKey }: RunFlow) {
  /** By run id, how to tell that it is over. */
  const atWork = new Map<string, () => void>();

  const showOutcome = async ({ projectId, conversationId }: ScheduledRun) => {
    const key = conversationKey(projectId, conversationId);
    useWorkspaceStore.getState().bumpFileTreeRefresh();
    threads.markUnread(key, currentKey());
    await get().refreshAllConversations();
    await get().refreshProjectSiteAfterRun(projectId, true);
    // A thread that is not loaded is read when it is shown; one at work is written by its own run.
    if (!threads.messagesOf(key) || threads.runTokenOf(key)) return;
    const messages = await bridge.readConversation(projectId, conversationId);
    if (!threads.runTokenOf(key)) threads.setMessages(key, messages);
  };

  const follow = async (run: ScheduledRun) => {
    const { projectId, conversationId, runId } = run;
    threads.setStatus(projectId, conversationId, 'running');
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
