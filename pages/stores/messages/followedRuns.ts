import { conversationKey } from '../../../shared/conversationKey';
import { isAsking } from '../../../shared/isAsking';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import type { RunFailureRecord } from '../../../shared/records/run';
import { STOPPED_BY_AUTHOR } from '../../../shared/runFailure';
import { bridge } from '../../bridge/bridge';
import { followChanges } from '../documents/followChanges';
import { followMoves } from '../documents/movedDocuments';
import { untilAgentEnds } from '../documents/openDocument';
import { allChangesOf, pathsOf } from '../fileChanges';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import { showStoredMessages } from './earlierReplies';
import { buildPetRunContext } from './petState';
import type { RunFlow } from './runFlow';
import { isPlaceholder, placeholderOf } from './threadMessage';
import { mergeRunEvents } from './traceEvents';

export interface FollowedRun extends ScheduledRun {
  readonly instruction?: string;
  readonly expertName?: string;
}

/**
 * Runs that this page has not begun: a rule of the author's has, or a page that has died or was closed.
 * This one shows them where they stand, guards what the author saves meanwhile, and lets the next message go
 * once the thread holds what has come.
 */
export function followingRuns(flow: RunFlow, startNext: (key: string) => void) {
  const { get, threads, presentation, currentKey, pet } = flow;
  /** By run id, how to tell that it is over. */
  const atWork = new Map<string, () => void>();

  /** Its reply comes from the host's log, with the question that it may be waiting to have answered. */
  const show = async ({ projectId, conversationId, runId, expertName }: FollowedRun) => {
    const key = conversationKey(projectId, conversationId);
    const messages =
      threads.messagesOf(key) ?? (await bridge.readConversation(projectId, conversationId));
    // It may have ended meanwhile.
    if (!atWork.has(runId) || threads.runTokenOf(key) !== undefined) return;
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
    if (threads.runTokenOf(key) === runId) {
      threads.setRunToken(key);
      presentation.clearRunStreamState(key);
    }
    const reply = messages.findLast((message) => message.runId === runId);
    endPet(reply?.failure);
    // A thread that is not loaded is read when it is shown.
    if (messages.length > 0 && threads.messagesOf(key)) threads.setStoredMessages(key, messages);
    startNext(key);
    await followChanges(projectId, pathsOf(allChangesOf(reply?.events))).catch(() => {});
    await get().refreshAllConversations();
    await get().refreshProjectSiteAfterRun(projectId, true);
  };

  const follow = async (run: FollowedRun) => {
    const { projectId, conversationId, runId } = run;
    const over = new Promise<void>((end) => atWork.set(runId, end));
    threads.setStatus(projectId, conversationId, 'running');
    void show(run).catch(() => {});
    beginPet(run);
    const work = async () => {
      await over;
      const events = await bridge.readRunEvents(projectId, runId).catch(() => []);
      await followMoves(projectId, allChangesOf(events));
    };
    await untilAgentEnds(projectId, work());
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
