import { randomUUID } from 'node:crypto';
import { twoDigits } from '../../shared/numbers';
import type {
  AutomationInput,
  AutomationPatch,
  AutomationSchedule,
} from '../../shared/records/automation';

const MAX_SCHEDULES = 20;
const LONGEST_REASON = 200;
/** A rule that waits for its turn tries once a minute. */
const JUST_NOW_MS = 5 * 60_000;

/** A moment as the author's own clock shows it. */
export interface LocalTime {
  /** YYYY-MM-DD. */
  readonly day: string;
  /** Counted from midnight. */
  readonly minute: number;
  readonly at: string;
}

export const localTimeOf = (now: Date): LocalTime => ({
  day: [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('-'),
  minute: now.getHours() * 60 + now.getMinutes(),
  at: now.toISOString(),
});

const dueMinute = ({ hour, minute }: Pick<AutomationSchedule, 'hour' | 'minute'>) =>
  hour * 60 + minute;
const isPast = (schedule: Pick<AutomationSchedule, 'hour' | 'minute'>, now: LocalTime) =>
  now.minute > dueMinute(schedule);

/** Whoever sets a time that has gone by means tomorrow. */
const firstSkip = (input: AutomationInput, now: LocalTime) => (isPast(input, now) ? now.day : null);

const isWithin = (value: number, highest: number) =>
  Number.isInteger(value) && value >= 0 && value <= highest;

/** The settings of a rule, tidy; fails with what is wrong with them. */
export function checkedInput(input: AutomationInput): AutomationInput {
  const name = String(input.name ?? '').trim();
  const instruction = String(input.instruction ?? '').trim();
  if (name.length < 1 || name.length > 40) throw new Error('任务名称需要 1-40 个字');
  if (instruction.length < 1 || instruction.length > 8000) throw new Error('指令需要 1-8000 个字');
  if (!isWithin(input.hour, 23) || !isWithin(input.minute, 59)) throw new Error('触发时间无效');
  const { projectId, conversationId, hour, minute } = input;
  return { name, projectId, conversationId, instruction, hour, minute };
}

export function addSchedule(
  schedules: readonly AutomationSchedule[],
  input: AutomationInput,
  now: LocalTime,
): readonly [AutomationSchedule, ...AutomationSchedule[]] {
  if (schedules.length >= MAX_SCHEDULES) {
    throw new Error(`最多创建 ${MAX_SCHEDULES} 条自动化规则`);
  }
  const schedule: AutomationSchedule = {
    id: randomUUID(),
    ...input,
    enabled: true,
    disabledReason: null,
    disabledAt: null,
    lastFiredOn: null,
    lastAttemptOn: null,
    lastSkippedOn: firstSkip(input, now),
    lastRunId: null,
    createdAt: now.at,
    updatedAt: now.at,
  };
  return [schedule, ...schedules];
}

export function changedSchedule(
  schedule: AutomationSchedule,
  { enabled, ...settings }: AutomationPatch,
  now: LocalTime,
): AutomationSchedule {
  const given = Object.fromEntries(
    Object.entries(settings).filter(([, value]) => value !== undefined),
  );
  const input = checkedInput({ ...schedule, ...given });
  const isMoved = dueMinute(input) !== dueMinute(schedule);
  const changed = {
    ...schedule,
    ...input,
    // Whether it waits in vain shows from now on.
    lastAttemptOn: null,
    // A new time counts as that of a new rule.
    ...(isMoved && { lastSkippedOn: firstSkip(input, now) }),
    updatedAt: now.at,
  };
  if (enabled === undefined) return changed;
  if (!enabled) return { ...changed, enabled: false };
  return {
    ...changed,
    enabled: true,
    disabledReason: null,
    disabledAt: null,
    lastSkippedOn: isPast(changed, now) ? now.day : changed.lastSkippedOn,
  };
}

export const disabledSchedule = (
  schedule: AutomationSchedule,
  reason: string,
  now: LocalTime,
): AutomationSchedule => ({
  ...schedule,
  enabled: false,
  disabledReason: reason.slice(0, LONGEST_REASON),
  disabledAt: now.at,
  updatedAt: now.at,
});

/** What went by while the workbench was closed is not made up for. */
export const skipsAtLaunch = (
  schedules: readonly AutomationSchedule[],
  now: LocalTime,
): readonly AutomationSchedule[] =>
  schedules.map((schedule) => {
    const isDone = schedule.lastFiredOn === now.day || schedule.lastSkippedOn === now.day;
    return schedule.enabled && !isDone && isPast(schedule, now)
      ? { ...schedule, lastSkippedOn: now.day }
      : schedule;
  });

/** What a rule is to do now: run, nothing, or give up after a day on which it never got its turn. */
export function dueStep(schedule: AutomationSchedule, now: LocalTime): 'fire' | 'give up' | 'wait' {
  const { enabled, lastAttemptOn, lastFiredOn, lastSkippedOn, updatedAt } = schedule;
  if (!enabled) return 'wait';
  const hasMissedDay =
    lastAttemptOn !== null &&
    lastAttemptOn < now.day &&
    // Else the machine slept at the end of that day, or the workbench was closed.
    Date.parse(now.at) - Date.parse(updatedAt) < JUST_NOW_MS &&
    (lastFiredOn === null || lastFiredOn < lastAttemptOn);
  if (hasMissedDay) return 'give up';
  const isDone = lastSkippedOn === now.day || lastFiredOn === now.day;
  return isDone || now.minute < dueMinute(schedule) ? 'wait' : 'fire';
}
