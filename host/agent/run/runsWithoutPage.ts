import { conversationQueueChannels } from '../../../bridge/channels/agent';
import type { ScheduledRun } from '../../../shared/records/messageQueue';
import { pushToAll } from '../../channels';
import { cancelAgentRun } from '../activeRuns';

interface Work {
  readonly stop: () => Promise<unknown>;
  readonly ended: Promise<unknown>;
}

const atWork = new Map<ScheduledRun, Work>();

export const runsWithoutPage = (): readonly ScheduledRun[] => [...atWork.keys()];

/** Pages look again at what waits and what runs, and at the rules. */
export const tellPages = () =>
  pushToAll(conversationQueueChannels.onConversationQueueChange, undefined);

/** Carries out a run that every page learns of, though none has started it. */
export async function runWithoutPage(
  run: ScheduledRun,
  start: (isCancelled: () => boolean) => Promise<unknown>,
): Promise<void> {
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    return cancelAgentRun(run.runId);
  };
  const ended = start(() => isStopped);
  atWork.set(run, { stop, ended });
  tellPages();
  try {
    await ended;
  } finally {
    atWork.delete(run);
    tellPages();
  }
}

/** Stops those of a project or of one conversation, and ends when they have ended. */
export async function endRunsWithoutPage(
  projectId: string,
  conversationId?: string,
): Promise<void> {
  const ending = [...atWork].flatMap(([run, work]) =>
    run.projectId === projectId && run.conversationId === (conversationId ?? run.conversationId)
      ? work
      : [],
  );
  await Promise.all(ending.map(({ stop }) => stop()));
  await Promise.allSettled(ending.map(({ ended }) => ended));
}
