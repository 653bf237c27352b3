import { conversationKey } from '../../../shared/conversationKey';
import { agreesTo, goalOf, isGoOn } from '../../../shared/goalCommand';
import type { GoalStatus } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import { readConversation } from '../../projects/conversations';
import { isOccupied } from '../run/conversationTurns';
import { confirmGoalSpec, hasWrittenFiles, isAsAgreed } from './agreedFiles';
import {
  completeGoal,
  createGoal,
  findActiveGoal,
  findOpenGoal,
  type GoalRecord,
  goalStatusLabel,
  listGoals,
  restGoal,
  updateGoal,
  writeGoal,
} from './goalRecord';
import {
  ACCEPTANCE,
  buildElsewhereNote,
  buildExecutingDirective,
  buildNoSecondGoalNote,
  buildPlanningDirective,
  buildRefusalNote,
  buildRewrittenNote,
  buildStoppedNote,
  buildWishNote,
  INTERJECTION,
  RESTING,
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
  /**
   * What the agent may do to the goal itself, since authors have more words than any rule knows. It says their yes for
   * them (`agree`), or writes down what they now want, with a script to match (`change`). Where they have written that
   * down by hand, only the script may follow (`adapt`).
   */
  readonly agentMay?: 'agree' | 'change' | 'adapt';
  /** How the agent is to take what its author has said to a goal at work. */
  readonly note?: string;
}

const info = (message: string): readonly GoalNotice[] => [{ level: 'info', message }];
const warning = (message: string): readonly GoalNotice[] => [{ level: 'warning', message }];

type Step = Omit<GoalTurn, 'directive'>;
type Move = (project: ProjectRecord, goal: GoalRecord, isOwn: boolean) => Step | Promise<Step>;

/**
 * Freezes the goal as its files stand now. One that was stuck gets all its rounds anew. Until the script has followed
 * what its author has rewritten, the record names the text that it was written for.
 */
export async function startGoal(project: ProjectRecord, goal: GoalRecord): Promise<Step> {
  const fresh = { ...goal, round_count: 0, last_artifact_fingerprint: '' };
  const confirmation = await confirmGoalSpec(project, fresh);
  if (!confirmation.ok) {
    const reason = confirmation.reason.replace(/(?<![。！？])$/, '。');
    const message = `${reason}目标仍在${goalStatusLabel(goal.status)}状态。`;
    const agentMay = goal.status === 'blocked' ? undefined : 'agree';
    return { goal, notices: warning(message), agentMay };
  }
  const isRewritten = (['spec_hash', 'verifier_hash'] as const).some(
    (name) => goal[name] !== '' && goal[name] !== confirmation.goal[name],
  );
  const { spec_hash } = isRewritten ? goal : confirmation.goal;
  const frozen = { ...confirmation.goal, spec_hash };
  await writeGoal(frozen);
  const notices = info('规格书与验收脚本已冻结，进入执行阶段。');
  return { goal: frozen, notices, agentMay: isRewritten ? 'adapt' : undefined };
}

/** Has the agent work on, by what its author has made of the files meanwhile. */
const workOn =
  (notices: GoalTurn['notices'], agentMay?: 'change'): Move =>
  async (project, goal) => {
    const isAgreed = await isAsAgreed(project, goal);
    const anew = isAgreed ? { goal } : await confirmGoalSpec(project, goal);
    const next = await updateGoal(anew.goal, { status: 'executing', spec_hash: goal.spec_hash });
    return { goal: next, notices, agentMay: isAgreed ? agentMay : 'adapt' };
  };
export const goOn = workOn(info('继续推进当前目标。'));
const heed = workOn([], 'change');

const end: Move = async (_, goal) => ({
  goal: await completeGoal(goal),
  notices: info('已确认完成，目标结束。'),
});

/** The agent may have asked for a yes, and forgotten the mark that brings the button. */
const plan: Move = async (project, goal) => {
  const isReady = goal.status !== 'planning' || (await hasWrittenFiles(project, goal));
  const next = await updateGoal(goal, { status: 'planning' });
  return { goal: next, notices: [], agentMay: isReady ? 'agree' : undefined };
};

const planOrRefuse: Move = async (project, goal, isOwn) => {
  const step = await plan(project, goal, isOwn);
  const label = goalStatusLabel(goal.status);
  const message = `当前目标状态为「${label}」，/goal 确认只在等待规格书确认时有效。`;
  return step.agentMay ? step : { ...step, notices: warning(message) };
};

const rest: Move = (_, goal, isOwn) => ({
  goal,
  notices: [],
  agentMay: isOwn ? 'agree' : undefined,
});

/** A conversation has one goal at a time. */
const hearObjective = (goal: GoalRecord, objective: string): Step => {
  // The run that it began with was broken off, and its author sends the same again.
  if (goal.status === 'planning' && goal.objective_raw === objective) return { goal, notices: [] };
  const label = goalStatusLabel(goal.status);
  return { goal, notices: warning(`该对话已有进行中的目标（状态：${label}），未重复创建。`) };
};

/**
 * Whether a message takes up what the goal's last run broke off: by 「继续」, or said once more, as a click does. Who has
 * been answered something else since then means that.
 */
async function takesUp(
  instruction: string,
  { project_id, conversation_id }: GoalRecord,
  wasAtWork: boolean,
): Promise<boolean> {
  const messages = await readConversation(project_id, conversation_id);
  const reply = messages.findLastIndex(({ role }) => role === 'assistant');
  const isOfGoal = messages[reply]?.events?.some(
    (event) => event.type === 'tool' && ['goal.status', 'goal.round'].includes(event.name),
  );
  const asked = messages.findLast(({ role }, index) => role === 'user' && index < reply);
  return (
    (isGoOn(instruction) || asked?.content === instruction) &&
    (wasAtWork || reply < 0 || isOfGoal === true)
  );
}

interface Hearing {
  /** Also a rule of its author's, or only themselves: then a yes counts if they saw what it answers. */
  readonly hears: 'all' | 'author';
  /** The words that certainly say what the button beside the goal does. What others mean the agent tells. */
  readonly says?: typeof takesUp | ((instruction: string) => boolean);
  readonly yes: Move;
  readonly other: Move;
  readonly note?: string;
}

/** What comes of a message: by what the goal is doing, and by whether its author says yes or anything else. */
const HEARINGS: Readonly<Partial<Record<GoalStatus | 'reached', Hearing>>> = {
  planning: { hears: 'author', yes: planOrRefuse, other: plan },
  awaiting_spec_confirmation: {
    hears: 'author',
    says: agreesTo.begin,
    yes: startGoal,
    other: plan,
  },
  executing: { hears: 'all', yes: goOn, other: heed, note: INTERJECTION },
  awaiting_confirmation: { hears: 'author', yes: goOn, other: heed, note: RESTING },
  reached: {
    hears: 'author',
    says: agreesTo.end,
    yes: end,
    other: heed,
    note: ACCEPTANCE,
  },
  paused: { hears: 'all', says: takesUp, yes: goOn, other: rest },
  blocked: { hears: 'author', says: takesUp, yes: startGoal, other: rest },
};

/** What the agent hears of its goal, with what it may do to it. */
export function buildDirective({ goal, agentMay, note }: Omit<Step, 'notices'>): string {
  switch (goal?.status) {
    case 'planning':
    case 'awaiting_spec_confirmation':
      return buildPlanningDirective(goal, agentMay === 'agree');
    case 'executing':
    case 'awaiting_confirmation':
      return [
        buildExecutingDirective(goal),
        note,
        agentMay === 'change' && buildWishNote(goal),
        agentMay === 'adapt' && buildRewrittenNote(goal),
      ]
        .filter(Boolean)
        .join('\n\n');
    case 'paused':
    case 'blocked':
      return agentMay === 'agree' ? buildStoppedNote(goal) : '';
    default:
      return '';
  }
}

/** The agent hears as well why its author's word did nothing, and can mend what is in the way. */
function turnOf(step: Step, directive = buildDirective(step)): GoalTurn {
  const refusals = step.notices
    .filter(({ level }) => level === 'warning')
    .map(({ message }) =>
      step.goal?.status === 'executing'
        ? buildNoSecondGoalNote(message)
        : buildRefusalNote(message, step.agentMay === 'agree'),
    );
  return { ...step, directive: [directive, ...refusals].filter(Boolean).join('\n\n') || undefined };
}

/** Where the clock has been set back since then, whatever its author sends is news. */
const isNews = (sentAt: string | null, { updated_at }: GoalRecord): boolean =>
  sentAt !== null && (sentAt > updated_at || updated_at > new Date().toISOString());

const isAtWork = ({ status, project_id, conversation_id }: GoalRecord): boolean =>
  status === 'executing' && isOccupied(conversationKey(project_id, conversation_id));

/** Takes a message for what it means to the conversation's goal, once for each run. That of a rule has no `sentAt`. */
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
  const goal = wasAtWork && !isInterjected ? await restGoal(found) : found;

  const isReached = goal?.status === 'awaiting_confirmation' && goal.completion_pending;
  const hearing = goal && HEARINGS[isReached ? 'reached' : goal.status];
  if (!goal || !hearing) {
    if (!objective) {
      const refusal = warning('当前对话没有等待确认的目标，/goal 未生效。');
      const beside = (await listGoals(project.id)).find(isAtWork);
      const notices = objective === '' ? refusal : [];
      return turnOf({ goal: null, notices }, beside && buildElsewhereNote(beside));
    }
    const begun = await createGoal({
      projectId: project.id,
      conversationId,
      objectiveRaw: objective,
    });
    return turnOf({ goal: begun, notices: info('已建立目标，进入规划阶段。') });
  }
  const { hears, says, yes, other, note } = hearing;
  const saysYes = objective === '' || ((await says?.(instruction, goal, wasAtWork)) ?? false);
  const isHeard = isSaidSince || hears === 'all' || (sentAt !== null && !saysYes);
  if (!isHeard) {
    const label = goalStatusLabel(goal.status);
    const ignored = warning(`目标在等你决定（${label}），这条消息没有推动它。`);
    return turnOf({ goal, notices: objective === undefined ? [] : ignored }, '');
  }
  const step = await (objective
    ? hearObjective(goal, objective)
    : (saysYes ? yes : other)(project, goal, sentAt !== null));
  // Whoever has not seen yet that it is reached does not answer that.
  const noteNow = isReached && !isSaidSince ? INTERJECTION : note;
  return turnOf({ ...step, note: saysYes ? undefined : noteNow });
}
