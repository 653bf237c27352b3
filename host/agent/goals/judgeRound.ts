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

function idleReason({ intact, failed, reason }: VerifierOutcome): string {
  if (!intact) return '验收脚本哈希与冻结值不一致，本轮不执行脚本，记空转。';
  return failed ? `验收脚本执行失败：${reason}` : '本轮脚本指标与项目文件均无变化，记空转。';
}

type Decision = readonly [GoalVerdict['kind'], reason: string, Partial<GoalRecord>?];

/** What its author has to decide after a round, if anything. */
function findQuestion({ goal, block, verifier }: JudgedRound): Decision | undefined {
  const isAsking = block.action === 'confirm';
  // The agent's question stands nowhere else, and the script always has something to say.
  const told = (isAsking && block.reason) || verifier.reason;
  if (verifier.done) {
    const reason = told || '验收脚本判定完成，等你确认。';
    return ['awaiting_confirmation', reason, { completion_pending: true }];
  }
  if (isAsking || verifier.stop) {
    const reason = told || block.reason || '本轮产出需要用户拍板。';
    return ['awaiting_confirmation', reason, { idle_rounds: goal.idle_rounds }];
  }
  if (block.action !== 'respond') return undefined;
  return ['awaiting_confirmation', block.reason || '本轮在回答你的问题，已停下等你下一步。'];
}

/** Decides after a round whether the next one begins, the author is asked, or the goal is given up. */
export function judgeGoalRound(round: JudgedRound): GoalVerdict {
  const { goal: before, verifier, artifactFingerprint, tokensUsed, maxRounds } = round;
  const { intact, ran, failed } = verifier;
  const last_metrics = intact && ran && !failed ? verifier.metrics : before.last_metrics;
  const round_count = before.round_count + 1;
  const isUnchanged =
    before.last_artifact_fingerprint === artifactFingerprint &&
    JSON.stringify(before.last_metrics ?? null) === JSON.stringify(last_metrics ?? null);
  const decide = (): Decision => {
    if (!intact || failed || isUnchanged) {
      const idle_rounds = before.idle_rounds + 1;
      if (idle_rounds >= MOST_IDLE_ROUNDS) return ['blocked', NO_PROGRESS, { idle_rounds }];
      return [failed ? 'script_failed' : 'continue', idleReason(verifier), { idle_rounds }];
    }
    return round_count < maxRounds
      ? ['continue', '']
      : ['blocked', `达到轮次上限（${maxRounds}）。`];
  };
  const [kind, reason, change] = findQuestion(round) ?? decide();
  const goal: GoalRecord = {
    ...before,
    status: kind === 'awaiting_confirmation' || kind === 'blocked' ? kind : before.status,
    round_count,
    tokens_used: before.tokens_used + Math.max(0, Math.floor(tokensUsed) || 0),
    updated_at: new Date().toISOString(),
    last_artifact_fingerprint: artifactFingerprint,
    last_metrics,
    idle_rounds: 0,
    completion_pending: false,
    ...change,
  };
  return { kind, goal, reason };
}

/** Why a goal was given up, in words for its author. The agent itself may know best what holds it up. */
export function causeOf(
  { reason }: GoalVerdict,
  { failed, reason: found }: VerifierOutcome,
  { action, reason: told }: GoalRoundBlock,
): string {
  if (reason !== NO_PROGRESS) return reason;
  const known = action === 'pause' && told.replace(/。$/, '');
  const last = failed
    ? `验收脚本执行失败（${compactFailureText(found)}）`
    : known || '没有改动作品文件，验收指标也没有变化';
  return `连续 ${MOST_IDLE_ROUNDS} 轮没有进展：${last}。`;
}

const SUMMARIES: Readonly<Record<GoalVerdict['kind'], string>> = {
  awaiting_confirmation: '本轮停下等用户拍板：',
  blocked: '目标置为已卡住：',
  script_failed: '验收脚本执行失败，本轮记空转：',
  continue: '',
};

/** What stands of a round among the steps of its run. */
export const stepOf = ({ kind, reason, goal }: GoalVerdict) =>
  ({
    type: 'tool',
    name: 'goal.round',
    inputSummary: `第 ${goal.round_count} 轮 · 状态 ${goal.status} · 连续空转 ${goal.idle_rounds}`,
    outputSummary: SUMMARIES[kind] + reason || '本轮继续，宿主自动起下一轮。',
  }) as const;

/** What the author reads where the rounds have stopped; nothing while they go on. */
export function noticeOf({ kind, reason, goal }: GoalVerdict, found = ''): string | undefined {
  if (kind === 'blocked') {
    return `**目标已卡住。** ${reason}\n\n处理完回 \`/goal\` 继续，或直接说要改哪里。`;
  }
  if (kind !== 'awaiting_confirmation') return undefined;
  if (goal.completion_pending) {
    return `**验收脚本已判定完成。** ${reason}\n\n确认无误就回 \`/goal\`，目标结束；还要改就直接说要改哪里。`;
  }
  // The agent may take for finished what the script does not.
  const beside =
    found && found !== reason ? `\n\n验收脚本的结果：${compactFailureText(found)}` : '';
  return `**本轮停下等确认。** ${reason}${beside}\n\n确认后回 \`/goal\` 继续下一批。`;
}

export const withNotice = (content: string, notice: string): string =>
  content.trim() ? `${content.trim()}\n\n---\n\n${notice}` : notice;

const LONGEST_FINDING = 2000;

/** What the next round has to know of the one before: the script may have found a chapter too short. */
export function findingOf(
  { reason }: GoalVerdict,
  { failed, reason: found, metrics }: VerifierOutcome,
): string {
  const told = failed ? '' : found || (metrics && JSON.stringify(metrics));
  return [reason, told].filter(Boolean).join('').slice(0, LONGEST_FINDING);
}
