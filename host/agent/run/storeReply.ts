import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunArtifact } from '../../../shared/records/run';
import { note } from '../../devLog';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import {
  appendConversationMessage,
  autoRenameConversationAfterFirstRun,
} from '../../projects/conversations';
import { projectArtifactPath, runDir, saveProjectArtifact } from '../../projects/runRecords';
import { finishSkillCreation } from '../../skills/own/skillDrafts';
import { throwIfCancelled } from '../activeRuns';
import type { AgentRun } from './agentRun';
import type { TurnResult } from './agentTurn';
import type { RunChanges } from './changeAttribution';
import { recordChanges } from './runChanges';
import { buildRunSummary } from './runSummary';

/** A stopped run leaves no skill to install. */
async function finishSkill({ id, active, skillDraft }: AgentRun) {
  if (!skillDraft) return {};
  throwIfCancelled(active);
  const skillCreation = await finishSkillCreation(skillDraft, id, () => active.stop.signal.aborted);
  throwIfCancelled(active);
  return { skillCreation };
}

/** Stores the reply with everything that the run recorded, the conversation's message last. */
export async function storeReply(
  run: AgentRun,
  { content, diagnostic }: TurnResult,
  changes: RunChanges,
): Promise<RunArtifact> {
  const { project, conversationId, input, branch } = run;
  const folder = runDir(project, run.id);
  run.push({ type: 'assistant-snapshot', messageId: run.id, content });
  const skill = await finishSkill(run);
  const artifact = await saveProjectArtifact(project, {
    id: randomUUID(),
    title: 'Inkloom Agent 生成结果',
    kind: input.outputKind,
    content,
    createdAt: new Date().toISOString(),
    source: 'codex',
    runId: run.id,
    events: run.events,
    ...(branch && {
      visibility: 'hidden',
      parentRunId: branch.parentRunId,
      branchPurpose: branch.purpose,
    }),
    diagnostic,
    ...skill,
  });
  await writeFile(join(folder, 'response.md'), content);
  await recordChanges(run, changes);
  await run.record({ type: 'completed', summary: '响应已保存到集中状态目录。' });
  await writeJsonFileAtomically(
    join(folder, 'summary.json'),
    buildRunSummary(run.id, run.events, false),
  );
  // By now there are more events than when it was saved first.
  await writeJsonFileAtomically(projectArtifactPath(project, artifact.id), artifact);
  await appendConversationMessage(project, conversationId, {
    role: 'assistant',
    createdAt: artifact.createdAt,
    content,
    expertName: input.expertName,
    runId: run.id,
    events: run.events,
    ...skill,
  });
  return artifact;
}

/** Names a new conversation. The reply is stored by now: a title is not worth losing it. */
export const nameConversation = async (
  { project, conversationId, input, id, branch }: AgentRun,
  reply: string,
) =>
  !branch &&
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
