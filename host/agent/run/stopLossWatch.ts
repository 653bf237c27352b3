import { isAsking } from '../../../shared/isAsking';
import type { AppConfig } from '../../../shared/records/shell';
import { isAway, reachFolder } from '../../disk/reachFolder';
import { cancelAgentRun } from '../activeRuns';
import type { AgentRun } from './agentRun';
import {
  describeRunStopLossBreach,
  detectRunStopLoss,
  RUN_STOP_LOSS_WARNING_PREFIX,
  type RunStopLossBreach,
  resolveRunStopLossLimits,
} from './stopLoss';

/** Each look counts for so long, however late it comes: then the machine has slept. */
const CHECK_MS = 1000;

/** These tell a run that is lost, however much it has done before. */
const ALWAYS_LOST: readonly RunStopLossBreach['rule'][] = ['repeated-action', 'wait-total'];

/** Stops the run when it reaches a limit, unless it has got on meanwhile. Answers how to end the watch. */
export function watchStopLoss(run: AgentRun, values: AppConfig['values']): () => void {
  const { active } = run;
  const limits = resolveRunStopLossLimits(values);
  const nothing = () => ({ from: run.events.length, workedMs: 0, waitedMs: 0 });
  active.spent = { ...(active.spent ?? nothing()), workedMs: 0 };
  let isJudged = false;
  let isOver = false;
  const stop = (breach: RunStopLossBreach) => {
    clearInterval(timer);
    const message = RUN_STOP_LOSS_WARNING_PREFIX + describeRunStopLossBreach(breach);
    // The list of events has it at once; a full disk must not keep the run going.
    run.record({ type: 'warning', message }).catch(() => {});
    active.stoppedBecause = message;
    active.stop.abort();
  };
  const judge = async (breach: RunStopLossBreach, hasGotOn: () => Promise<boolean>) => {
    isJudged = true;
    const mayGoOn = await hasGotOn().catch(() => false);
    isJudged = false;
    if (mayGoOn) active.spent = undefined;
    else if (!isOver) stop(breach);
  };
  const timer = setInterval(() => {
    const spent = active.spent ?? nothing();
    const counted = run.events.slice(spent.from);
    const part = isAsking(counted) ? 'waitedMs' : 'workedMs';
    active.spent = { ...spent, [part]: spent[part] + CHECK_MS };
    const breach = detectRunStopLoss(counted, active.spent, limits);
    if (!breach || isJudged) return;
    if (active.hasGotOn && !ALWAYS_LOST.includes(breach.rule)) void judge(breach, active.hasGotOn);
    else stop(breach);
  }, CHECK_MS);
  return () => {
    isOver = true;
    clearInterval(timer);
  };
}

/**
 * Stops the run once the folder of its work has been moved, or its disk unplugged. Its agent would make
 * the folder anew where it was, and the work would seem to have lost all other documents.
 */
export function watchFolder({ id, project }: AgentRun): () => void {
  const stop = async (error: Error) => {
    if (isAway(error)) await cancelAgentRun(id, error.message);
  };
  const timer = setInterval(() => reachFolder(project.folderPath).catch(stop), CHECK_MS);
  return () => clearInterval(timer);
}
