import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { isSilence } from '../../../shared/ownEndpoint/usualAnswer';
import type { ProjectFileChange } from '../../../shared/records/file';
import { traceItemsOf } from '../../../shared/records/runEvent';
import { appendConversationMessage } from '../../projects/conversations';
import type { FollowedFiles } from '../../workspace/fileChanges';
import { ownChangesOf } from '../../workspace/ownChanges';
import { throwIfCancelled } from '../activeRuns';
import { extractStructuredBackgroundTasks } from '../branches/branchTask';
import { hasBrokenDown, isBusy, isThreadLost } from '../codex/codexHome';
import { type AgentRun, hasWorkedSince } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';
import { describeFailure } from '../run/badEnd';
import { findChanges } from '../run/runChanges';
import { textForAuthor } from '../textForAuthor';
import { makesWay, writeGoalRoundBlock } from './goalRound';
import { fingerprintOf } from './goalService';

/**
 * What the run has done to the work so far. An author who writes beside it, or another run, would make
 * each of its rounds look like progress, and one that got stuck would go on and on.
 */
export const findOwnChanges = async (
  run: AgentRun,
  files: FollowedFiles,
): Promise<readonly ProjectFileChange[]> => ownChangesOf(await findChanges(run, files));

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

/** Whether a connection was lost, as by a machine that sleeps, or a service broke down: it mostly takes the next request. */
export const isCut = ({ project }: AgentRun, error: unknown): boolean =>
  describeFailure(project, error).errorCode === 'MODEL_STREAM_INTERRUPTED' || hasBrokenDown(error);

/** A service that restarts breaks off whatever it is asked meanwhile: mostly for seconds, now and then for minutes. */
const minutesToWait = (breaksBefore: number) => (breaksBefore === 0 ? 1 : 5);

export const waitOutBreak = ({ active }: AgentRun, breaksBefore: number): Promise<void> =>
  pause(minutesToWait(breaksBefore) * 60_000, undefined, { signal: active.stop.signal }).catch(
    () => {},
  );

/**
 * Lets the agent take one round of a goal. Five things break it off and must not end a whole night: one empty
 * answer, a connection that is lost, as by a machine that sleeps, a service that breaks down or has too much to do for
 * a moment, and a thread that becomes too long for the model. The next round finds in the files how far this one has
 * come.
 */
export async function takeRound(
  run: AgentRun,
  takeTurn: () => Promise<TurnResult>,
  idleRounds = 0,
): Promise<TurnResult> {
  const begin = run.events.length;
  try {
    return await takeTurn();
  } catch (error) {
    throwIfCancelled(run.active);
    const { reason } = describeFailure(run.project, error);
    const isRefused = hasWorkedSince(run, begin) && (isBusy(error) || isThreadLost(error));
    const isBroken = isCut(run, error);
    if (!isSilence(error) && !isBroken && !isRefused && !(await makesWay(run))) throw error;
    await run.record({ type: 'generate', summary: `本轮中断：${reason}` });
    // Three rounds in a row that come to nothing end a goal.
    if (isBroken) {
      const message = `模型服务中断了这一轮，先等 ${minutesToWait(idleRounds)} 分钟。`;
      await run.record({ type: 'warning', message });
      await waitOutBreak(run, idleRounds);
    }
    return {
      content: `${saidSince(run, begin)}\n\n${writeGoalRoundBlock({ action: 'pause', reason })}`,
    };
  }
}

/** Each round's reply stays a message of its own; the last one is stored with the run. */
export async function storeRound(
  { project, conversationId, id, input }: AgentRun,
  reply: string,
): Promise<void> {
  const content = extractStructuredBackgroundTasks(reply).visibleContent.trim();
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
