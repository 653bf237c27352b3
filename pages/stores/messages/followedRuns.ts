import { conversationKey } from '../../../shared/conversationKey';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import { bridge } from '../../bridge/bridge';
import { untilAgentEnds } from '../documents/openDocument';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import type { RunFlow } from './runFlow';
import type { RunsTakenUp } from './runsTakenUp';

export interface FollowedRun extends ScheduledRun {
  readonly expertName?: string;
}

/**
 * Runs that this page has not begun: a rule of the author's has, or a page that has died or was closed.
 * This one takes them up, guards what the author saves meanwhile, and lets the next message go once the
 * thread holds what has come.
 */
export function followingRuns(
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

  const follow = async (run: FollowedRun) => {
    const { projectId, conversationId, runId, expertName } = run;
    threads.setStatus(projectId, conversationId, 'running');
    void takeUp(run, expertName);
    await untilAgentEnds(projectId, new Promise<void>((end) => atWork.set(runId, end)));
    threads.setStatus(projectId, conversationId, 'idle');
    await showOutcome(run).catch((error) =>
      noteWarning('followed.run.failed', error, { projectId }),
    );
  };

  return (runs: readonly FollowedRun[]): void => {
    for (const run of runs) if (!atWork.has(run.runId)) void follow(run);
    for (const [runId, end] of atWork) {
      if (runs.some((run) => run.runId === runId)) continue;
      atWork.delete(runId);
      end();
    }
  };
}
