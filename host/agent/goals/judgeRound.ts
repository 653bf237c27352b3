import { compactFailureText } from '../../../shared/runFailure';
import type { GoalMetrics, GoalRecord } from './goalRecord';
import type { GoalRoundBlock } from './goalRound';

/** What the frozen script has said of the work. */
export interface VerifierOutcome {
  /** Whether it is still the script that the author agreed to. */
  readonly intact: boolean;
  readonly ran: boolean;
  readonly failed: boolean;
  readonly done: boolean;
  readonly stop: boolean;
  readonly metrics: GoalMetrics;
  readonly reason: string;
}

export interface JudgedRound {
  readonly goal: GoalRecord;
  readonly block: GoalRoundBlock;
  readonly verifier: VerifierOutcome;
  /** Of what the run has done to the work. */
  readonly artifactFingerprint: string;
  readonly tokensUsed: number;
  readonly maxRounds: number;
  readonly now?: string;
}

export interface GoalVerdict {
  readonly kind: 'continue' | 'script_failed' | 'awaiting_confirmation' | 'blocked';
  /** Not yet written. */
  readonly goal: GoalRecord;
  readonly reason: string;
}

/** So many rounds in a row without progress, and the goal is stuck. */
const MOST_IDLE_ROUNDS = 3;
const NO_PROGRESS = 'NO_PROGRESS';

const tokensOf = (count: number) => (Number.isFinite(count) && count > 0 ? Math.floor(count) : 0);

/** Why a goal was given up, in words for its author. The agent itself may know best what holds it up. */
export function causeOf(
  { reason }: GoalVerdict,
  { intact, failed, ...script }: VerifierOutcome,
  { action, reason: told }: GoalRoundBlock,
) {
  if (reason !== NO_PROGRESS) return reason;
  const known = action === 'pause' && told.replace(/。$/, '');
  const last = intact
    ? failed
      ? `验收脚本执行失败（${compactFailureText(script.reason)}）`
      : known || '没有改动作品文件，验收指标也没有变化'
    : '验收脚本在确认之后被改动，不再执行';
  return `连续 ${MOST_IDLE_ROUNDS} 轮没有进展：${last}。`;
}

function idleReason({ intact, failed, reason }: VerifierOutcome): string {
  if (!intact) return '验收脚本哈希与冻结值不一致，本轮不执行脚本，记空转。';
  return failed ? `验收脚本执行失败：${reason}` : '本轮脚本指标与项目文件均无变化，记空转。';
}

/** Decides after a round whether the next one begins, the author is asked, or the goal is given up. */
export function judgeGoalRound({
  goal: before,
  block,
  verifier,
  artifactFingerprint,
  tokensUsed,
  maxRounds,
  now = new Date().toISOString(),
}: JudgedRound): GoalVerdict {
  const ranCleanly = verifier.intact && verifier.ran && !verifier.failed;
  const goal: GoalRecord = {
    ...before,
    round_count: before.round_count + 1,
    tokens_used: before.tokens_used + tokensOf(tokensUsed),
    updated_at: now,
    last_artifact_fingerprint: artifactFingerprint,
    completion_pending: false,
    last_metrics: ranCleanly ? verifier.metrics : before.last_metrics,
  };
  const waits = (reason: string, change: Partial<GoalRecord> = {}): GoalVerdict => ({
    kind: 'awaiting_confirmation',
    goal: { ...goal, status: 'awaiting_confirmation', ...change },
    reason,
  });

  const isAsking = block.action === 'confirm';
  // The agent's question stands nowhere else, and the script always has something to say.
  const told = (isAsking && block.reason) || verifier.reason;
  if (ranCleanly && verifier.done) {
    const reason = told || '验收脚本判定完成，等你确认。';
    return waits(reason, { completion_pending: true, idle_rounds: 0 });
  }
  if (isAsking || (ranCleanly && verifier.stop)) {
    return waits(told || block.reason || '本轮产出需要用户拍板。');
  }
  if (block.action === 'respond') {
    return waits(block.reason || '本轮在回答你的问题，已停下等你下一步。', { idle_rounds: 0 });
  }

  const hasBaseline = before.last_artifact_fingerprint !== '';
  const isUnchanged =
    hasBaseline &&
    before.last_artifact_fingerprint === artifactFingerprint &&
    JSON.stringify(before.last_metrics ?? null) === JSON.stringify(goal.last_metrics ?? null);
  if (!verifier.intact || verifier.failed || isUnchanged) {
    const idle = { ...goal, idle_rounds: before.idle_rounds + 1 };
    if (idle.idle_rounds >= MOST_IDLE_ROUNDS) {
      return { kind: 'blocked', goal: { ...idle, status: 'blocked' }, reason: NO_PROGRESS };
    }
    const kind = verifier.failed ? 'script_failed' : 'continue';
    return { kind, goal: idle, reason: idleReason(verifier) };
  }

  const moved = { ...goal, idle_rounds: 0 };
  if (moved.round_count >= maxRounds) {
    const reason = `达到轮次上限（${maxRounds}）。`;
    return { kind: 'blocked', goal: { ...moved, status: 'blocked' }, reason };
  }
  return { kind: 'continue', goal: moved, reason: '' };
}
