import { randomUUID } from 'node:crypto';
import { conversationKey } from '../../../shared/conversationKey';
import type { RunArtifact } from '../../../shared/records/run';
import { getDesktopAuthState } from '../../auth/authService';
import type { Listener } from '../../channels';
import { desktop } from '../../desktop/port';
import { reachFolder } from '../../disk/reachFolder';
import { resolveLocalExpertInput } from '../../experts/localExperts';
import { filesBefore } from '../../projects/runRecords';
import { setRoomAside } from '../../projects/spareRoom';
import { isBookContainer } from '../../projects/stateRoots';
import { localAiBridge } from '../../relay/localAiBridge';
import { withCommunitySkillsUsage } from '../../skills/community/communityUse';
import { leaveSkillUnfinished } from '../../skills/own/skillDrafts';
import { withUserSkillsUsage } from '../../skills/own/skillUsage';
import { type FollowedFiles, followProjectFiles } from '../../workspace/fileChanges';
import { beginRootRunWindow, endRootRunWindow } from '../../workspace/runWindows';
import {
  activeAgentRuns,
  cancelAgentRun,
  RunCancelledError,
  registerRun,
  throwIfCancelled,
} from '../activeRuns';
import { deleteThreads, isBusy } from '../codex/codexHome';
import { beginGoalTurn, followGoal, pauseGoal } from '../goals/followGoal';
import type { GoalTurn } from '../goals/goalTurn';
import { beginRound, isCut, takeRound, waitOutBreak } from '../goals/takeRound';
import { appendSideBranches, resumeWithSubagents } from '../subagents/resumeWithSubagents';
import { applyPendingProjectSiteUpdate } from '../tools/siteTools';
import { type AgentRun, type BranchOptions, hasWorkedSince, rootRunOf } from './agentRun';
import { askPatiently, isWatched, runCodex, type TurnResult } from './agentTurn';
import { recordBadEnd } from './badEnd';
import { enterConversation } from './conversationTurns';
import { endLeftoverAgents, forgetRun } from './leftoverAgents';
import { openRun, storeMessage } from './openRun';
import { findChanges } from './runChanges';
import { normalizeAgentRunInput } from './runInput';
import { markActiveRun, markRun } from './runLatency';
import { nameConversation, storeReply } from './storeReply';
import { readArchiveNotes } from './turnPrompt';

export interface RunStartOptions {
  /** Whether the caller has given the run up meanwhile. */
  readonly isCancelled?: () => boolean;
  /** The account that the caller acts for. */
  readonly expectedOwnerId?: string;
  /** When the author sent the message, unless just now; that of a rule was never sent. */
  readonly sentAt?: string | null;
  /** Whether the author has sent the conversation something else, which waits for the end of this run. */
  readonly isAwaited?: () => Promise<boolean>;
  readonly branch?: BranchOptions;
}

const RUN_ID = /^[A-Za-z0-9_-]{1,128}$/;

async function checkAccount(expectedOwnerId: string | undefined): Promise<void> {
  const state = await getDesktopAuthState();
  if (state.status !== 'signed-in') {
    throw new Error('请先登录 Inkloom 账号后再使用 AI 功能。');
  }
  if (expectedOwnerId && expectedOwnerId !== state.user.id) {
    throw new Error('登录账号已变化，队列已暂停');
  }
}

/** Lets the agent work once, and keeps what it reports on the work's archive. */
async function takeTurn(
  run: AgentRun,
  instruction: string,
  directive: string | undefined,
): Promise<TurnResult> {
  const { length: begin } = run.events;
  const turn = await askPatiently(
    run,
    () => runCodex(run, { ...run.input, instruction }, directive),
    (error) => isBusy(error) && !hasWorkedSince(run, begin),
  );
  throwIfCancelled(run.active);
  if (run.branch) return turn;
  const content = await applyPendingProjectSiteUpdate(run.project.id, run.id, turn.content);
  // Whatever ends the run before the next turn speaks must not store the report once more.
  run.active.streamedAssistantText = content;
  return { ...turn, content };
}

const GO_ON =
  '刚才的请求没有得到模型服务的完整回答，工作在中途停下了。请从停下的地方接着做完，已经完成的部分不要重做。最后的回报要说到整个任务，不只是停下之后的部分。';
const MOST_BREAKS = 3;

/**
 * Takes a turn that may be refused in the middle of its work. Its thread holds all that it has done, and it
 * goes on from there, unless its author looks on and can say so. Nobody looks on where a helper works or a book is taken
 * apart: these go on also after an answer that broke off, or all would be read, and paid for, again.
 */
async function workOn(
  run: AgentRun,
  instruction: string,
  directive: string | undefined,
  breaks = 0,
): Promise<TurnResult> {
  const { length: begin } = run.events;
  try {
    return await takeTurn(run, instruction, directive);
  } catch (error) {
    const hasWorked = hasWorkedSince(run, begin);
    const isRefused = isBusy(error) && hasWorked && !isWatched(run);
    const isAlone = run.branch !== undefined || isBookContainer(run.project);
    // A service that restarts may need more than the first minute.
    const isBroken = isAlone && isCut(run, error) && (hasWorked || breaks > 0);
    if (!(isRefused || isBroken) || breaks === MOST_BREAKS) throw error;
    // No warning: those of a book stand in its report, where nothing of this is left to see to.
    await run.record({ type: 'generate', summary: '模型服务暂时没有回答，稍后从中断处继续。' });
    if (!isRefused) await waitOutBreak(run, breaks);
    return workOn(run, GO_ON, directive, breaks + 1);
  }
}

/** Has the agent answer the message, with its helpers and for as long as the conversation's goal takes. */
async function answerMessage(
  run: AgentRun,
  goalTurn: GoalTurn,
  files: FollowedFiles,
): Promise<TurnResult> {
  const { goal, directive, isOpen } = goalTurn;
  // The word that ends a goal leaves nothing to ask, and nothing to pay for.
  if (goal?.status === 'completed') return { content: '目标已完成。' };
  const isPursued = goal?.status === 'executing';
  if (isPursued) beginRound(run, files);
  const ask = (instruction: string) =>
    isPursued
      ? takeRound(run, () => takeTurn(run, instruction, directive))
      : workOn(run, instruction, directive);
  const { instruction } = run.input;
  const first = await ask(instruction).catch(async (error) => {
    // Whoever lets a goal begin may go to bed with that.
    const isAwayForIt = isPursued || isOpen;
    if (!isAwayForIt || !isBusy(error) || hasWorkedSince(run, 0)) throw error;
    await run.record({ type: 'generate', summary: '模型服务暂时繁忙，稍后再试。' });
    return ask(instruction);
  });
  const resumed = await resumeWithSubagents(run, first, ask);
  const pursued = await followGoal(run, goalTurn, resumed, files, (words, next) =>
    takeTurn(run, words, next),
  );
  return appendSideBranches(run, pursued);
}

/** Nobody ever goes on with a branch. */
const forgetThread = ({ project, conversationId }: AgentRun) =>
  deleteThreads(desktop.app.getPath('userData'), project.id, conversationId).catch(() => {});

async function carryOut(run: AgentRun): Promise<RunArtifact> {
  const { project, input } = run;
  let leave = () => {};
  let files: FollowedFiles | undefined;
  let goalTurn: GoalTurn = { goal: null, notices: [] };
  try {
    leave = await enterConversation(
      conversationKey(project.id, run.conversationId),
      run.active.stop.signal,
      // Whoever stops a message that waits still finds it in the conversation.
    ).catch(() => leave);
    await storeMessage(run);
    throwIfCancelled(run.active);
    await run.record({
      type: 'accepted',
      summary: '已创建本地运行记录，等待调用真实 Agent runtime。',
      references: input.references.map(({ kind, label, path, skillName }) => ({
        kind,
        label,
        path,
        skillName,
      })),
      skillNames: input.skillNames,
    });
    markRun(run, 'run.accepted.persisted');
    await reachFolder(project.folderPath);
    if (!run.branch) goalTurn = await beginGoalTurn(run);
    if (!run.branch) beginRootRunWindow(project.id, run.id);
    // It takes its time in a long work, as does all that comes before the first prompt.
    if (!run.branch && !isBookContainer(project)) {
      run.active.archive = readArchiveNotes(project);
    }
    markRun(run, 'project.snapshot.before.start');
    files = await followProjectFiles(
      project,
      run.branch ? undefined : filesBefore(project, run.id),
      rootRunOf(run),
    );
    run.active.files = files;
    markRun(run, 'project.snapshot.before.done', { files: files.count });

    const reply = await answerMessage(run, goalTurn, files);
    const changes = await findChanges(run, files);
    const artifact = await storeReply(run, reply, changes);
    await nameConversation(run, reply.content);
    markRun(run, 'run.completed', {
      artifactId: artifact.id,
      replyLength: reply.content.length,
      events: run.events.length,
    });
    return artifact;
  } catch (error) {
    await pauseGoal(run, goalTurn).catch(() => {});
    await recordBadEnd(run, error, files);
    if (run.skillDraft) await leaveSkillUnfinished(run.skillDraft).catch(() => {});
    throw error;
  } finally {
    if (run.branch) await forgetThread(run);
    await files?.end().catch(() => {});
    leave();
  }
}

/** An author who has gone to bed finds their chapters in the morning, and not a machine that fell asleep with the first. */
function keepAwake(): () => void {
  const { powerSaveBlocker } = desktop;
  const id = powerSaveBlocker?.start('prevent-app-suspension');
  return () => {
    if (id !== undefined) powerSaveBlocker?.stop(id);
  };
}

async function conductRun(
  raw: unknown,
  page: Listener | undefined,
  {
    isCancelled,
    expectedOwnerId,
    branch,
    sentAt = branch ? null : new Date().toISOString(),
    isAwaited,
  }: RunStartOptions,
): Promise<RunArtifact> {
  await endLeftoverAgents();
  // An earlier run may have needed it. On a full disk this one goes as far as it comes.
  await setRoomAside().catch(() => {});
  const { input, missing } = await resolveLocalExpertInput(normalizeAgentRunInput(raw));
  await checkAccount(expectedOwnerId);
  const runId = input.clientRunId || randomUUID();
  if (!RUN_ID.test(runId)) throw new Error('Run ID 格式无效');
  const parent = activeAgentRuns.get(branch?.parentRunId ?? '');
  if (isCancelled?.() || parent?.stop.signal.aborted) throw new RunCancelledError(runId);

  const parentRunId = branch?.parentRunId;
  const active = registerRun({ runId, projectId: input.projectId, parentRunId });
  // However the parent is stopped, whoever works for it stops too.
  const stopWithParent = () => void cancelAgentRun(runId, parent?.stoppedBecause);
  parent?.stop.signal.addEventListener('abort', stopWithParent, { once: true });
  markActiveRun(active, 'run.received', {
    instruction: input.instruction.length,
    references: input.references.length,
    skills: input.skillNames.length,
    allowedSkills: input.allowedSkillNames?.length,
  });
  const letSleep = keepAwake();
  try {
    return await carryOut(
      await openRun(input, {
        missingSkills: missing,
        sentAt,
        isAwaited,
        active,
        page,
        branch,
        startBranch: (task, options) => startAgentRun(task, undefined, { branch: options }),
      }),
    );
  } finally {
    letSleep();
    localAiBridge.finishRun(runId);
    await forgetRun(runId);
    activeAgentRuns.delete(runId);
    endRootRunWindow(runId);
  }
}

/**
 * Turns one message into a recorded run, and answers its saved result. Until then the files of every
 * skill stay, so that the agent can read those it was told of.
 */
export const startAgentRun = (
  raw: unknown,
  page?: Listener,
  options: RunStartOptions = {},
): Promise<RunArtifact> =>
  withUserSkillsUsage(() => withCommunitySkillsUsage(() => conductRun(raw, page, options)));
