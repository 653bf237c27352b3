import { describe, expect, test } from 'vitest';
import type { AutomationSchedule } from '../../shared/records/automation';
import {
  addSchedule,
  changedSchedule,
  checkedInput,
  dueStep,
  localTimeOf,
  skipsAtLaunch,
} from './scheduleRules';

const at = (time: string) => localTimeOf(new Date(`2026-03-05T${time}:00`));
const input = {
  name: ' 每日一章 ',
  projectId: 'p',
  conversationId: 'c',
  instruction: '写今天的一章',
  hour: 9,
  minute: 0,
};
const madeAt = (time: string) => addSchedule([], checkedInput(input), at(time))[0];

test.each([
  [{ name: ' ' }, '任务名称需要 1-40 个字'],
  [{ name: '长'.repeat(41) }, '任务名称需要 1-40 个字'],
  [{ instruction: '' }, '指令需要 1-8000 个字'],
  [{ hour: 24 }, '触发时间无效'],
  [{ minute: 1.5 }, '触发时间无效'],
])('%j is refused', (change, reason) => {
  expect(() => checkedInput({ ...input, ...change })).toThrow(reason);
});

test('there are at most twenty rules', () => {
  const many = Array.from({ length: 20 }, () => madeAt('08:00'));
  expect(() => addSchedule(many, input, at('08:00'))).toThrow('最多创建 20 条自动化规则');
});

describe('a rule for nine o’clock', () => {
  const yesterday = '2026-03-04';
  test.each<[string, Partial<AutomationSchedule>, string, string]>([
    ['runs at its minute', {}, '09:00', 'fire'],
    ['runs after a late look', {}, '23:10', 'fire'],
    ['waits before', {}, '08:59', 'wait'],
    ['runs once a day', { lastFiredOn: '2026-03-05' }, '09:01', 'wait'],
    ['stands still when it is off', { enabled: false }, '09:00', 'wait'],
    [
      'goes on after a day that it ran',
      { lastAttemptOn: yesterday, lastFiredOn: yesterday },
      '09:00',
      'fire',
    ],
    [
      'gives up after a day in vain',
      { lastAttemptOn: yesterday, updatedAt: new Date(`${yesterday}T23:59:00`).toISOString() },
      '00:00',
      'give up',
    ],
    ['goes on after a night asleep', { lastAttemptOn: yesterday }, '09:00', 'fire'],
  ])('%s', (_what, change, time, step) => {
    expect(dueStep({ ...madeAt('08:00'), ...change }, at(time))).toBe(step);
  });

  test('made after its time begins tomorrow, made at its minute today', () => {
    expect(dueStep(madeAt('10:00'), at('10:01'))).toBe('wait');
    expect(dueStep(madeAt('09:00'), at('09:01'))).toBe('fire');
  });

  test('whose time went by before the start is not made up for', () => {
    const [late] = skipsAtLaunch([madeAt('08:00')], at('09:30'));
    expect(late && dueStep(late, at('09:31'))).toBe('wait');
    const [due] = skipsAtLaunch([madeAt('08:00')], at('09:00'));
    expect(due && dueStep(due, at('09:00'))).toBe('fire');
  });

  test.each<[string, string, string, Partial<AutomationSchedule>, string]>([
    ['gone by runs tomorrow', '08:00', '00:00', {}, 'wait'],
    ['ahead runs today, though the old one had gone by', '10:00', '22:00', {}, 'fire'],
    ['ahead does not run twice a day', '08:00', '22:00', { lastFiredOn: '2026-03-05' }, 'wait'],
    [
      'ahead begins anew after a day in vain',
      '08:00',
      '22:00',
      { lastAttemptOn: yesterday },
      'fire',
    ],
  ])('that is moved to a time %s', (_what, made, time, change, step) => {
    const [hour = 0, minute = 0] = time.split(':').map(Number);
    const moved = changedSchedule({ ...madeAt(made), ...change }, { hour, minute }, at('11:00'));
    expect(dueStep(moved, at('22:00'))).toBe(step);
  });

  test('that is given other words after a night asleep still runs', () => {
    const given = { ...madeAt('08:00'), lastAttemptOn: yesterday };
    const reworded = changedSchedule(given, { instruction: '写两章' }, at('08:59'));
    expect(dueStep(reworded, at('09:00'))).toBe('fire');
  });

  test('that was switched off keeps no reason of its own, and on again it begins anew', () => {
    const given = {
      ...madeAt('08:00'),
      enabled: false,
      disabledReason: '未登录',
      lastAttemptOn: yesterday,
    };
    const on = changedSchedule(given, { enabled: true }, at('08:30'));
    expect(on).toMatchObject({ enabled: true, disabledReason: null, lastAttemptOn: null });
    expect(dueStep(on, at('09:00'))).toBe('fire');
    expect(dueStep(changedSchedule(given, { enabled: true }, at('10:00')), at('10:01'))).toBe(
      'wait',
    );
  });
});
