import { expect, test } from 'vitest';
import {
  cleanInviteCode,
  fillShareText,
  milestoneProgress,
  recordLabel,
  refusalText,
} from './invitationTexts';

test.each([
  ['ab-12 cd34xyz', 'AB12CD34'],
  [' AB12-CD34', 'AB12CD34'],
  ['邀请码：ab1', 'AB1'],
])('makes a code of %j', (typed, code) => {
  expect(cleanInviteCode(typed)).toBe(code);
});

test('fills every place of a share text, whatever the link holds', () => {
  const status = { inviteLink: 'https://a.cn/$&', signupBonus: 1200 };
  expect(fillShareText('{{link}} {{signupBonus}} {{link}}', status)).toBe(
    'https://a.cn/$& 1200 https://a.cn/$&',
  );
});

test('counts on to the first milestone that is not achieved', () => {
  const milestones = [
    { threshold: 5, points: 800, achieved: false },
    { threshold: 10, points: 2000, achieved: false },
  ];
  const campaign = { enabled: true, cap: 10 };
  const progress = { validCount: 3 };
  const { placeOf, ...onTheWay } = milestoneProgress({ milestones, campaign, progress });
  expect(onTheWay).toMatchObject({ unlocked: 0, goal: 5, needed: 2 });
  expect(placeOf(3)).toBe('30%');
  const done = milestones.map((milestone) => ({ ...milestone, achieved: true }));
  expect(milestoneProgress({ milestones: done, campaign, progress })).toMatchObject({
    unlocked: 2,
    next: undefined,
    needed: 0,
  });
});

test('says what a refusal means, and passes other words on', () => {
  expect(refusalText('invite_code_self')).toBe('不能填写自己的邀请码');
  expect(refusalText('账号服务请求失败（500）')).toBe('账号服务请求失败（500）');
  const friend = { maskedName: '林**', boundAt: '' };
  expect(recordLabel({ ...friend, status: 'valid', points: 300 })).toBe('已到账 +300');
  expect(recordLabel({ ...friend, status: 'odd' as 'invalid' })).toBe('已失效');
});
