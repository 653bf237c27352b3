import { conversationKey } from '../../../shared/conversationKey';
import { agreesTo, goalOf, isGoOn } from '../../../shared/goalCommand';
import type { GoalStatus } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import { readConversation } from '../../projects/conversations';
import { isOccupied } from '../run/conversationTurns';
import { hasWrittenFiles, readAnew } from './agreedFiles';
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
} from './goalRecord';
import {
  ACCEPTANCE,
  buildElsewhereNote,
  buildExecutingDirective,
  buildNoSecondGoalNote,
  buildPlanningDirective,
  buildRefusalNote,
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
   * What its author wants of the goal is for the agent to tell, since they have more words than any rule knows. It says
   * their yes for them, or writes down what is to change, with a script to match.
   */
  readonly isOpen?: boolean;
  /** How the agent is to take what its author has said to a goal at work. */
  readonly note?: string;
}

const info = (message: string): readonly GoalNotice[] => [{ level: 'info', message }];
const warning = (message: string): readonly GoalNotice[] => [{ level: 'warning', message }];

const EXECUTING = { status: 'executing', completion_pending: false } as const;

type Step = Omit<GoalTurn, 'directive'>;

interface Word {
  /** Its author's, and not that of a rule. */
  readonly isOwn: boolean;
  /** A mere 「继续」, sent while the goal was at work, wants nothing else of it. */
  readonly isGoingOn: boolean;
}
type Move = (project: ProjectRecord, goal: GoalRecord, word: Word) => Step | Promise<Step>;

/** Has the agent begin, by the files as they stand now. A goal that was stuck gets all its rounds anew. */
export const startGoal = async (project: ProjectRecord, goal: GoalRecord): Promise<Step> => {
  const fresh = { ...goal, round_count: 0, last_artifact_fingerprint: '' };
  const { goal: anew, refusal, isRewritten } = await readAnew(project, fresh);
  if (refusal) {
    const reason = refusal.replace(/(?<![。！？])$/, '。');
    const message = `${reason}目标仍在${goalStatusLabel(goal.status)}状态。`;
    return { goal, notices: warning(message), isOpen: goal.status !== 'blocked' };
  }
  const notices = info('规格书与验收脚本已冻结，进入执行阶段。');
  return { goal: await updateGoal(anew, EXECUTING), notices, isOpen: isRewritten };
};

/** Has the agent work on, by what its author has made of the files meanwhile. */
const workOn = async (project: ProjectRecord, goal: GoalRecord, isWish = false): Promise<Step> => {
  const { goal: anew, isRewritten } = await readAnew(project, goal);
  return { goal: await updateGoal(anew, EXECUTING), notices: [], isOpen: isWish || isRewritten };
};
const heed: Move = (project, goal, { isGoingOn }) => workOn(project, goal, !isGoingOn);
export const goOn = async (project: ProjectRecord, goal: GoalRecord): Promise<Step> => ({
  ...(await workOn(project, goal)),
  notices: info('继续推进当前目标。'),
});

export const ENDED = '已确认完成，目标结束。';
const end: Move = async (_, goal) => ({ goal: await completeGoal(goal), notices: info(ENDED) });

/** The agent may have asked for a yes, and forgotten the mark that brings the button. */
const plan =
  (saysYes = false): Move =>
  async (project, goal) => {
    const isOpen = goal.status !== 'planning' || (await hasWrittenFiles(project, goal));
    const label = goalStatusLabel(goal.status);
    const refusal = `当前目标状态为「${label}」，/goal 确认只在等待规格书确认时有效。`;
    const next = await updateGoal(goal, { status: 'planning' });
    return { goal: next, notices: saysYes && !isOpen ? warning(refusal) : [], isOpen };
  };

const rest: Move = (_, goal, { isOwn }) => ({ goal, notices: [], isOpen: isOwn });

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
  planning: { hears: 'author', yes: plan(true), other: plan() },
  awaiting_spec_confirmation: {
    hears: 'author',
    says: agreesTo.begin,
    yes: startGoal,
    other: plan(),
  },
  executing: { hears: 'all', yes: goOn, other: heed, note: INTERJECTION },
  awaiting_confirmation: { hears: 'author', yes: goOn, other: heed, note: RESTING },
  reached: { hears: 'author', says: agreesTo.end, yes: end, other: heed, note: ACCEPTANCE },
  paused: { hears: 'all', says: takesUp, yes: goOn, other: rest },
  blocked: { hears: 'author', says: takesUp, yes: startGoal, other: rest },
};

/** What the agent hears of its goal, with what it may do to it. */
export function buildDirective({ goal, isOpen, note }: Omit<Step, 'notices'>): string {
  switch (goal?.status) {
    case 'planning':
    case 'awaiting_spec_confirmation':
      return buildPlanningDirective(goal, isOpen);
    case 'executing':
    case 'awaiting_confirmation':
      return joined(buildExecutingDirective(goal), note, isOpen && buildWishNote(goal));
    case 'paused':
    case 'blocked':
      return isOpen ? buildStoppedNote(goal) : '';
    default:
      return '';
  }
}

const joined = (...notes: readonly (string | false | undefined)[]) =>
  notes.filter(Boolean).join('\n\n');

/** The agent hears as well why its author's word did nothing, and can mend what is in the way. */
function turnOf(step: Step, directive = buildDirective(step)): GoalTurn {
  const { goal, notices, isOpen } = step;
  const refusal = notices.find(({ level }) => level === 'warning')?.message;
  const build = goal?.status === 'executing' ? buildNoSecondGoalNote : buildRefusalNote;
  return { ...step, directive: joined(directive, refusal && build(refusal, isOpen)) || undefined };
}

/** Where the clock has been set back since then, whatever its author sends is news. */
const isNews = (sentAt: string | null, { updated_at }: GoalRecord): boolean =>
  sentAt !== null && (sentAt > updated_at || updated_at > new Date().toISOString());

const isAtWork = ({ status, project_id, conversation_id }: GoalRecord): boolean =>
  status === 'executing' && isOccupied(conversationKey(project_id, conversation_id));

/** In a conversation without a goal, one may begin. */
async function hearWithoutGoal(
  projectId: string,
  conversationId: string,
  objective: string | undefined,
): Promise<GoalTurn> {
  if (objective) {
    const goal = await createGoal({ projectId, conversationId, objectiveRaw: objective });
    return turnOf({ goal, notices: info('已建立目标，进入规划阶段。') });
  }
  const notices = objective === '' ? warning('当前对话没有等待确认的目标，/goal 未生效。') : [];
  const beside = (await listGoals(projectId)).find(isAtWork);
  return turnOf({ goal: null, notices }, beside && buildElsewhereNote(beside));
}

/** Takes a message for what it means to the conversation's goal, once for each run. That of a rule has no `sentAt`. */
export async function resolveGoalTurn(
  project: ProjectRecord,
  conversationId: string,
  instruction: string,
  sentAt: string | null = new Date().toISOString(),
): Promise<GoalTurn> {
  const objective = goalOf(instruction);
  // A new goal takes the place of one that is stuck.
  const found = await (objective ? findActiveGoal : findOpenGoal)(project.id, conversationId);
  const isOwn = sentAt !== null;
  const isSaidSince = found !== null && isNews(sentAt, found);
  // This run is alone in the conversation: whatever pursued the goal has made way for a message that was
  // sent meanwhile, or has ended with its host.
  const wasAtWork = found?.status === 'executing';
  const isLeft = wasAtWork && (isSaidSince || !isOwn);
  const goal = isLeft ? await restGoal(found) : found;
  const isReached = goal?.status === 'awaiting_confirmation' && goal.completion_pending;
  const hearing = goal && HEARINGS[isReached ? 'reached' : goal.status];
  if (!hearing) return hearWithoutGoal(project.id, conversationId, objective);

  const saysYes = objective === '' || (await hearing.says?.(instruction, goal, wasAtWork)) === true;
  if (!isSaidSince && hearing.hears === 'author' && (saysYes || !isOwn)) {
    const label = goalStatusLabel(goal.status);
    const ignored = warning(`目标在等你决定（${label}），这条消息没有推动它。`);
    return turnOf({ goal, notices: objective === undefined ? [] : ignored }, '');
  }
  if (objective) return turnOf(hearObjective(goal, objective));
  const isGoingOn = !isSaidSince && isGoOn(instruction);
  const step = await (saysYes ? hearing.yes : hearing.other)(project, goal, { isOwn, isGoingOn });
  // Whoever has not seen yet that it is reached does not answer that.
  const note = isReached && !isSaidSince ? RESTING : hearing.note;
  return turnOf(saysYes ? step : { ...step, note });
}
