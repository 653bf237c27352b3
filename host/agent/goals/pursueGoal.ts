import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { goalOf } from '../../../shared/goalCommand';
import { isSilence } from '../../../shared/ownEndpoint/usualAnswer';
import type { ProjectFileChange } from '../../../shared/records/file';
import { traceItemsOf } from '../../../shared/records/runEvent';
import { compactFailureText } from '../../../shared/runFailure';
import { appendConversationMessage } from '../../projects/conversations';
import type { FollowedFiles } from '../../workspace/fileChanges';
import { ownChangesOf } from '../../workspace/unseenTexts';
import { throwIfCancelled } from '../activeRuns';
import { extractStructuredBackgroundTasks } from '../branches/branchTask';
import { hasBrokenDown, isBusy, isThreadLost } from '../codex/codexHome';
import { type AgentRun, hasWorkedSince } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';
import { describeFailure } from '../run/badEnd';
import { findChanges } from '../run/runChanges';
import { beginNextReply } from '../run/spokenReply';
import { textForAuthor } from '../textForAuthor';
import {
  bringBackScript,
  confirmGoalSpec,
  hasAgreedScript,
  hasAgreedSpec,
  hasWrittenFiles,
  isAsAgreed,
} from './agreedFiles';
import {
  completeGoal,
  findActiveGoal,
  type GoalRecord,
  readGoal,
  updateGoal,
  writeGoal,
} from './goalRecord';
import {
  type GoalRoundBlock,
  keepGoalRoundBlock,
  takeGoalRoundBlock,
  takeUnansweredCard,
  writeGoalRoundBlock,
} from './goalRound';
import { countForRestingGoal, fingerprintOf, verify } from './goalService';
import {
  ACCEPTANCE,
  buildGoalContinuationInstruction,
  buildMarkQuestion,
  buildUnusableNote,
  RESTORED,
  STILL_OPEN,
} from './goalTexts';
import { buildDirective, type GoalTurn, goOn, resolveGoalTurn, startGoal } from './goalTurn';
import { sha256File } from './goalVerifier';
import { causeOf, type GoalVerdict, judgeGoalRound, type VerifierOutcome } from './judgeRound';

const USUAL_ROUNDS = 200;

function mostRounds(): number {
  const wanted = Math.floor(Number(process.env.INKLOOM_GOAL_MAX_ROUNDS));
  return wanted > 0 && Number.isFinite(wanted) ? wanted : USUAL_ROUNDS;
}

const SUMMARIES: Readonly<Record<GoalVerdict['kind'], string>> = {
  awaiting_confirmation: '本轮停下等用户拍板：',
  blocked: '目标置为已卡住：',
  script_failed: '验收脚本执行失败，本轮记空转：',
  continue: '',
};

const LONGEST_FINDING = 2000;

/** What the next round has to know of the one before: the script may have found a chapter too short. */
function findingOf({ reason }: GoalVerdict, { failed, reason: found, metrics }: VerifierOutcome) {
  const told = failed ? '' : found || (metrics && JSON.stringify(metrics));
  return [reason, told].filter(Boolean).join('').slice(0, LONGEST_FINDING);
}

/** The agent may take for finished what the script does not. */
const findingBeside = (reason: string, found: string) =>
  found && found !== reason ? `\n\n验收脚本的结果：${compactFailureText(found)}` : '';

/** What the author reads where the rounds have stopped; nothing while they go on. */
function noticeOf({ kind, reason, goal }: GoalVerdict, found = ''): string | undefined {
  if (kind === 'blocked') {
    return `**目标已卡住。** ${reason}\n\n处理完回 \`/goal\` 继续，或直接说要改哪里。`;
  }
  if (kind !== 'awaiting_confirmation') return undefined;
  return goal.completion_pending
    ? `**验收脚本已判定完成。** ${reason}\n\n确认无误就回 \`/goal\`，目标结束；还要改就直接说要改哪里。`
    : `**本轮停下等确认。** ${reason}${findingBeside(reason, found)}\n\n确认后回 \`/goal\` 继续下一批。`;
}

const withNotice = (content: string, notice: string) =>
  content.trim() ? `${content.trim()}\n\n---\n\n${notice}` : notice;

/** Each round's reply stays a message of its own; the last one is stored with the run. */
async function storeRound({ project, conversationId, id, input }: AgentRun, reply: string) {
  const { visibleContent } = extractStructuredBackgroundTasks(reply);
  const content = visibleContent.trim();
  if (!content) return;
  await appendConversationMessage(project, conversationId, {
    type: 'message',
    id: randomUUID(),
    role: 'assistant',
    createdAt: new Date().toISOString(),
    content,
    expertName: input.expertName,
    runId: id,
  });
}

/**
 * What the run has done to the work so far. An author who writes beside it, or another run, would make
 * each of its rounds look like progress, and one that got stuck would go on and on.
 */
async function findOwnChanges(run: AgentRun, files: FollowedFiles) {
  return ownChangesOf(await findChanges(run, files));
}

/** A round may take hours, as long as it does more to the work than the rounds before it have done. */
export function beginRound(run: AgentRun, files: FollowedFiles): void {
  let before = fingerprintOf(run.active.changes ?? []);
  run.active.spent = undefined;
  run.active.hasGotOn = async () => {
    const now = fingerprintOf(await findOwnChanges(run, files));
    const isFurther = now !== before;
    before = now;
    return isFurther;
  };
}

/** All that the agent has said in a round: it may have answered its author before the chapter that broke off. */
function saidSince({ events, active }: AgentRun, begin: number): string {
  const told = traceItemsOf(events.slice(begin)).flatMap(({ kind, text }) =>
    kind === 'text' && text ? [text.trim()] : [],
  );
  return [...new Set([...told, textForAuthor(active.streamedAssistantText).trim()])].join('\n\n');
}

/**
 * Lets the agent take one round of a goal. Five things break it off and must not end a whole night: one empty
 * answer, a connection that is lost, as by a machine that sleeps, a service that breaks down or has too much to do for
 * a moment, and a thread that becomes too long for the model. The next round finds in the files how far this one has
 * come.
 */
export async function takeRound(
  run: AgentRun,
  takeTurn: () => Promise<TurnResult>,
): Promise<TurnResult> {
  const begin = run.events.length;
  try {
    return await takeTurn();
  } catch (error) {
    const { errorCode, reason } = describeFailure(run.project, error);
    const isRefused = hasWorkedSince(run, begin) && (isBusy(error) || isThreadLost(error));
    const isCut = errorCode === 'MODEL_STREAM_INTERRUPTED' || hasBrokenDown(error);
    if (!isSilence(error) && !isCut && !isRefused) throw error;
    await run.record({ type: 'generate', summary: `本轮中断：${reason}` });
    return {
      content: `${saidSince(run, begin)}\n\n${writeGoalRoundBlock({ action: 'pause', reason })}`,
    };
  }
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
async function settle(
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

type TakeTurn = (instruction: string, directive: string) => Promise<TurnResult>;

/** Lets the agent work round after round, until the goal's own script or its author says stop. */
async function pursue(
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
      await tell(run, [{ level: 'info', message: '已确认完成，目标结束。' }]);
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
    await run.record({
      type: 'tool',
      name: 'goal.round',
      inputSummary: `第 ${goal.round_count} 轮 · 状态 ${goal.status} · 连续空转 ${goal.idle_rounds}`,
      outputSummary: SUMMARIES[verdict.kind] + verdict.reason || '本轮继续，宿主自动起下一轮。',
    });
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

/** The agent has written down what the goal means; now its author has to read it. */
async function offerSpec(run: AgentRun, goal: GoalRecord, content: string): Promise<string> {
  const stored = await readGoal(goal.project_id, goal.id);
  if (stored?.status !== 'planning') return content;
  const spec = resolve(run.project.folderPath, goal.spec_path);
  await updateGoal(stored, {
    status: 'awaiting_spec_confirmation',
    spec_hash: await sha256File(spec).catch(() => ''),
  });
  await run.record({
    type: 'tool',
    name: 'goal.status',
    inputSummary: '目标进入待确认规格书',
    outputSummary: '规格书与验收脚本已就绪，确认后进入执行阶段。',
  });
  return withNotice(content, '**目标规格书已就绪。** 点「开始执行」开始；要改就直接说要改哪里。');
}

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

/** The agent has read its author's yes in words that no rule knows. */
async function beginAgreed(run: AgentRun, goal: GoalRecord) {
  const stored = await readGoal(goal.project_id, goal.id);
  if (stored?.status !== goal.status) return undefined;
  const isResting = stored.status === 'paused' && (await isAsAgreed(run.project, stored));
  const begun = await (isResting ? goOn : startGoal)(run.project, stored, true);
  await tell(run, begun.notices);
  return begun;
}

/**
 * The author of a paused goal may have had its last chapters written in another way. Answers what they read when
 * nothing is left to do.
 */
async function countForPausedGoal(
  run: AgentRun,
  goal: GoalRecord | null,
): Promise<string | undefined> {
  const known = goal && (await readGoal(goal.project_id, goal.id));
  if (known?.status !== 'paused') return undefined;
  const settled = await settle(run, known, 'change');
  if (settled.goal !== known) await writeGoal(settled.goal);
  const verdict = await countForRestingGoal(run.project, settled.goal);
  return verdict && noticeOf(verdict);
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
    (isWritten || heard.agentMay !== undefined) &&
    takeGoalRoundBlock(first.content).block.action === 'none';
  const mark = isMissed ? await ask(buildMarkQuestion(goal)) : '';
  const turn = { ...first, content: keepGoalRoundBlock(first.content, mark) };
  if (goal?.status === 'executing') return pursue(run, { ...heard, goal }, turn, files, takeTurn);

  const { block, content } = takeGoalRoundBlock(turn.content);
  const { action } = block;
  const isReady = action === 'spec' || action === 'agree' || (isWritten && action !== 'ask');
  if (goal && isReady) {
    // Whoever says yes to it may go to bed with that.
    const tried = await confirmGoalSpec(run.project, goal);
    if (!tried.ok) await ask(buildUnusableNote(tried.reason));
  }
  const isAgreed = heard.agentMay === 'agree' && action === 'agree';
  const begun = goal && isAgreed ? await beginAgreed(run, goal) : undefined;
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
  await updateGoal(stored, { status: 'paused', completion_pending: false });
  await run.record({
    type: 'tool',
    name: 'goal.status',
    inputSummary: '本轮失败或中止，目标置为暂停',
    outputSummary: `第 ${stored.round_count} 轮未跑完，已停止自动续跑；回 \`/goal\` 继续。`,
  });
}
