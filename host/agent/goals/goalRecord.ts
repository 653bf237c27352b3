import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { isRecord, textOf } from '../../../shared/jsonValues';
import type { GoalStatus } from '../../../shared/records/goal';
import { fileExists } from '../../disk/existence';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { requireProject } from '../../projects/projectStore';
import { projectStateRootOf } from '../../projects/stateRoots';

/** Where the agent writes what the goal is, and the script that says when it is reached. */
const SPEC_PATH = '目标/spec.md';
const VERIFIER_PATH = '验收/verify.mjs';

export type GoalMetrics = Readonly<Record<string, unknown>> | null;

/** A long task of one conversation, as it is stored. */
export interface GoalRecord {
  readonly id: string;
  readonly project_id: string;
  readonly conversation_id: string;
  readonly objective_raw: string;
  /** The whole description, once its author has agreed to it. */
  readonly objective_confirmed: string;
  readonly verifier_path: string;
  readonly verifier_hash: string;
  /** The script that its author has agreed to; older records have none. */
  readonly verifier_confirmed?: string;
  readonly spec_path: string;
  readonly spec_hash: string;
  readonly token_budget: number;
  readonly tokens_used: number;
  readonly status: GoalStatus;
  /** The script holds the goal for reached, and its author has not said so yet. */
  readonly completion_pending: boolean;
  readonly round_count: number;
  readonly idle_rounds: number;
  readonly last_metrics: GoalMetrics;
  readonly last_artifact_fingerprint: string;
  readonly created_at: string;
  readonly updated_at: string;
  readonly completed_at: string;
}

const LABELS: Readonly<Record<GoalStatus, string>> = {
  planning: '规划中',
  awaiting_spec_confirmation: '待确认规格书',
  executing: '执行中',
  awaiting_confirmation: '执行中停等',
  paused: '已暂停',
  completed: '已完成',
  blocked: '已卡住',
  cancelled: '已取消',
};

export const goalStatusLabel = (status: GoalStatus): string => LABELS[status] ?? status;

const ENDED: readonly GoalStatus[] = ['completed', 'cancelled'];
const isActive = ({ status }: GoalRecord) => status !== 'blocked' && !ENDED.includes(status);

const goalsFolder = (projectId: string) => join(projectStateRootOf(projectId), 'goals');
const goalPath = (projectId: string, goalId: string) =>
  join(goalsFolder(projectId), `${goalId}.json`);

export const writeGoal = (goal: GoalRecord): Promise<void> =>
  writeJsonFileAtomically(goalPath(goal.project_id, goal.id), goal);

export async function readGoal(projectId: string, goalId: string): Promise<GoalRecord | null> {
  const stored = await readJsonFile(goalPath(projectId, goalId));
  if (!isRecord(stored) || !textOf(stored.id)) return null;
  return { ...stored, completion_pending: stored.completion_pending === true } as GoalRecord;
}

export async function listGoals(projectId: string): Promise<GoalRecord[]> {
  const entries = await readdir(goalsFolder(projectId), { withFileTypes: true }).catch(() => []);
  const ids = entries
    .filter((entry) => entry.isFile() && entry.name.endsWith('.json'))
    .map(({ name }) => name.slice(0, -'.json'.length));
  const goals = await Promise.all(ids.map((id) => readGoal(projectId, id)));
  return goals.filter((goal) => goal !== null);
}

/** All that a conversation has had, the one changed last before the others. */
async function goalsOf(projectId: string, conversationId: string): Promise<GoalRecord[]> {
  const goals = (await listGoals(projectId)).filter(
    ({ conversation_id }) => conversation_id === conversationId,
  );
  return goals.sort((a, b) => ((a.updated_at ?? '') < (b.updated_at ?? '') ? 1 : -1));
}

/** A conversation pursues one goal at a time. */
export const findActiveGoal = async (
  projectId: string,
  conversationId: string,
): Promise<GoalRecord | null> => (await goalsOf(projectId, conversationId)).find(isActive) ?? null;

/** What its author can go on with: the active goal, or else the last one if that is stuck. */
export async function findOpenGoal(
  projectId: string,
  conversationId: string,
): Promise<GoalRecord | null> {
  const goals = await goalsOf(projectId, conversationId);
  const goal = goals.find(isActive) ?? goals[0];
  return goal && !ENDED.includes(goal.status) ? goal : null;
}

interface NewGoal {
  readonly projectId: string;
  readonly conversationId: string;
  readonly objectiveRaw: string;
  readonly verifierPath?: string;
  readonly specPath?: string;
}

/**
 * Two goals of one work would be judged by each other's script: the second has files of its own. Those that no goal here
 * has had may be of one on another computer, where its author writes as well.
 */
async function freeFiles(projectId: string) {
  const goals = await listGoals(projectId);
  const { folderPath } = await requireProject(projectId);
  const isFree = async (path: string) => {
    const known = goals.filter((goal) => [goal.spec_path, goal.verifier_path].includes(path));
    return known.length > 0
      ? known.every(({ status }) => ENDED.includes(status))
      : !(await fileExists(join(folderPath, path)));
  };
  for (let count = 1; ; count += 1) {
    const [specPath = '', verifierPath = ''] = [SPEC_PATH, VERIFIER_PATH].map((path) =>
      count === 1 ? path : path.replace(/(?=\.\w+$)/, `-${count}`),
    );
    if ((await isFree(specPath)) && (await isFree(verifierPath))) return { specPath, verifierPath };
  }
}

export const createGoal = (wanted: NewGoal): Promise<GoalRecord> =>
  inTurn(`new goal ${wanted.projectId}`, async () => {
    const { specPath, verifierPath } = { ...(await freeFiles(wanted.projectId)), ...wanted };
    const now = new Date().toISOString();
    const goal: GoalRecord = {
      id: randomUUID(),
      project_id: wanted.projectId,
      conversation_id: wanted.conversationId,
      objective_raw: wanted.objectiveRaw,
      objective_confirmed: '',
      verifier_path: verifierPath,
      verifier_hash: '',
      spec_path: specPath,
      spec_hash: '',
      token_budget: 0,
      tokens_used: 0,
      status: 'planning',
      completion_pending: false,
      round_count: 0,
      idle_rounds: 0,
      last_metrics: null,
      last_artifact_fingerprint: '',
      created_at: now,
      updated_at: now,
      completed_at: '',
    };
    await writeGoal(goal);
    return goal;
  });

export async function updateGoal(
  goal: GoalRecord,
  patch: Partial<GoalRecord>,
): Promise<GoalRecord> {
  const next = { ...goal, ...patch, updated_at: new Date().toISOString() };
  await writeGoal(next);
  return next;
}

/** Nobody goes on with a goal whose conversation is gone: the next one of the work gets its files. */
export async function endGoals(projectId: string, conversationId: string): Promise<void> {
  for (const goal of await goalsOf(projectId, conversationId)) {
    if (!ENDED.includes(goal.status)) await updateGoal(goal, { status: 'cancelled' });
  }
}

export const completeGoal = (goal: GoalRecord): Promise<GoalRecord> =>
  updateGoal(goal, {
    status: 'completed',
    completion_pending: false,
    completed_at: new Date().toISOString(),
  });

export const restGoal = (goal: GoalRecord): Promise<GoalRecord> =>
  updateGoal(goal, { status: 'paused', completion_pending: false });
