import { createHash } from 'node:crypto';
import type { goalChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { conversationKey } from '../../../shared/conversationKey';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { GoalSummary } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import type { Page } from '../../channels';
import { reachFolder } from '../../disk/reachFolder';
import { appendConversationMessage } from '../../projects/conversations';
import { readProject } from '../../projects/projectStore';
import { isOccupied } from '../run/conversationTurns';
import { readAnew } from './agreedFiles';
import {
  completeGoal,
  createGoal,
  findActiveGoal,
  type GoalRecord,
  readGoal,
  updateGoal,
  writeGoal,
} from './goalRecord';
import type { GoalVerdict } from './judgeRound';

const summaryOf = (goal: GoalRecord): GoalSummary => ({
  id: goal.id,
  status: goal.status,
  objective: goal.objective_raw,
  metrics: goal.last_metrics ?? null,
  completionPending: goal.completion_pending,
});

/**
 * How far a goal that rests is by now. What is written beside it counts as well, also in a round that ended with
 * its host, and what its author has undone does not. Answers nothing where its script can't tell.
 */
export async function countForRestingGoal(
  work: Pick<ProjectRecord, 'folderPath'>,
  known: GoalRecord,
): Promise<GoalVerdict | undefined> {
  const { goal: anew, verifier, isRewritten } = await readAnew(work, known);
  const { failed, metrics, reason } = verifier;
  // Where its author has rewritten it, the script still judges what they wanted before.
  const done = verifier.done && !isRewritten;
  // Its author may end it meanwhile, or go on with it.
  const stored = await readGoal(known.project_id, known.id);
  if (stored?.updated_at !== known.updated_at || failed) return undefined;
  const goal: GoalRecord = {
    ...anew,
    last_metrics: metrics,
    completion_pending: done,
    status: done ? 'awaiting_confirmation' : stored.status,
  };
  // Their next yes ends it, or lets it go on once they have undone what was judged.
  if (done !== stored.completion_pending || goal.status !== stored.status) await writeGoal(goal);
  return { kind: done ? 'awaiting_confirmation' : 'continue', goal, reason };
}

/** Nothing as well where the disk of its work doesn't answer. */
async function countNow(goal: GoalRecord): Promise<GoalVerdict | undefined> {
  const project = goal.verifier_hash ? await readProject(goal.project_id) : null;
  if (!project) return undefined;
  await reachFolder(project.folderPath);
  return countForRestingGoal(project, goal);
}

/** A host that ended left its goal as it was; without a run in its conversation nobody pursues it. */
async function standingOf(goal: GoalRecord): Promise<GoalRecord> {
  if (isOccupied(conversationKey(goal.project_id, goal.conversation_id))) return goal;
  const now = (await countNow(goal).catch(() => undefined))?.goal ?? goal;
  return now.status === 'executing' ? { ...now, status: 'paused' } : now;
}

/** Whoever ends a goal beside its conversation would still be asked there for the word that does. */
async function tellEnd(goal: GoalRecord, content: string): Promise<GoalSummary> {
  const project = await readProject(goal.project_id);
  if (project) {
    const said = { role: 'assistant', content } as const;
    await appendConversationMessage(project, goal.conversation_id, said).catch(() => {});
  }
  return summaryOf(goal);
}

export const goalHandlers: Served<typeof goalChannels, Page> = {
  async getActiveGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && summaryOf(await standingOf(goal));
  },
  async cancelGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && tellEnd(await updateGoal(goal, { status: 'cancelled' }), '目标已终止。');
  },
  async completeGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    const isDue = goal?.status === 'awaiting_confirmation' && goal.completion_pending;
    return isDue ? tellEnd(await completeGoal(goal), '目标已完成。') : null;
  },
};

const LONGEST_OBJECTIVE = 10_000;

/** The agent may open a goal when its author asks for one; only the author can agree to it. */
export async function openGoal(
  projectId: string,
  conversationId: string,
  objective: unknown,
): Promise<GoalRecord> {
  const active = await findActiveGoal(projectId, conversationId);
  if (active) return active;
  const objectiveRaw = typeof objective === 'string' ? objective.trim() : '';
  if (!objectiveRaw) throw new Error('目标不能为空');
  const kept = objectiveRaw.slice(0, LONGEST_OBJECTIVE);
  return createGoal({ projectId, conversationId, objectiveRaw: kept });
}

/** One text for what a run has done to the work: equal as long as it does nothing more. */
export function fingerprintOf(changes: readonly ProjectFileChange[]): string {
  const lines = changes.map(({ path, nextHash }) => `${path}:${nextHash}`).sort();
  return createHash('sha256').update(lines.join('\n')).digest('hex');
}
