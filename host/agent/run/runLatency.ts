import { markLatency } from '../../devLog';
import type { ActiveAgentRun } from '../activeRuns';
import type { AgentRun } from './agentRun';

/** For the developer log: where the time of a run goes. */
export function markActiveRun(
  active: ActiveAgentRun,
  phase: string,
  data?: unknown,
  conversationId?: string,
) {
  const { runId, projectId } = active;
  markLatency({ phase, projectId, conversationId, runId, data }).catch((error) =>
    console.error('Failed to write latency mark:', error),
  );
}

export const markRun = (run: AgentRun, phase: string, data?: unknown) =>
  markActiveRun(run.active, phase, data, run.conversationId);
