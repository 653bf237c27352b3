import type { ProjectFileChange } from '../../../shared/records/file';
import type { FollowedFiles } from '../../workspace/fileChanges';
import { throwIfCancelled } from '../activeRuns';
import type { AgentRun } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';
import { beginNextReply } from '../run/spokenReply';
import { bringBackScript, confirmGoalSpec, hasAgreedScript, hasAgreedSpec } from './agreedFiles';
import { completeGoal, type GoalRecord, readGoal, writeGoal } from './goalRecord';
import { type GoalRoundBlock, takeGoalRoundBlock, takeUnansweredCard } from './goalRound';
import { fingerprintOf, verify } from './goalService';
import { ACCEPTANCE, buildGoalContinuationInstruction, RESTORED, STILL_OPEN } from './goalTexts';
import { buildDirective, type GoalTurn } from './goalTurn';
import { causeOf, findingOf, judgeGoalRound, noticeOf, stepOf, withNotice } from './judgeRound';
import { beginRound, findOwnChanges, storeRound, takeRound } from './takeRound';

const USUAL_ROUNDS = 200;

function mostRounds(): number {
  const wanted = Math.floor(Number(process.env.INKLOOM_GOAL_MAX_ROUNDS));
  return wanted > 0 && Number.isFinite(wanted) ? wanted : USUAL_ROUNDS;
}

/**
 * Only a mark tells that the agent has taken up its author's word, or work that it did. Ordinary models forget the one,
 * and announce the other.
 */
const isTakenUp = ({ action }: GoalRoundBlock, done: readonly ProjectFileChange[]): boolean =>
  action !== 'none' && (done.length > 0 || !['advance', 'pause'].includes(action));

/** A goal at work, with what its agent may do to it. */
type Pursued = Pick<GoalTurn, 'agentMay' | 'note'> & { readonly goal: GoalRecord };

/**
 * Freezes what the author has changed of their goal: its description says what they want, the script when it is
 * reached. `isOpen`: the agent has not taken up their last word yet. At the end of a round
 *
 *   the description is     the script is   and so
 *   as agreed              as agreed       nothing changes
 *   as agreed              another one     it is brought back: the agent has changed it alone
 *   another one            as agreed       it is to follow in the next round (`adapt`)
 *   another one            another one     both are frozen
 */
export async function settle(
  { project, active }: AgentRun,
  goal: GoalRecord,
  agentMay: GoalTurn['agentMay'],
  isOpen = false,
): Promise<Pursued & { readonly refusal?: string }> {
  const { folderPath } = project;
  const own = active.changes?.findLast(({ path }) => path === goal.spec_path);
  const left = { ...goal, spec_hash: own?.nextHash ?? '' };
  const isOwn = own?.action === 'delete' || (await hasAgreedSpec(left, folderPath));
  // What the agent has written there unasked is nobody's wish. Its author may have gone on from there.
  const hasNewSpec = (agentMay === 'change' || !isOwn) && !(await hasAgreedSpec(goal, folderPath));
  const hasNewScript = !(await hasAgreedScript(goal, folderPath));
  // Where the script held for reached what is not, it alone is to change.
  const isMended = agentMay === 'change' && hasNewScript && goal.completion_pending;
  if (agentMay !== 'adapt' && !hasNewSpec && !isMended) {
    // Whoever has changed the script alone at its author's word still has to write that down.
    return { goal, agentMay: isOpen || hasNewScript ? agentMay : undefined };
  }

  const confirmed = await confirmGoalSpec(project, goal);
  if (!confirmed.ok) return { goal, agentMay: 'adapt', refusal: confirmed.reason };
  const next = { ...confirmed.goal, status: goal.status };
  // Told to let the script follow, the agent may find that it fits; but its author may have gone on writing.
  const isRewritten = !isOwn && next.objective_confirmed !== goal.objective_confirmed;
  const hasFollowed =
    agentMay === 'adapt' ? !isRewritten && (hasNewScript || !isOpen) : hasNewScript;
  return hasFollowed
    ? { goal: next, agentMay: isOpen ? 'change' : undefined }
    : { goal: { ...next, spec_hash: goal.spec_hash }, agentMay: 'adapt' };
}

/** The reply of a round that has said nothing, as one that broke off, where its author is heard next. */
const MAKES_WAY = '先停在这里，看你发来的消息。';

export type TakeTurn = (instruction: string, directive: string) => Promise<TurnResult>;

/** Lets the agent work round after round, until the goal's own script or its author says stop. */
export async function pursue(
  run: AgentRun,
  { note, ...start }: Pursued,
  first: TurnResult,
  files: FollowedFiles,
  takeTurn: TakeTurn,
) {
  const maxRounds = mostRounds();
  let turn = first;
  let { goal, agentMay } = start;
  let begin = 0;
  while (true) {
    const done = await findOwnChanges(run, files);
    run.active.changes = done;
    const { block: told, content } = takeGoalRoundBlock(turn.content);
    const isOpen = agentMay !== undefined && !isTakenUp(told, done);
    const { refusal, ...settled } = await settle(run, goal, agentMay, isOpen);
    // A script that still has to follow may hold for reached what its author no longer wants. It has one round for that.
    const isSameWish = settled.goal.objective_confirmed === goal.objective_confirmed;
    const hadItsRound = begin > 0 && agentMay === 'adapt' && isSameWish;
    const isOutdated = settled.agentMay === 'adapt' && !hadItsRound;
    ({ goal, agentMay } = settled);
    const found = await verify(goal, run.project.folderPath, refusal);
    const verifier = { ...found, done: found.done && !isOutdated };
    throwIfCancelled(run.active);
    // A goal that its author has just ended is never written back.
    const stored = await readGoal(goal.project_id, goal.id);
    if (stored?.status !== 'executing') return { ...turn, content };
    const isRestored = !verifier.intact && (await bringBackScript(goal, done));
    const block = takeUnansweredCard(run.events.slice(begin)) ?? told;
    if (note === ACCEPTANCE && block.action === 'agree' && done.length === 0) {
      await completeGoal(goal);
      await run.record({
        type: 'tool',
        name: 'goal.status',
        outputSummary: '已确认完成，目标结束。',
      });
      return { ...turn, content: withNotice(content, '目标已完成。') };
    }
    // What its author sends meanwhile is meant for the next chapter, and not for the morning.
    const isAwaited = (await run.isAwaited?.()) === true;
    const judged = judgeGoalRound({
      goal,
      block,
      verifier,
      artifactFingerprint: fingerprintOf(done),
      tokensUsed: 0,
      maxRounds,
    });
    const verdict = { ...judged, reason: causeOf(judged, verifier, block) };
    goal = verdict.goal;
    await writeGoal(goal);
    const notice = noticeOf(verdict, verifier.reason);
    if (!notice && !isAwaited) await storeRound(run, content);
    await run.record(stepOf(verdict));
    if (notice) return { ...turn, content: withNotice(content, notice) };
    if (isAwaited) return { ...turn, content: content.trim() || MAKES_WAY };

    // A goal may take days: what stops a single run that got lost counts within each round.
    beginRound(run, files);
    await beginNextReply(run);
    begin = run.events.length;
    const instruction = buildGoalContinuationInstruction(
      goal,
      findingOf(verdict, verifier) + (isRestored ? RESTORED : '') + (isOpen ? STILL_OPEN : ''),
      agentMay !== undefined,
    );
    const directive = buildDirective({ goal, agentMay, note: isOpen ? note : undefined });
    turn = await takeRound(run, () => takeTurn(instruction, directive));
  }
}
