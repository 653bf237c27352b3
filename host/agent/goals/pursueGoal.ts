import type { ProjectFileChange } from '../../../shared/records/file';
import type { FollowedFiles } from '../../workspace/fileChanges';
import { throwIfCancelled } from '../activeRuns';
import type { AgentRun } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';
import { beginNextReply } from '../run/spokenReply';
import { findRewritten, freezeGoal, type Rewritten } from './agreedFiles';
import { completeGoal, type GoalRecord, readGoal, writeGoal } from './goalRecord';
import { type GoalRoundBlock, takeGoalRoundBlock, takeUnansweredCard } from './goalRound';
import { fingerprintOf } from './goalService';
import { ACCEPTANCE, buildGoalContinuationInstruction, RESTORED, STILL_OPEN } from './goalTexts';
import { buildDirective, ENDED, type GoalTurn } from './goalTurn';
import { causeOf, findingOf, judgeGoalRound, noticeOf, stepOf, withNotice } from './judgeRound';
import { beginRound, findOwnChanges, storeRound, takeRound } from './takeRound';

const USUAL_ROUNDS = 200;

function mostRounds(): number {
  const wanted = Math.floor(Number(process.env.INKLOOM_GOAL_MAX_ROUNDS));
  return wanted > 0 && Number.isFinite(wanted) ? wanted : USUAL_ROUNDS;
}

/**
 * So many rounds the agent has for what its author wants of the goal itself: it may announce that first, write half of
 * it, or break off.
 */
const MOST_TRIES = 3;

/** A goal at work. While tries are left, its agent may change what it is to reach, and how that is judged. */
interface Pursued {
  readonly goal: GoalRecord;
  readonly tries: number;
  readonly note?: string | undefined;
}

/** What was done to the work. A script that the agent mends in vain, and that is brought back, is none of it. */
const progressOf = (changes: readonly ProjectFileChange[], { verifier_path }: GoalRecord): string =>
  fingerprintOf(changes.filter(({ path }) => path !== verifier_path));

/** The tries that are left after a round, by what it has made of the goal's files. */
function triesAfter(
  tries: number,
  { isAuthors, hasNewSpec, hasNewScript }: Rewritten,
  { action }: GoalRoundBlock,
  hasWorked: boolean,
): number {
  if (isAuthors) return MOST_TRIES;
  if (hasNewScript) return 0;
  // Ordinary models forget their mark, announce what they are going to do, and write on by a script that is out of date.
  const isDone = hasWorked
    ? !hasNewSpec
    : tries < MOST_TRIES || ['respond', 'confirm'].includes(action);
  return isDone && action !== 'none' && action !== 'pause' ? 0 : Math.max(0, tries - 1);
}

/**
 * What a round has made of its goal. That is frozen anew where its author has changed it, or wants it changed; until
 * then its script may hold for reached what they no longer want.
 */
async function settle(
  { project, active: { changes = [] } }: AgentRun,
  { goal, tries: before }: Pursued,
  block: GoalRoundBlock,
) {
  const rewritten = await findRewritten(project, goal, changes, before > 0);
  const { isRestored } = rewritten;
  const { goal: anew, verifier, refusal } = await freezeGoal(project, goal);
  const hasWorked =
    changes.length > 0 && progressOf(changes, goal) !== goal.last_artifact_fingerprint;
  const tries = triesAfter(before, rewritten, block, hasWorked);
  if (before === 0 && tries === 0) {
    // The agent may have ticked off there what is done.
    return { goal: { ...goal, spec_hash: anew.spec_hash }, tries, verifier, isRestored };
  }
  if (refusal) {
    const failed = { ...verifier, failed: true, done: false, stop: false, reason: refusal };
    return { goal, tries: MOST_TRIES, verifier: failed };
  }
  if (tries === 0) return { goal: anew, tries, verifier };
  // The record names the text that the script was written for.
  const { spec_hash } = goal;
  return { goal: { ...anew, spec_hash }, tries, verifier: { ...verifier, done: false } };
}

/** The reply of a round that has said nothing, as one that broke off, where its author is heard next. */
const MAKES_WAY = '先停在这里，看你发来的消息。';

/** Judges a round. Answers the reply that its run ends with, or what the next round has to know. */
async function endRound(run: AgentRun, pursued: Pursued, turn: TurnResult, begin: number) {
  const { changes = [] } = run.active;
  const { block: told, content } = takeGoalRoundBlock(turn.content);
  const block = takeUnansweredCard(run.events.slice(begin)) ?? told;
  const { goal: settled, tries, verifier, isRestored } = await settle(run, pursued, block);
  throwIfCancelled(run.active);
  // A goal that its author has just ended is never written back.
  const stored = await readGoal(settled.project_id, settled.id);
  if (stored?.status !== 'executing') return { reply: content };
  if (pursued.note === ACCEPTANCE && block.action === 'agree' && changes.length === 0) {
    await completeGoal(settled);
    await run.record({ type: 'tool', name: 'goal.status', outputSummary: ENDED });
    return { reply: withNotice(content, '目标已完成。') };
  }

  // What its author sends meanwhile is meant for the next chapter, and not for the morning.
  const isAwaited = (await run.isAwaited?.()) === true;
  const judged = judgeGoalRound({
    goal: settled,
    block,
    verifier,
    artifactFingerprint: progressOf(changes, settled),
    tokensUsed: 0,
    maxRounds: mostRounds(),
  });
  const verdict = { ...judged, reason: causeOf(judged, verifier, block) };
  const { goal } = verdict;
  await writeGoal(goal);
  await run.record(stepOf(verdict));
  const notice = noticeOf(verdict, verifier.reason);
  if (notice) return { reply: withNotice(content, notice) };
  if (isAwaited) return { reply: content.trim() || MAKES_WAY };
  await storeRound(run, content);
  // Where they have rewritten the goal by hand, no message waits to be heard.
  const note = tries > 0 && tries < MOST_TRIES ? pursued.note : undefined;
  const finding = [findingOf(verdict, verifier), isRestored && RESTORED, note && STILL_OPEN];
  return { next: { goal, tries, note }, finding: finding.filter(Boolean).join('') };
}

export type TakeTurn = (instruction: string, directive: string) => Promise<TurnResult>;

/** Lets the agent work round after round, until the goal's own script or its author says stop. */
export async function pursue(
  run: AgentRun,
  { goal, isOpen, note }: Pick<GoalTurn, 'isOpen' | 'note'> & { readonly goal: GoalRecord },
  first: TurnResult,
  files: FollowedFiles,
  takeTurn: TakeTurn,
): Promise<TurnResult> {
  let pursued: Pursued = { goal, tries: isOpen ? MOST_TRIES : 0, note };
  let turn = first;
  let begin = 0;
  while (true) {
    run.active.changes = await findOwnChanges(run, files);
    const { reply, next, finding } = await endRound(run, pursued, turn, begin);
    if (!next) return { ...turn, content: reply };
    pursued = next;
    // A goal may take days: what stops a single run that got lost counts within each round.
    beginRound(run, files);
    await beginNextReply(run);
    begin = run.events.length;
    const mayChange = next.tries > 0;
    const instruction = buildGoalContinuationInstruction(next.goal, finding, mayChange);
    const directive = buildDirective({ ...next, isOpen: mayChange });
    turn = await takeRound(run, () => takeTurn(instruction, directive), next.goal.idle_rounds);
  }
}
