import { agreesTo, endsInGoOn, goalOf, isGoOn } from '../../../shared/goalCommand';
import type { GoalStatus } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import { readConversation } from '../../projects/conversations';
import {
  completeGoal,
  createGoal,
  findActiveGoal,
  findOpenGoal,
  type GoalRecord,
  goalStatusLabel,
  updateGoal,
  writeGoal,
} from './goalRecord';
import {
  confirmGoalSpec,
  freezeAnew,
  hasAgreedScript,
  hasAgreedSpec,
  hasWrittenFiles,
} from './goalService';
import {
  ACCEPTANCE,
  buildExecutingDirective,
  buildPlanningDirective,
  buildRefusalNote,
  buildRewrittenNote,
  buildStoppedNote,
  buildWishNote,
  INTERJECTION,
} from './goalTexts';

interface GoalNotice {
  /** A warning says why the author's word did nothing: the reply and the agent's prompt tell it too. */
  readonly level: 'info' | 'warning';
  readonly message: string;
}

/** What a message means for the goal of its conversation. */
export interface GoalTurn {
  readonly goal: GoalRecord | null;
  /** For the agent's prompt. */
  readonly directive?: string;
  readonly notices: readonly GoalNotice[];
  /** The goal has waited for a yes, or has stopped. There are more ways to say that than any rule knows: the agent tells. */
  readonly isAnswer?: boolean;
  /**
   * Its author has changed its specification since the script was written, or has undone what the agent had
   * made of the script: it may follow in this round.
   */
  readonly isRewritten?: boolean;
  /** Its author has said more than a yes: where the agent changes the specification for it, the script may follow. */
  readonly isWish?: boolean;
}

const info = (message: string): readonly GoalNotice[] => [{ level: 'info', message }];
const warning = (message: string): readonly GoalNotice[] => [{ level: 'warning', message }];

type Step = Omit<GoalTurn, 'directive'>;

/** Freezes the goal as its files stand now. One that was stuck gets all its rounds anew. */
export async function startGoal(project: ProjectRecord, goal: GoalRecord): Promise<Step> {
  const fresh = { ...goal, round_count: 0, last_artifact_fingerprint: '' };
  const confirmation = await confirmGoalSpec(project, fresh);
  if (!confirmation.ok) {
    const reason = confirmation.reason.replace(/(?<![。！？])$/, '。');
    const message = `${reason}目标仍在${goalStatusLabel(goal.status)}状态。`;
    return { goal, notices: warning(message), isAnswer: goal.status !== 'blocked' };
  }
  await writeGoal(confirmation.goal);
  return {
    goal: confirmation.goal,
    notices: info('规格书与验收脚本已冻结，进入执行阶段。'),
    isRewritten: (['spec_hash', 'verifier_hash'] as const).some(
      (name) => goal[name] !== '' && goal[name] !== confirmation.goal[name],
    ),
  };
}

/** The bare command says yes to whatever the goal waits for. */
export async function agree(project: ProjectRecord, goal: GoalRecord | null): Promise<Step> {
  if (!goal) return { goal, notices: warning('当前对话没有等待确认的目标，/goal 未生效。') };
  switch (goal.status) {
    case 'awaiting_spec_confirmation':
    case 'blocked':
      return startGoal(project, goal);
    case 'executing':
    case 'paused':
    case 'awaiting_confirmation':
      return goal.completion_pending
        ? { goal: await completeGoal(goal), notices: info('已确认完成，目标结束。') }
        : {
            goal: await updateGoal(goal, { status: 'executing' }),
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
  { id }: ProjectRecord,
  conversationId: string,
  goal: GoalRecord | null,
  objectiveRaw: string,
): Promise<Step> {
  // The run that it began with was broken off, and its author sends the same again.
  if (goal?.status === 'planning' && goal.objective_raw === objectiveRaw) {
    return { goal, notices: [] };
  }
  if (goal) {
    const label = goalStatusLabel(goal.status);
    return {
      goal,
      notices: warning(`该对话已有进行中的目标（状态：${label}），未重复创建。`),
    };
  }
  return {
    goal: await createGoal({ projectId: id, conversationId, objectiveRaw }),
    notices: info('已建立目标，进入规划阶段。'),
  };
}

/** A goal that has stopped at work. */
const hasStopped = (goal: GoalRecord | null): boolean =>
  goal?.status === 'paused' || goal?.status === 'blocked';

/** Whatever else the author says goes on with a goal that waits, or changes what it is to be. */
async function hear(
  project: ProjectRecord,
  goal: GoalRecord | null,
  isSaidSince: boolean,
): Promise<Step> {
  if (goal?.status === 'awaiting_confirmation') {
    const isAnswer = goal.completion_pending;
    const next = await updateGoal(goal, { status: 'executing' });
    return { goal: next, notices: [], isAnswer, isWish: true };
  }
  if (goal?.status === 'awaiting_spec_confirmation') {
    return { goal: await updateGoal(goal, { status: 'planning' }), notices: [], isAnswer: true };
  }
  // The agent may have asked for the yes, and forgotten the mark that brings the button.
  const isAnswer =
    goal?.status === 'planning'
      ? await hasWrittenFiles(project, goal)
      : hasStopped(goal) && isSaidSince;
  return { goal, notices: [], isAnswer, isWish: goal?.status === 'executing' };
}

const WAITING: readonly GoalStatus[] = [
  'awaiting_spec_confirmation',
  'awaiting_confirmation',
  'blocked',
];

function directiveFor({ goal, isAnswer, isRewritten, isWish }: Step): readonly string[] {
  switch (goal?.status) {
    case 'planning':
    case 'awaiting_spec_confirmation':
      return [buildPlanningDirective(goal, isAnswer)];
    case 'executing':
    case 'awaiting_confirmation':
      return [
        buildExecutingDirective(goal),
        ...(isAnswer ? [ACCEPTANCE] : []),
        ...(isRewritten ? [buildRewrittenNote(goal)] : []),
        ...(isWish && !isRewritten ? [buildWishNote(goal)] : []),
      ];
    case 'paused':
    case 'blocked':
      return isAnswer ? [buildStoppedNote(goal)] : [];
    default:
      return [];
  }
}

/** The agent hears as well why its author's word did nothing, and can mend what is in the way. */
function turnOf(step: Step, texts: readonly string[] = []): GoalTurn {
  const refusals = step.notices
    .filter(({ level }) => level === 'warning')
    .map(({ message }) => buildRefusalNote(message, step.isAnswer));
  return { ...step, directive: [...texts, ...refusals].join('\n\n') || undefined };
}

/** Where the clock has been set back since then, whatever its author sends is news. */
const isNews = (sentAt: string | null, { updated_at }: GoalRecord): boolean =>
  sentAt !== null && (sentAt > updated_at || updated_at > new Date().toISOString());

/** What a goal is to be its author may say at any time, but the chapter of a daily rule is none of it. */
const isDeaf = (goal: GoalRecord, sentAt: string | null): boolean =>
  goal.status === 'planning'
    ? sentAt === null
    : WAITING.includes(goal.status) && !isNews(sentAt, goal);

/** Whoever has been answered something else since a goal was paused means that with 「继续」. */
async function hasMovedOn(projectId: string, conversationId: string): Promise<boolean> {
  const messages = await readConversation(projectId, conversationId);
  const reply = messages.findLast(({ role }) => role === 'assistant');
  const isOfGoal = reply?.events?.some(
    (event) => event.type === 'tool' && ['goal.status', 'goal.round'].includes(event.name),
  );
  return reply !== undefined && !isOfGoal;
}

/** Whether this is the message that the last run was about: where one has stopped, a click sends it again. */
async function isSentAgain(
  { project_id, conversation_id }: GoalRecord,
  instruction: string,
): Promise<boolean> {
  const messages = await readConversation(project_id, conversation_id);
  const reply = messages.findLastIndex(({ role }) => role === 'assistant');
  const asked = messages.findLast(({ role }, index) => role === 'user' && index < reply);
  return asked?.content === instruction;
}

/** Whether a message says what the button does that stands beside its goal, and so means that. */
async function meansButton(
  goal: GoalRecord,
  wasAtWork: boolean,
  instruction: string,
): Promise<boolean> {
  const { status, completion_pending, project_id, conversation_id } = goal;
  // What has stopped at work is told why it may go on.
  const saysGoOn = hasStopped(goal) ? endsInGoOn : isGoOn;
  // 「可以了」 may mean there that it is enough: the agent judges.
  const isUnclear = hasStopped(goal) && agreesTo.end(instruction);
  const saysIt = completion_pending
    ? agreesTo.end(instruction)
    : saysGoOn(instruction) ||
      (agreesTo.begin(instruction) && !isUnclear) ||
      (status === 'paused' && (await isSentAgain(goal, instruction)));
  if (!saysIt || status === 'planning') return false;
  return !hasStopped(goal) || wasAtWork || !(await hasMovedOn(project_id, conversation_id));
}

const hasOtherFiles = async ({ folderPath }: ProjectRecord, goal: GoalRecord) =>
  goal.status === 'executing' &&
  goal.verifier_hash !== '' &&
  !((await hasAgreedScript(goal, folderPath)) && (await hasAgreedSpec(goal, folderPath)));

/**
 * Takes a message for what it means to the conversation's goal, once for each run. A goal that has
 * stopped for its author hears only what they have sent since: no rule of theirs (which sends nothing),
 * and no message that was on its way before.
 */
export async function resolveGoalTurn(
  project: ProjectRecord,
  conversationId: string,
  instruction: string,
  sentAt: string | null = new Date().toISOString(),
): Promise<GoalTurn> {
  const objective = goalOf(instruction);
  // A new goal takes the place of one that is stuck.
  const find = objective ? findActiveGoal : findOpenGoal;
  const found = await find(project.id, conversationId);
  // This run is alone in the conversation: whatever pursued the goal has made way for a message that was
  // sent meanwhile, or has ended with its host.
  const wasAtWork = found?.status === 'executing';
  const isSaidSince = found !== null && isNews(sentAt, found);
  const isInterjected = wasAtWork && sentAt !== null && !isSaidSince;
  const goal =
    wasAtWork && !isInterjected
      ? await updateGoal(found, { status: 'paused', completion_pending: false })
      : found;

  if (goal && isDeaf(goal, sentAt)) {
    const label = goalStatusLabel(goal.status);
    const ignored = warning(`目标在等你决定（${label}），这条消息没有推动它。`);
    return turnOf({ goal, notices: objective === undefined ? [] : ignored });
  }
  const agrees =
    objective === '' || (goal !== null && (await meansButton(goal, wasAtWork, instruction)));
  const step = objective
    ? await begin(project, conversationId, goal, objective)
    : await (agrees ? agree(project, goal) : hear(project, goal, isSaidSince));
  const heard =
    step.goal && (await hasOtherFiles(project, step.goal))
      ? { ...step, goal: await freezeAnew(project, step.goal), isRewritten: true }
      : step;
  return turnOf(heard, [...directiveFor(heard), ...(isInterjected ? [INTERJECTION] : [])]);
}
