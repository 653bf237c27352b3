import { goalOf } from '../../../shared/goalCommand';
import { compactFailureText } from '../../../shared/runFailure';
import type { FollowedFiles } from '../../workspace/fileChanges';
import type { AgentRun } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';
import { freezeGoal, hasWrittenFiles } from './agreedFiles';
import { findActiveGoal, type GoalRecord, readGoal, restGoal, updateGoal } from './goalRecord';
import { keepGoalRoundBlock, takeGoalRoundBlock } from './goalRound';
import { countForRestingGoal } from './goalService';
import { buildMarkQuestion, buildUnusableNote, DONE_BEFORE, LEFT_BEHIND } from './goalTexts';
import { buildDirective, type GoalTurn, goOn, resolveGoalTurn, startGoal } from './goalTurn';
import { noticeOf, withNotice } from './judgeRound';
import { pursue, type TakeTurn } from './pursueGoal';

async function tell(run: AgentRun, notices: GoalTurn['notices']): Promise<void> {
  for (const { level, message } of notices) {
    await run.record(
      level === 'warning'
        ? { type: 'warning', message }
        : { type: 'tool', name: 'goal.status', outputSummary: message },
    );
  }
}

/** Takes the author's message for what it means to the goal, and tells what came of it. */
export async function beginGoalTurn(run: AgentRun): Promise<GoalTurn> {
  const { instruction } = run.input;
  const turn = await resolveGoalTurn(run.project, run.conversationId, instruction, run.sentAt);
  await tell(run, turn.notices);
  if (turn.goal || goalOf(instruction.trim()) !== undefined) {
    const found = turn.goal ? `命中目标 ${turn.goal.id}（${turn.goal.status}）` : '未命中目标';
    const inputSummary = instruction.trim().slice(0, 40);
    await run.record({ type: 'tool', name: 'goal.turn', inputSummary, outputSummary: found });
  }
  return turn;
}

/** The agent has written down what the goal means; now its author has to read it. */
async function offerSpec(run: AgentRun, goal: GoalRecord, reply: string): Promise<string> {
  const stored = await readGoal(goal.project_id, goal.id);
  if (stored?.status !== 'planning') return reply;
  // By that a later look knows whether they have rewritten it before they agreed.
  const { spec_hash } = (await freezeGoal(run.project, goal)).goal;
  await updateGoal(stored, { status: 'awaiting_spec_confirmation', spec_hash });
  await run.record({
    type: 'tool',
    name: 'goal.status',
    inputSummary: '目标进入待确认规格书',
    outputSummary: '规格书与验收脚本已就绪，确认后进入执行阶段。',
  });
  return withNotice(reply, '**目标规格书已就绪。** 点「开始执行」开始；要改就直接说要改哪里。');
}

/** The agent has read its author's yes in words that no rule knows. */
async function beginAgreed(run: AgentRun, goal: GoalRecord) {
  const stored = await readGoal(goal.project_id, goal.id);
  if (stored?.status !== goal.status) return undefined;
  const begun = await (stored.status === 'paused' ? goOn : startGoal)(run.project, stored);
  await tell(run, begun.notices);
  // A planning agent compares script and description before it says so.
  return stored.status === 'planning' ? { ...begun, isOpen: false } : begun;
}

/**
 * The goal that the agent has opened in this run. Where it has then done without one, nobody is left with a goal
 * that would plan with every message, and that no card shows.
 */
async function findOpenedGoal({ branch, project, conversationId }: AgentRun, turn: TurnResult) {
  const goal = branch ? null : await findActiveGoal(project.id, conversationId);
  const { action } = takeGoalRoundBlock(turn.content).block;
  if (!goal || action !== 'none' || (await hasWrittenFiles(project, goal))) return goal;
  return updateGoal(goal, { status: 'cancelled' });
}

/**
 * The author of a paused goal may have had its last chapters written in another way. Answers what they read when
 * nothing is left to do.
 */
async function countForPausedGoal(run: AgentRun, goal: GoalRecord | null) {
  const known = goal && (await readGoal(goal.project_id, goal.id));
  if (known?.status !== 'paused') return undefined;
  const verdict = await countForRestingGoal(run.project, known);
  return verdict && noticeOf(verdict);
}

/** What follows from a turn for the goal of its conversation, further rounds included. */
export async function followGoal(
  run: AgentRun,
  heard: GoalTurn,
  first: TurnResult,
  files: FollowedFiles,
  takeTurn: TakeTurn,
): Promise<TurnResult> {
  const goal = heard.goal ?? (await findOpenedGoal(run, first));
  // The reply has been given by now: its author sees nothing of what is still asked.
  const ask = async (instruction: string) => {
    const directive = buildDirective({ ...heard, goal });
    return (await takeTurn(instruction, directive).catch(() => ({ content: '' }))).content;
  };
  const isPlanned = goal?.status === 'planning';
  const isWritten = isPlanned && (await hasWrittenFiles(run.project, goal));
  const isMissed =
    (isWritten || heard.isOpen) && takeGoalRoundBlock(first.content).block.action === 'none';
  const mark = isMissed ? await ask(buildMarkQuestion(goal, heard.note)) : '';
  const turn = { ...first, content: keepGoalRoundBlock(first.content, mark) };
  if (goal?.status === 'executing') return pursue(run, { ...heard, goal }, turn, files, takeTurn);

  const { block, content } = takeGoalRoundBlock(turn.content);
  const isAgreed = block.action === 'agree';
  const isReady = isAgreed || block.action === 'spec' || (isWritten && block.action !== 'ask');
  if (goal && isReady) {
    // Whoever says yes to it may go to bed with that.
    const { refusal, verifier } = await freezeGoal(run.project, goal);
    const reason =
      refusal ?? (isPlanned && (isWritten ? verifier.done && DONE_BEFORE : LEFT_BEHIND));
    if (reason) await ask(buildUnusableNote(reason));
  }
  const begun = goal && isAgreed && heard.isOpen ? await beginAgreed(run, goal) : undefined;
  if (begun?.goal?.status === 'executing') {
    return pursue(run, { ...begun, goal: begun.goal }, turn, files, takeTurn);
  }
  if (isPlanned && isReady && !begun) {
    return { ...turn, content: await offerSpec(run, goal, content) };
  }
  const refusal = (begun ?? heard).notices.find(({ level }) => level === 'warning');
  const notice = refusal
    ? `**\`/goal\` 没有生效。** ${compactFailureText(refusal.message)}`
    : await countForPausedGoal(run, goal);
  return { ...turn, content: notice ? withNotice(content, notice) : content };
}

/** After a run that failed or was stopped the goal waits, unless its author has ended it meanwhile. */
export async function pauseGoal(run: AgentRun, { goal }: GoalTurn): Promise<void> {
  const stored = goal && (await readGoal(goal.project_id, goal.id));
  if (stored?.status !== 'executing') return;
  await restGoal(stored);
  await run.record({
    type: 'tool',
    name: 'goal.status',
    inputSummary: '本轮失败或中止，目标置为暂停',
    outputSummary: `第 ${stored.round_count} 轮未跑完，已停止自动续跑；回 \`/goal\` 继续。`,
  });
}
