import { isAsking } from '../../../shared/isAsking';
import type { AppConfig } from '../../../shared/records/shell';
import type { AgentRun } from './agentRun';
import {
  describeRunStopLossBreach,
  detectRunStopLoss,
  RUN_STOP_LOSS_WARNING_PREFIX,
  resolveRunStopLossLimits,
} from './stopLoss';

const CHECK_MS = 1000;
/** No busy machine is so late: it has slept meanwhile. */
const LATEST_MS = 30_000;

/** Stops the run when it reaches a limit. Answers how to end the watch. */
export function watchStopLoss(run: AgentRun, values: AppConfig['values']): () => void {
  const limits = resolveRunStopLossLimits(values);
  const nothing = () => ({ from: run.events.length, workedMs: 0, waitedMs: 0 });
  run.active.spent = { ...(run.active.spent ?? nothing()), workedMs: 0 };
  let lookedAt = performance.now();
  const timer = setInterval(() => {
    const now = performance.now();
    const passed = Math.min(now - lookedAt, LATEST_MS);
    lookedAt = now;
    const spent = run.active.spent ?? nothing();
    const counted = run.events.slice(spent.from);
    const part = isAsking(counted) ? 'waitedMs' : 'workedMs';
    run.active.spent = { ...spent, [part]: spent[part] + passed };
    const breach = detectRunStopLoss(counted, run.active.spent, limits);
    if (!breach) return;
    clearInterval(timer);
    const message = RUN_STOP_LOSS_WARNING_PREFIX + describeRunStopLossBreach(breach);
    // The list of events has it at once; a full disk must not keep the run going.
    run.record({ type: 'warning', message }).catch(() => {});
    run.active.stoppedBecause = message;
    run.active.stop.abort();
  }, CHECK_MS);
  return () => clearInterval(timer);
}
