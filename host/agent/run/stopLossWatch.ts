import type { AppConfig } from '../../../shared/records/shell';
import type { AgentRun } from './agentRun';
import {
  describeRunStopLossBreach,
  detectRunStopLoss,
  RUN_STOP_LOSS_WARNING_PREFIX,
  resolveRunStopLossLimits,
} from './stopLoss';

const CHECK_MS = 1000;
/** No busy machine is so late: it has slept, or its clock was set. */
const JUMP_MS = 30_000;

/** Stops the run when it reaches a limit. Answers how to end the watch. */
export function watchStopLoss(run: AgentRun, values: AppConfig['values']): () => void {
  const limits = resolveRunStopLossLimits(values);
  const startedAt = Date.now();
  let lookedAt = startedAt;
  let stage = run.active.countedSince;
  /** What the clock went on by in this stage while the agent could do nothing. */
  let jumped = 0;
  const timer = setInterval(() => {
    const late = Date.now() - lookedAt - CHECK_MS;
    if (Math.abs(late) > JUMP_MS) jumped += late;
    lookedAt = Date.now();
    const { countedSince } = run.active;
    if (countedSince !== stage) jumped = 0;
    stage = countedSince;
    const counted = run.events.filter(({ at }) => Date.parse(at) >= countedSince);
    const since = Math.max(startedAt, countedSince);
    const breach = detectRunStopLoss(counted, since, lookedAt - jumped, limits);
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
