import { cancelAgentRun } from '../agent/activeRuns';
import { markCancelled } from './runStatus';

/** Stops a run and its agent. Answers whether there was anything to stop. */
export async function cancelDeconstruction(runId: string): Promise<boolean> {
  const stopping = cancelAgentRun(runId).catch(() => {});
  // Asked for at once: the end of the agent, which is told soon, finds a run that was cancelled.
  const isCancelled = await markCancelled(runId);
  await stopping;
  // An agent that has begun in between was not there to be stopped.
  if (isCancelled) await cancelAgentRun(runId).catch(() => {});
  return isCancelled;
}
