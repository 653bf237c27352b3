import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { goalChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { messageOf } from '../../../shared/messageOf';
import type { GoalSummary } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import type { Page } from '../../channels';
import { snapshotProjectFiles } from '../../workspace/snapshots';
import {
  createGoal,
  findActiveGoal,
  type GoalRecord,
  goalStatusLabel,
  updateGoal,
  writeGoal,
} from './goalRecord';
import { type GoalRoundBlock, takeGoalRoundBlock, type VerifierOutcome } from './goalRound';
import { buildExecutingDirective, buildPlanningDirective } from './goalTexts';
import {
  resolveVerifierAbsolutePath,
  runVerifier,
  sha256File,
  validateVerifierScript,
} from './goalVerifier';

interface GoalNotice {
  readonly level: 'info' | 'warning';
  readonly message: string;
}

/** What a message means for the goal of its conversation. */
export interface GoalTurn {
  readonly goal: GoalRecord | null;
  /** For the agent's prompt. */
  readonly directive?: string;
  readonly notices: readonly GoalNotice[];
}

export interface GoalRoundFacts {
  readonly block: GoalRoundBlock;
  readonly fingerprint: string;
  readonly verifier: VerifierOutcome;
}

const COMMAND = /^\/goal(?!\S)([\s\S]*)$/;

const summaryOf = (goal: GoalRecord): GoalSummary => ({
  id: goal.id,
  status: goal.status,
  objective: goal.objective_raw,
  metrics: goal.last_metrics ?? null,
  completionPending: goal.completion_pending,
});

const completed = () =>
  ({
    status: 'completed',
    completion_pending: false,
    completed_at: new Date().toISOString(),
  }) as const;

export const goalHandlers: Served<typeof goalChannels, Page> = {
  async getActiveGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && summaryOf(goal);
  },
  async cancelGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    return goal && summaryOf(await updateGoal(goal, { status: 'cancelled' }));
  },
  async completeGoal(projectId, conversationId) {
    const goal = await findActiveGoal(projectId, conversationId);
    const isDue = goal?.status === 'awaiting_confirmation' && goal.completion_pending;
    return isDue ? summaryOf(await updateGoal(goal, completed())) : null;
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

type Confirmation =
  | { readonly ok: true; readonly goal: GoalRecord }
  | { readonly ok: false; readonly reason: string };

/** Freezes what the goal is and how it is judged, once both can stand. Writes nothing. */
export async function confirmGoalSpec(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<Confirmation> {
  const refuse = (reason: string): Confirmation => ({ ok: false, reason });
  const specPath = resolve(folderPath, goal.spec_path);
  const verifierPath = resolveVerifierAbsolutePath(folderPath, goal.verifier_path);
  const specBytes = await readFile(specPath).catch(() => undefined);
  if (!specBytes) {
    return refuse(`未找到目标规格书 ${goal.spec_path}，请先让 agent 产出规格书。`);
  }
  const spec = specBytes.toString();
  if (!spec.includes('验收标准')) return refuse('规格书缺少「验收标准」一节，不能冻结。');
  const script = await stat(verifierPath).catch(() => undefined);
  if (!script?.isFile()) return refuse(`未找到验收脚本 ${goal.verifier_path}。`);
  try {
    const frozen = await sha256File(verifierPath);
    await validateVerifierScript({ projectFolder: folderPath, scriptRelPath: goal.verifier_path });
    return {
      ok: true,
      goal: {
        ...goal,
        spec_hash: createHash('sha256').update(specBytes).digest('hex'),
        verifier_hash: frozen,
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

const info = (message: string): readonly GoalNotice[] => [{ level: 'info', message }];
const warning = (message: string): readonly GoalNotice[] => [{ level: 'warning', message }];

type Step = Omit<GoalTurn, 'directive'>;

/** The bare command says yes to whatever the goal waits for. */
async function agree(project: ProjectRecord, goal: GoalRecord | null): Promise<Step> {
  if (!goal) return { goal, notices: warning('当前对话没有等待确认的目标，/goal 未生效。') };
  switch (goal.status) {
    case 'awaiting_spec_confirmation': {
      const confirmation = await confirmGoalSpec(project, goal);
      if (!confirmation.ok) {
        return { goal, notices: warning(`${confirmation.reason}目标仍在待确认规格书状态。`) };
      }
      await writeGoal(confirmation.goal);
      return { goal: confirmation.goal, notices: info('规格书与验收脚本已冻结，进入执行阶段。') };
    }
    case 'executing':
    case 'paused':
    case 'awaiting_confirmation':
      return goal.completion_pending && goal.status === 'awaiting_confirmation'
        ? { goal: await updateGoal(goal, completed()), notices: info('已确认完成，目标结束。') }
        : {
            goal: await updateGoal(goal, { status: 'executing', completion_pending: false }),
            notices: info('继续推进当前目标。'),
          };
    default: {
      const label = goalStatusLabel(goal.status);
      return {
        goal,
        notices: warning(`当前目标状态为「${label}」，/goal 确认只在等待规格书确认时有效。`),
      };
    }
  }
}

async function begin(
  project: ProjectRecord,
  conversationId: string,
  goal: GoalRecord | null,
  objectiveRaw: string,
): Promise<Step> {
  if (goal) {
    const label = goalStatusLabel(goal.status);
    return {
      goal,
      notices: warning(`该对话已有进行中的目标（状态：${label}），未重复创建。`),
    };
  }
  return {
    goal: await createGoal({ projectId: project.id, conversationId, objectiveRaw }),
    notices: info('已建立目标，进入规划阶段。'),
  };
}

/** Whatever else the author says goes on with a goal that waits, or changes what it is to be. */
async function hear(goal: GoalRecord | null): Promise<Step> {
  if (goal?.status === 'awaiting_confirmation') {
    return { goal: await updateGoal(goal, { status: 'executing' }), notices: [] };
  }
  if (goal?.status === 'awaiting_spec_confirmation') {
    return { goal: await updateGoal(goal, { status: 'planning' }), notices: [] };
  }
  return { goal, notices: [] };
}

function directiveFor(goal: GoalRecord | null): string | undefined {
  switch (goal?.status) {
    case 'planning':
    case 'awaiting_spec_confirmation':
      return buildPlanningDirective(goal);
    case 'executing':
    case 'awaiting_confirmation':
      return buildExecutingDirective(goal);
    default:
      return undefined;
  }
}

/** Takes a message for what it means to the conversation's goal, once for each run. */
export async function resolveGoalTurn(
  project: ProjectRecord,
  conversationId: string,
  instruction: string,
): Promise<GoalTurn> {
  const active = await findActiveGoal(project.id, conversationId);
  const objective = COMMAND.exec(instruction)?.[1]?.trim();
  const step = await (objective === undefined
    ? hear(active)
    : objective
      ? begin(project, conversationId, active, objective)
      : agree(project, active));
  return { ...step, directive: directiveFor(step.goal) };
}

/** One text for all files of the work: equal as long as nothing came, went or changed. */
export async function goalProjectFingerprint(project: ProjectRecord): Promise<string> {
  const files = await snapshotProjectFiles(project);
  const lines = [...files].map(([path, digest]) => `${path}:${digest?.hash}`).sort();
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

async function verify(goal: GoalRecord, projectFolder: string): Promise<VerifierOutcome> {
  const path = resolveVerifierAbsolutePath(projectFolder, goal.verifier_path);
  const hash = await sha256File(path).catch(() => undefined);
  if (!goal.verifier_hash || hash !== goal.verifier_hash) return UNKNOWN;
  const ran = { ...UNKNOWN, intact: true, ran: true };
  try {
    return { ...ran, ...(await runVerifier({ projectFolder, scriptRelPath: goal.verifier_path })) };
  } catch (error) {
    return { ...ran, failed: true, reason: messageOf(error) };
  }
}

/** What a round has brought, as the host sees it. */
export async function evaluateGoalRound(
  goal: GoalRecord,
  content: string,
  project: ProjectRecord,
): Promise<GoalRoundFacts> {
  const { block } = takeGoalRoundBlock(content);
  const fingerprint = await goalProjectFingerprint(project);
  return { block, fingerprint, verifier: await verify(goal, project.folderPath) };
}
