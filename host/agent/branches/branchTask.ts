import { isRecord, listOf, parseJson } from '../../../shared/jsonValues';
import type { AgentRunInput } from '../../../shared/records/run';
import { type RunEvent, traceItemsOf } from '../../../shared/records/runEvent';
import { inBothWritings } from '../../../shared/simplified';
import { fencedBlocks, withoutBlocks } from '../fencedBlocks';

const PURPOSES = [
  'verification',
  'research',
  'critique',
  'implementation-check',
  'implementation',
] as const;

/** One job that a hidden run does for another run. */
export interface BackgroundBranchTask {
  readonly title: string;
  readonly instruction: string;
  readonly purpose: (typeof PURPOSES)[number];
  readonly reason: string;
  /** Names the job, so that it is not done twice. */
  readonly idempotencyKey?: string;
  /** Its result goes back to the agent, which then finishes its reply. */
  readonly resumeParent?: true;
}

interface TaskOptions {
  readonly resumeParent?: true;
}

const clipped = (value: unknown, length: number): string =>
  typeof value === 'string' ? value.trim().slice(0, length) : '';

/** The job that a value describes; nothing where it does not say what to do. */
export function coerceBackgroundTask(
  value: unknown,
  index: number,
  { resumeParent }: TaskOptions = {},
): BackgroundBranchTask | undefined {
  if (!isRecord(value)) return undefined;
  const told = [value.instruction, value.prompt, value.task].find(
    (text) => typeof text === 'string',
  );
  const instruction = String(told ?? '').trim();
  if (!instruction) return undefined;
  const idempotencyKey = clipped(value.idempotencyKey, 160);
  return {
    title: clipped(value.title, 48) || `隐藏支线任务 ${index + 1}`,
    instruction,
    purpose: PURPOSES.find((purpose) => purpose === value.purpose) ?? 'verification',
    reason: clipped(value.reason, 240) || '主回复请求隐藏支线任务。',
    ...(idempotencyKey && { idempotencyKey }),
    ...(resumeParent && { resumeParent }),
  };
}

export function coerceTasks(
  values: readonly unknown[],
  options?: TaskOptions,
): BackgroundBranchTask[] {
  return values.flatMap((value, index) => coerceBackgroundTask(value, index, options) ?? []);
}

function parseBackgroundTaskPayload(payload: string, options: TaskOptions): BackgroundBranchTask[] {
  const value = parseJson(payload);
  return coerceTasks(Array.isArray(value) ? listOf(value) : [value], options);
}

interface PlannedBranches {
  readonly tasks: readonly BackgroundBranchTask[];
  /** The reply without the blocks that ask for them. */
  readonly visibleContent: string;
}

/** What a reply asks for in blocks of its own. A reply gets one job done, however many it names. */
export function extractStructuredBackgroundTasks(content: string): PlannedBranches {
  const asked = fencedBlocks(content).flatMap((block) => {
    const isForParent = block.info.includes('quenda-subagent-request');
    if (!isForParent && !block.info.includes('quenda-background-task')) return [];
    const tasks = parseBackgroundTaskPayload(block.body, isForParent ? { resumeParent: true } : {});
    return tasks.length > 0 ? [{ block, tasks }] : [];
  });
  return {
    tasks: asked.flatMap(({ tasks }) => tasks).slice(0, 1),
    visibleContent: withoutBlocks(
      content,
      asked.map(({ block }) => block),
    ).trimEnd(),
  };
}

/** Not 支线任务, though the workbench calls its own so: in many novels that is a quest. 独立检查官 live there, too. */
const HELPER =
  '(?:子\\s*agent|sub[\\s-]*agent|隐藏会话|独立(?:会话|检验|检查|验证|审核|评审)(?![员官组团]))';
const TRIGGER = inBothWritings(
  `${HELPER}|background\\s+agent|independent\\s+(?:agent|session|verification|review|check)`,
  'i',
);
// 「分别」, 「特别」 and 「个别」 end in a 「别」 that says no to nothing.
const NO = '(?:不(?:[要用必许准能想可使开启做]|需要?)|无[需须]|勿|禁止|(?<![分特个])别)';
const CLAUSE_ENDS = '，。；！？,;!?\\n';
/**
 * A no in the clause that names a helper: before it, or as the last thing said. Whoever must not forget a
 * check wants it.
 */
const NEGATION = inBothWritings(
  `${NO}[^${CLAUSE_ENDS}忘漏跳省略缺少]*${HELPER}|${HELPER}[^${CLAUSE_ENDS}]*${NO}[再开用做启动创建]*[了啦吧]*(?:[${CLAUSE_ENDS}]|$)`,
  'i',
);
/** 「能不能」 and 「要不要」 only ask. */
const saysNo = (text: string): boolean => NEGATION.test(text.replace(/(.)不\1/g, ''));

type TriggerInput = Pick<AgentRunInput, 'instruction' | 'skillNames'>;
/** The instructions of the skills that the author asked for. */
type ReadSkills = () => Promise<readonly { readonly name: string; readonly text: string }[]>;

/** Why a run needs somebody who has not seen how its reply came about; nothing when it does not. */
export async function backgroundBranchTriggerReason(
  { instruction, skillNames }: TriggerInput,
  readSkills: ReadSkills,
): Promise<string | undefined> {
  const said = instruction.trim();
  if (saysNo(said)) return undefined;
  if (TRIGGER.test(said)) return '用户指令要求使用子 Agent、独立会话或独立检验。';
  if (skillNames.length === 0) return undefined;
  const skills = await readSkills().catch(() => []);
  const asking = skills.find(({ text }) => !saysNo(text) && TRIGGER.test(text));
  return asking && `Skill /${asking.name} 要求使用子 Agent、独立会话或独立检验。`;
}

/** The agent program's own ways to a helper. */
const NATIVE_TOOLS: ReadonlySet<string | undefined> = new Set([
  'sessions_spawn',
  'sessions_yield',
  'subagents',
]);

/** Whether the agent has had its helper already, from its own program or from the workbench. */
export function subagentToolStatus(events: readonly RunEvent[]): 'none' | 'success' | 'error' {
  const items = traceItemsOf(events);
  if (items.some((item) => item.toolName === 'quenda_subagent_run' && item.status === 'success')) {
    return 'success';
  }
  const native = items.filter(({ toolName }) => NATIVE_TOOLS.has(toolName));
  if (native.length === 0) return 'none';
  return native.some(({ status }) => status === 'error') ? 'error' : 'success';
}

export const defaultBackgroundVerificationTask = (reason: string): BackgroundBranchTask => ({
  title: '独立检验',
  instruction: '独立检查主会话本次回复是否存在遗漏、错误、风险或需要补充的验证点。',
  purpose: 'verification',
  reason,
  resumeParent: true,
});

interface PlanInput {
  readonly input: TriggerInput;
  readonly mainContent: string;
  readonly events: readonly RunEvent[];
  readonly readSkills: ReadSkills;
  /** Whether the workbench may add a check that nobody has asked for in a block. */
  readonly allowImplicitHostFallback: boolean;
}

export async function planBackgroundBranchTasks({
  input,
  mainContent,
  events,
  readSkills,
  allowImplicitHostFallback,
}: PlanInput): Promise<PlannedBranches> {
  const structured = extractStructuredBackgroundTasks(mainContent);
  if (structured.tasks.length > 0) return structured;
  const status = subagentToolStatus(events);
  const untouched = { tasks: [], visibleContent: mainContent };
  if (status === 'success' || (!allowImplicitHostFallback && status !== 'error')) return untouched;
  const reason = await backgroundBranchTriggerReason(input, readSkills);
  return reason
    ? { tasks: [defaultBackgroundVerificationTask(reason)], visibleContent: mainContent }
    : untouched;
}
