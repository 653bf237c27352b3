import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { conversationKey } from '../../../shared/conversationKey';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import type { RunEventOf } from '../../../shared/records/runEvent';
import { createRunMessageSnapshot } from '../../../shared/runMessage';
import { getDesktopAuthState } from '../../auth/authService';
import { markLatency, note } from '../../devLog';
import { resolveLocalExpertInput } from '../../experts/localExperts';
import { answerGoalCommand } from '../../goals/goalCommand';
import { writeJsonFile } from '../../jsonFiles';
import type { Page } from '../../pages';
import {
  appendConversationMessage,
  autoRenameConversationAfterFirstRun,
} from '../../projects/conversations';
import { applyPendingProjectSiteUpdate } from '../../projects/domain/siteTools';
import { requireProject } from '../../projects/projectStore';
import { projectArtifactPath, runDir, saveProjectArtifact } from '../../projects/runRecords';
import { detectProjectFileChanges } from '../../workspace/fileChanges';
import { generatedImageFiles } from '../../workspace/generatedImages';
import { prepareImageReferences } from '../../workspace/images';
import { type ProjectFileSnapshot, snapshotProjectFiles } from '../../workspace/snapshots';
import {
  type ActiveAgentRun,
  activeAgentRuns,
  RunCancelledError,
  registerRun,
  throwIfCancelled,
} from '../activeRuns';
import { localAiBridge } from '../relay/localAiBridge';
import { type AgentRun, createAgentRun } from './agentRun';
import { runCodex, type TurnResult } from './agentTurn';
import { recordBadEnd } from './badEnd';
import { attributeProjectFileChanges, collectParentWrittenProjectPaths } from './changeAttribution';
import { chooseConversation } from './chosenConversation';
import { enterConversation } from './conversationTurns';
import { endLeftoverAgents, forgetRun } from './leftoverAgents';
import { normalizeAgentRunInput } from './runInput';
import { buildRunSummary } from './runSummary';
import { beginRootRunWindow, endRootRunWindow, hasOverlappingRootRunWindow } from './runWindows';

export interface RunStartOptions {
  /** Whether the caller has given the run up meanwhile. */
  readonly isCancelled?: () => boolean;
  /** The account that the caller acts for. */
  readonly expectedOwnerId?: string;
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

/** For the developer log: where the time of a run goes. */
function mark(active: ActiveAgentRun, phase: string, data?: unknown, conversationId?: string) {
  const { runId, projectId } = active;
  markLatency({ phase, projectId, conversationId, runId, data }).catch((error) =>
    console.error('Failed to write latency mark:', error),
  );
}

const markRun = (run: AgentRun, phase: string, data?: unknown) =>
  mark(run.active, phase, data, run.conversationId);

/** Finds the message's place and stores what came with it, before anything else is recorded. */
async function openRun(
  given: AgentRunInput,
  missingSkills: readonly string[],
  active: ActiveAgentRun,
  page: Page | undefined,
): Promise<AgentRun> {
  const project = await requireProject(given.projectId);
  mark(active, 'run.project.loaded');
  const { conversation, warning } = await chooseConversation(project, given);
  const input: AgentRunInput = {
    ...given,
    references: await prepareImageReferences(given.references, project, conversation.id),
    conversationId: conversation.id,
    runMessage: createRunMessageSnapshot(given.instruction, given.messageSource ?? 'manual'),
  };
  const run = createAgentRun({ project, conversationId: conversation.id, input, active }, page);
  markRun(run, 'run.conversation.resolved');
  if (missingSkills.length > 0) {
    const names = missingSkills.join('、');
    const message = `专家的以下 Skill 当前不可用，已跳过：${names}`;
    await run.record({ type: 'warning', message });
  }
  if (warning) await run.record({ type: 'warning', message: warning });
  await writeJsonFile(join(runDir(project, run.id), 'input.json'), { input, project });
  await appendConversationMessage(project, conversation.id, {
    type: 'message',
    id: randomUUID(),
    role: 'user',
    createdAt: new Date().toISOString(),
    content: input.instruction,
    attachments: input.references,
    runId: run.id,
  });
  return run;
}

async function takeTurn(run: AgentRun): Promise<TurnResult> {
  const answer = answerGoalCommand(run.input.instruction);
  return answer === undefined ? runCodex(run, run.input) : { content: answer };
}

/** What the run did to the author's files, as far as it can be told from what others did. */
async function findChanges(run: AgentRun, before: ProjectFileSnapshot) {
  markRun(run, 'project.change_detection.start');
  const detected = await detectProjectFileChanges(run.project, before);
  const own = attributeProjectFileChanges({
    changes: detected,
    writtenPaths: collectParentWrittenProjectPaths(run.events, run.project),
    hasOverlappingRun: hasOverlappingRootRunWindow(run.project.id, run.id),
  });
  markRun(run, 'project.change_detection.done', {
    kept: own.changes.length,
    detected: detected.length,
    unattributed: own.unattributedCount,
  });
  return own;
}

async function recordChanges(
  run: AgentRun,
  { changes, unattributedCount }: Awaited<ReturnType<typeof findChanges>>,
): Promise<void> {
  if (changes.length + unattributedCount === 0) return;
  const files = await generatedImageFiles(run.project, changes);
  if (files.length > 0) await run.record({ type: 'generated-image', files });
  const event: Omit<RunEventOf<'file-change'>, 'at'> = { type: 'file-change', changes };
  await run.record(unattributedCount > 0 ? { ...event, unattributedCount } : event);
}

/** Stores the reply with everything that the run recorded, the conversation's message last. */
async function storeReply(
  run: AgentRun,
  { content, diagnostic }: TurnResult,
  changes: Awaited<ReturnType<typeof findChanges>>,
): Promise<RunArtifact> {
  const { project, conversationId, input } = run;
  const folder = runDir(project, run.id);
  run.push({ type: 'assistant-snapshot', messageId: run.id, content });
  const artifact = await saveProjectArtifact(project, {
    id: randomUUID(),
    title: 'Inkloom Agent 生成结果',
    kind: input.outputKind,
    content,
    createdAt: new Date().toISOString(),
    source: 'codex',
    runId: run.id,
    events: run.events,
    diagnostic,
  });
  await writeFile(join(folder, 'response.md'), content);
  await recordChanges(run, changes);
  await run.record({ type: 'completed', summary: '响应已保存到集中状态目录。' });
  await writeJsonFile(join(folder, 'summary.json'), buildRunSummary(run.id, run.events, false));
  // By now there are more events than when it was saved first.
  await writeJsonFile(projectArtifactPath(project, artifact.id), artifact);
  await appendConversationMessage(project, conversationId, {
    type: 'message',
    id: randomUUID(),
    role: 'assistant',
    createdAt: artifact.createdAt,
    content,
    runId: run.id,
    events: run.events,
  });
  return artifact;
}

/** Names a new conversation. The reply is stored by now: a title is not worth losing it. */
const nameConversation = ({ project, conversationId, input, id }: AgentRun, reply: string) =>
  autoRenameConversationAfterFirstRun(project, conversationId, input.instruction, reply).catch(
    (error) =>
      note({
        scope: 'agent.run',
        level: 'warn',
        message: 'The conversation could not be named.',
        runId: id,
        data: { reason: String(error) },
      }),
  );

async function carryOut(run: AgentRun): Promise<RunArtifact> {
  const { project, input } = run;
  let leave = () => {};
  let before: ProjectFileSnapshot | undefined;
  try {
    leave = await enterConversation(
      conversationKey(project.id, run.conversationId),
      run.active.stop.signal,
    ).catch(() => {
      throw new RunCancelledError(run.id);
    });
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
    beginRootRunWindow(project.id, run.id);
    markRun(run, 'project.snapshot.before.start');
    before = await snapshotProjectFiles(project);
    markRun(run, 'project.snapshot.before.done', { files: before.size });

    const turn = await takeTurn(run);
    throwIfCancelled(run.active);
    const content = await applyPendingProjectSiteUpdate(project.id, run.id, turn.content);
    const changes = await findChanges(run, before);
    const artifact = await storeReply(run, { ...turn, content }, changes);
    await nameConversation(run, content);
    markRun(run, 'run.completed', {
      artifactId: artifact.id,
      replyLength: content.length,
      events: run.events.length,
    });
    return artifact;
  } catch (error) {
    await recordBadEnd(run, error, before);
    throw error;
  } finally {
    leave();
  }
}

/** Turns one message into a recorded run, and answers its saved result. */
export async function startAgentRun(
  raw: unknown,
  page?: Page,
  { isCancelled, expectedOwnerId }: RunStartOptions = {},
): Promise<RunArtifact> {
  await endLeftoverAgents();
  const { input, missing } = await resolveLocalExpertInput(normalizeAgentRunInput(raw));
  await checkAccount(expectedOwnerId);
  const runId = input.clientRunId || randomUUID();
  if (!RUN_ID.test(runId)) throw new Error('Run ID 格式无效');
  if (isCancelled?.()) throw new RunCancelledError(runId);

  const active = registerRun({ runId, projectId: input.projectId });
  mark(active, 'run.received', {
    instruction: input.instruction.length,
    references: input.references.length,
    skills: input.skillNames.length,
    allowedSkills: input.allowedSkillNames?.length,
  });
  try {
    return await carryOut(await openRun(input, missing, active, page));
  } finally {
    localAiBridge.finishRun(runId);
    await forgetRun(runId);
    activeAgentRuns.delete(runId);
    endRootRunWindow(runId);
  }
}
