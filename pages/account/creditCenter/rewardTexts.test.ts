import { expect, test } from 'vitest';
import type { RewardTask } from '../../../shared/records/credits';
import { featuredTasks, groupedTasks, percentOf } from './rewardTexts';

const task = (
  key: string,
  status: RewardTask['status'],
  group: RewardTask['group'] = 'starter',
): RewardTask => ({
  key,
  status,
  group,
  title: key,
  description: '',
  points: 10,
  action: 'download',
  cta: '去完成',
});

const keysOf = (tasks: readonly RewardTask[]) => tasks.map(({ key }) => key);

test('shows the large cards in their order until all of them are claimed', () => {
  const wecom = task('wecom_join', 'available');
  expect(keysOf(featuredTasks([wecom, task('desktop_login', 'claimed')]))).toEqual([
    'desktop_login',
    'wecom_join',
  ]);
  const allClaimed = [task('wecom_join', 'claimed'), task('desktop_login', 'claimed')];
  expect(featuredTasks(allClaimed)).toEqual([]);
  expect(groupedTasks(allClaimed)).toEqual([]);
  expect(featuredTasks([task('wecom_join', 'disabled')])).toEqual([]);
});

test('groups the other tasks and leaves out what is not on offer', () => {
  const groups = groupedTasks([
    task('invite_friend', 'available', 'invite'),
    task('a', 'claimed'),
    task('b', 'locked'),
    task('c', 'disabled', 'activity'),
  ]);
  expect(groups.map(({ title, tasks, claimed }) => [title, claimed, keysOf(tasks)])).toEqual([
    ['新手任务', 1, ['a', 'b']],
    ['邀请好友', 0, ['invite_friend']],
  ]);
});

test('a bar is never fuller than full', () => {
  expect(percentOf({ current: 150, target: 100 })).toBe(100);
});
