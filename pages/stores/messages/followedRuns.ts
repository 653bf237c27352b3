import { conversationKey } from '../../../shared/conversationKey';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import type { RunFailureRecord } from '../../../shared/records/run';
import { STOPPED_BY_AUTHOR } from '../../../shared/runFailure';
import { bridge } from '../../bridge/bridge';
import { untilAgentEnds } from '../documents/openDocument';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import { buildPetRunContext } from './petState';
import type { RunFlow } from './runFlow';
import type { RunsTakenUp } from './runsTakenUp';

export interface FollowedRun extends ScheduledRun {
  readonly instruction?: string;
  readonly expertName?: string;
}

/**
 * Runs that this page has not begun: a rule of the author's has, or a page that has died or was closed.
 * This one takes them up, guards what the author saves meanwhile, and lets the next message go once the
 * thread holds what has come.
 */
export function followingRuns(
  { get, threads, currentKey, pet }: RunFlow,
  { takeUp, letGo }: RunsTakenUp,
  startNext: (key: string) => void,
) {
  /** By run id, how to tell that it is over. */
  const atWork = new Map<string, () => void>();

  /** Where the window is closed, the pet alone shows that somebody is at work. */
  const beginPet = ({ projectId, conversationId, runId, instruction = '' }: FollowedRun) => {
    const key = conversationKey(projectId, conversationId);
    const project = get().projects.find(({ id }) => id === projectId);
    if (project) pet.setContext(buildPetRunContext(project, key, runId, instruction));
    pet.set('running', 'agent-run-started');
  };
  const endPet = (failure: RunFailureRecord | undefined) => {
    if (!failure) pet.flash('jumping', 'agent-run-completed');
    else if (failure.errorCode === STOPPED_BY_AUTHOR) pet.set('idle', 'agent-run-cancelled');
    else pet.set('failed', 'agent-run-failed');
  };

  const showOutcome = async ({ projectId, conversationId, runId }: FollowedRun) => {
    const key = conversationKey(projectId, conversationId);
    useWorkspaceStore.getState().bumpFileTreeRefresh();
    threads.markUnread(key, currentKey());
    const messages = await bridge.readConversation(projectId, conversationId).catch(() => []);
    letGo(key, runId);
    endPet(messages.findLast((message) => message.runId === runId)?.failure);
    // A thread that is not loaded is read when it is shown.
    if (messages.length > 0 && threads.messagesOf(key)) threads.setStoredMessages(key, messages);
    startNext(key);
    await get().refreshAllConversations();
    await get().refreshProjectSiteAfterRun(projectId, true);
  };

  const follow = async (run: FollowedRun) => {
    const { projectId, conversationId, runId, expertName } = run;
    threads.setStatus(projectId, conversationId, 'running');
    void takeUp(run, expertName);
    beginPet(run);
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
