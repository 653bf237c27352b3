import { randomUUID } from 'node:crypto';
import { agreesTo, goalOf, isGoOn } from '../../shared/goalCommand';
import type { JsonRecord } from '../../shared/jsonValues';
import type { GoalStatus, GoalSummary } from '../../shared/records/goal';
import { refuse } from '../refusal';
import type { CloudConversation } from './works';

const LONGEST_OBJECTIVE = 10_000;

export const activeGoalOf = ({ goal }: CloudConversation): GoalSummary | undefined =>
  goal && !['completed', 'cancelled'].includes(goal.status) ? goal : undefined;

/** The goal that the next round is to bring nearer. */
export function pursuedGoalOf(conversation: CloudConversation): GoalSummary | undefined {
  const goal = activeGoalOf(conversation);
  return goal?.status === 'executing' ? goal : undefined;
}

/** Whether a message says what the button does that stands beside its goal. */
const saysButton = ({ completionPending, status }: GoalSummary, prompt: string): boolean =>
  completionPending ? agreesTo.end(prompt) : status === 'paused' && isGoOn(prompt);

/**
 * Takes a message for what it means to the goal of its conversation. Where it only ends the goal, the
 * answer says so, and nothing is left to run.
 */
export function hearGoal(
  conversation: CloudConversation,
  prompt: string,
): { readonly status: GoalStatus } | undefined {
  const goal = activeGoalOf(conversation);
  const objective = goal && saysButton(goal, prompt) ? '' : goalOf(prompt);
  if (objective) {
    if (goal) throw refuse(409, '这个对话已有进行中的目标，请先确认完成或终止它。');
    conversation.goal = {
      id: randomUUID(),
      status: 'executing',
      objective: objective.slice(0, LONGEST_OBJECTIVE),
      metrics: null,
      completionPending: false,
    };
    return undefined;
  }
  if (!goal && objective === '') throw refuse(409, '这个对话没有等待确认的目标，/goal 未生效。');
  if (goal?.completionPending && objective === '') {
    conversation.goal = { ...goal, status: 'completed', completionPending: false };
    return { status: 'completed' };
  }
  // Whatever else the author says goes on with a goal that waits. One that is reached stays so: its
  // author may want a chapter changed, or only say a kind word, and no further chapters.
  if (goal && (objective === '' || goal.status === 'awaiting_confirmation')) {
    conversation.goal = { ...goal, status: 'executing' };
  }
  return undefined;
}

/** Whether a message is there to move a goal. Any other may want no more than its answer. */
export const movesGoal = (prompt: string): boolean =>
  goalOf(prompt) !== undefined || isGoOn(prompt);

/** What the agent says of its progress. Only the author can say that the goal is reached. */
export function reportGoal(conversation: CloudConversation, report: JsonRecord): void {
  const goal = pursuedGoalOf(conversation);
  if (!goal) return;
  const { done, total, reached } = report;
  conversation.goal = {
    ...goal,
    metrics: { chapters: done, total },
    completionPending: reached === true,
  };
}

/** After a round: whether the next one begins, or the author has the word. */
export function goesOn(conversation: CloudConversation, getsFurther: boolean): boolean {
  const goal = pursuedGoalOf(conversation);
  if (!goal) return false;
  if (getsFurther && !goal.completionPending) return true;
  conversation.goal = { ...goal, status: 'awaiting_confirmation' };
  return false;
}

/** A run that came to no good end leaves its goal to the author. */
export function pauseGoal(conversation: CloudConversation): void {
  const goal = pursuedGoalOf(conversation);
  if (goal) conversation.goal = { ...goal, status: 'paused', completionPending: false };
}

/** The author ends a goal by a click. */
export function settleGoal(conversation: CloudConversation, action: unknown): GoalStatus {
  const goal = activeGoalOf(conversation);
  const isDue = action === 'cancel' || (action === 'complete' && goal?.completionPending);
  if (!goal || !isDue) throw refuse(409, '目标状态已变化，请刷新后重试。');
  const status = action === 'cancel' ? 'cancelled' : 'completed';
  conversation.goal = { ...goal, status, completionPending: false };
  return status;
}
