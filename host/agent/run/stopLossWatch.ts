import type { AppConfig } from '../../../shared/records/shell';
import type { AgentRun } from './agentRun';
import {
  describeRunStopLossBreach,
  detectRunStopLoss,
  RUN_STOP_LOSS_WARNING_PREFIX,
  resolveRunStopLossLimits,
} from './stopLoss';

const CHECK_MS = 1000;

/** Stops the run when it reaches a limit. Answers how to end the watch. */
export function watchStopLoss(run: AgentRun, values: AppConfig['values']): () => void {
  const limits = resolveRunStopLossLimits(values);
  const startedAt = Date.now();
  const timer = setInterval(() => {
    const { countedSince } = run.active;
    const counted = run.events.filter(({ at }) => Date.parse(at) >= countedSince);
    const since = Math.max(startedAt, countedSince);
    const breach = detectRunStopLoss(counted, since, Date.now(), limits);
    if (!breach) return;
    clearInterval(timer);
    const message = RUN_STOP_LOSS_WARNING_PREFIX + describeRunStopLossBreach(breach);
    // The list of events has it at once; a full disk must not keep the run going.
    run.record({ type: 'warning', message }).catch(() => {});
    run.active.stop.abort();
  }, CHECK_MS);
  return () => clearInterval(timer);
}
