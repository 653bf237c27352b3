import { join } from 'node:path';
import { withoutLibraryNotes } from '../../../shared/libraryMentions';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import { createRunMessageSnapshot } from '../../../shared/runMessage';
import type { Listener } from '../../channels';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { appendConversationMessage } from '../../projects/conversations';
import { requireProject } from '../../projects/projectStore';
import { runDir } from '../../projects/runRecords';
import { writeInSpareRoom } from '../../projects/spareRoom';
import {
  CREATE_SKILL,
  prepareSkillCreation,
  type SkillDraftPlace,
} from '../../skills/own/skillDrafts';
import { withSkillKey } from '../../skills/resolveSkills';
import { prepareImageReferences } from '../../workspace/imageAttachments';
import type { ActiveAgentRun } from '../activeRuns';
import { type AgentRun, type BranchOptions, createAgentRun } from './agentRun';
import { chooseConversation } from './chosenConversation';
import { markActiveRun, markRun } from './runLatency';

interface Opening {
  readonly missingSkills: readonly string[];
  readonly sentAt: string | null;
  readonly isAwaited?: () => Promise<boolean>;
  readonly active: ActiveAgentRun;
  readonly page?: Listener;
  readonly branch?: BranchOptions;
  readonly startBranch: (input: AgentRunInput, branch: BranchOptions) => Promise<RunArtifact>;
}

/** What the service is told of the message; a branch speaks for the one that its parent answers. */
function snapshotOf(given: AgentRunInput, branch: BranchOptions | undefined) {
  if (!branch) {
    const written = withoutLibraryNotes(given.instruction);
    return createRunMessageSnapshot(written, given.messageSource ?? 'manual');
  }
  const { userMessage, userMessageTruncated } = given.runMessage ?? {};
  return createRunMessageSnapshot(
    userMessage,
    'subagent',
    branch.parentRunId,
    userMessageTruncated,
  );
}

/** A conversation writes a skill once it was asked to: what the author names counts with any expert. */
const findSkillDraft = (
  skillNames: readonly string[],
  place: SkillDraftPlace,
  isBranch: boolean,
) => (isBranch ? undefined : prepareSkillCreation(place, skillNames.includes(CREATE_SKILL)));

/** Finds the message's place, and records what came with it. */
export async function openRun(
  given: AgentRunInput,
  { missingSkills, sentAt, isAwaited, active, page, branch, startBranch }: Opening,
): Promise<AgentRun> {
  const project = await requireProject(given.projectId);
  markActiveRun(active, 'run.project.loaded');
  const { conversation, warning } = await chooseConversation(project, given, branch);
  const references = await prepareImageReferences(given.references, project, conversation.id);
  const place = { project, conversationId: conversation.id, runId: active.runId };
  // Authors also type its name: "/创建技能 …".
  const skillNames = await withSkillKey(project, given.skillNames, CREATE_SKILL);
  const skillDraft = await findSkillDraft(skillNames, place, branch !== undefined);
  // Once the skill is installed, most messages are about something else.
  const isWritingSkill = skillDraft !== undefined && !skillDraft.isInstalled;
  const input: AgentRunInput = {
    ...given,
    references,
    skillNames: [...new Set([...skillNames, ...(isWritingSkill ? [CREATE_SKILL] : [])])],
    conversationId: conversation.id,
    runMessage: snapshotOf(given, branch),
  };
  const lineage = { parentRunId: active.runId, parentConversationId: conversation.id };
  const facts = {
    project,
    conversationId: conversation.id,
    input,
    sentAt,
    isAwaited,
    active,
    branch,
    skillDraft,
    ...(!branch && {
      startBranch: (task: AgentRunInput, named: Pick<BranchOptions, 'title' | 'purpose'>) =>
        startBranch(task, { ...named, ...lineage }),
    }),
  };
  const run = createAgentRun(facts, page);
  markRun(run, 'run.conversation.resolved');
  if (missingSkills.length > 0) {
    const names = missingSkills.join('、');
    const message = `专家的以下 Skill 当前不可用，已跳过：${names}`;
    await run.record({ type: 'warning', message });
  }
  if (warning) await run.record({ type: 'warning', message: warning });
  await writeJsonFileAtomically(join(runDir(project, run.id), 'input.json'), { input, project });
  return run;
}

/** Puts the author's message into the conversation, once its turn has come there. */
export const storeMessage = ({ project, conversationId, input, id }: AgentRun): Promise<void> =>
  writeInSpareRoom(() =>
    appendConversationMessage(project, conversationId, {
      role: 'user',
      content: input.instruction,
      attachments: input.references,
      runId: id,
    }),
  );
