import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { goalChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { conversationKey } from '../../../shared/conversationKey';
import { messageOf } from '../../../shared/messageOf';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { GoalSummary } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import { simplified } from '../../../shared/simplified';
import type { Page } from '../../channels';
import { readPlainFile } from '../../disk/plainFile';
import { reachFolder } from '../../disk/reachFolder';
import { readConversation } from '../../projects/conversations';
import { readProject } from '../../projects/projectStore';
import { revertProjectFileChanges } from '../../workspace/revertChanges';
import { ownChangesOf } from '../../workspace/unseenTexts';
import { isOccupied } from '../run/conversationTurns';
import {
  completeGoal,
  createGoal,
  findActiveGoal,
  type GoalRecord,
  readGoal,
  updateGoal,
  writeGoal,
} from './goalRecord';
import type { GoalVerdict, VerifierOutcome } from './goalRound';
import {
  resolveVerifierAbsolutePath,
  runVerifier,
  sha256File,
  validateVerifierScript,
} from './goalVerifier';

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
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  known: GoalRecord,
): Promise<GoalVerdict | undefined> {
  await isAsAgreed({ folderPath }, known);
  const { ran, failed, done, metrics, reason } = await verify(known, folderPath);
  // Its author may end it meanwhile, or go on with it.
  const stored = await readGoal(known.project_id, known.id);
  if (stored?.updated_at !== known.updated_at || !ran || failed) return undefined;
  const goal: GoalRecord = {
    ...stored,
    last_metrics: metrics,
    completion_pending: done,
    status: done ? 'awaiting_confirmation' : stored.status,
  };
  // Their next yes ends it, or lets it go on once they have undone what was judged.
  if (done !== stored.completion_pending) await writeGoal(goal);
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

export const goalHandlers: Served<typeof goalChannels, Page> = {
  async getActiveGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && summaryOf(await standingOf(goal));
  },
  async cancelGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && summaryOf(await updateGoal(goal, { status: 'cancelled' }));
  },
  async completeGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    const isDue = goal?.status === 'awaiting_confirmation' && goal.completion_pending;
    return isDue ? summaryOf(await completeGoal(goal)) : null;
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

/** A goal that is refused stays as it was. */
type Confirmation = { readonly goal: GoalRecord } & (
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: string }
);

/** Freezes what the goal is and how it is judged, once both can stand. Writes nothing. */
export async function confirmGoalSpec(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<Confirmation> {
  const refuse = (reason: string): Confirmation => ({ ok: false, goal, reason });
  const specPath = resolve(folderPath, goal.spec_path);
  const verifierPath = resolveVerifierAbsolutePath(folderPath, goal.verifier_path);
  const specBytes = await readPlainFile(specPath).catch(() => undefined);
  if (!specBytes) {
    return refuse(`未找到目标规格书 ${goal.spec_path}，请先让 agent 产出规格书。`);
  }
  const spec = specBytes.toString();
  const hasStandard = simplified(spec).includes('验收标准');
  if (!hasStandard) return refuse('规格书缺少「验收标准」一节，不能冻结。');
  const script = await stat(verifierPath).catch(() => undefined);
  if (!script?.isFile()) return refuse(`未找到验收脚本 ${goal.verifier_path}。`);
  try {
    const scriptBytes = await readFile(verifierPath);
    await validateVerifierScript({ projectFolder: folderPath, scriptRelPath: goal.verifier_path });
    return {
      ok: true,
      goal: {
        ...goal,
        spec_hash: createHash('sha256').update(specBytes).digest('hex'),
        verifier_hash: createHash('sha256').update(scriptBytes).digest('hex'),
        verifier_confirmed: scriptBytes.toString(),
        objective_confirmed: spec,
        status: 'executing',
        completion_pending: false,
        idle_rounds: 0,
        updated_at: new Date().toISOString(),
      },
    };
  } catch (error) {
    return refuse(`验收脚本校验不通过：${messageOf(error)}`);
  }
}

/** One text for what a run has done to the work: equal as long as it does nothing more. */
export function fingerprintOf(changes: readonly ProjectFileChange[]): string {
  const lines = changes.map(({ path, nextHash }) => `${path}:${nextHash}`).sort();
  return createHash('sha256').update(lines.join('\n')).digest('hex');
}

const UNKNOWN: VerifierOutcome = {
  intact: false,
  ran: false,
  failed: false,
  done: false,
  stop: false,
  metrics: null,
  reason: '',
};

const hasHash = async (path: string, hash: string) =>
  hash !== '' && hash === (await sha256File(path).catch(() => undefined));

/** Whether the script that judges a goal is still the one that its author agreed to. */
export const hasAgreedScript = (
  { verifier_path, verifier_hash }: GoalRecord,
  projectFolder: string,
): Promise<boolean> =>
  hasHash(resolveVerifierAbsolutePath(projectFolder, verifier_path), verifier_hash);

export const hasAgreedSpec = (
  { spec_path, spec_hash }: GoalRecord,
  projectFolder: string,
): Promise<boolean> => hasHash(resolve(projectFolder, spec_path), spec_hash);

/**
 * An agent that mends the script which judges it would bring its goal to a halt, and its author would freeze with the
 * next yes what it has made of the script.
 */
export async function bringBackScript(
  { project_id, verifier_path, verifier_confirmed }: GoalRecord,
  changes: readonly ProjectFileChange[],
): Promise<boolean> {
  const change = changes.findLast(({ path }) => path === verifier_path);
  if (!change || !verifier_confirmed) return false;
  const { id, path, status, nextHash, nextContent } = change;
  const action = change.action === 'delete' ? 'delete' : 'modify';
  const { reverted } = await revertProjectFileChanges(project_id, [
    { id, path, status, nextHash, nextContent, action, previousContent: verifier_confirmed },
  ]);
  return reverted.length > 0;
}

/**
 * Whether a goal's files are as its author has agreed to them. A script that the agent alone has changed, in a round
 * that was stopped or ended with its host, is brought back; one that is as no run has left it is the author's.
 */
export async function isAsAgreed(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<boolean> {
  if (!(await hasAgreedSpec(goal, folderPath))) return false;
  if (await hasAgreedScript(goal, folderPath)) return true;
  const messages = await readConversation(goal.project_id, goal.conversation_id);
  const changes = messages
    .flatMap(({ events = [] }) => events)
    .flatMap((event) => (event.type === 'file-change' ? ownChangesOf(event) : []));
  return bringBackScript(goal, changes);
}

/** Whether the agent has written both files for this goal, and not for one before it. */
export async function hasWrittenFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<boolean> {
  const timeOf = async (path: string) => (await stat(resolve(folderPath, path))).mtimeMs;
  const times = Promise.all([goal.spec_path, goal.verifier_path].map(timeOf));
  return (await times.catch(() => [0])).every((time) => time > Date.parse(goal.created_at));
}

/** Asks that script how far the goal is, unless it was refused already. */
export async function verify(
  goal: GoalRecord,
  projectFolder: string,
  refusal?: string,
): Promise<VerifierOutcome> {
  const ran = { ...UNKNOWN, intact: true, ran: true };
  if (refusal) return { ...ran, failed: true, reason: refusal };
  if (!(await hasAgreedScript(goal, projectFolder))) return UNKNOWN;
  try {
    return { ...ran, ...(await runVerifier({ projectFolder, scriptRelPath: goal.verifier_path })) };
  } catch (error) {
    return { ...ran, failed: true, reason: messageOf(error) };
  }
}
