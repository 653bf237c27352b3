import { Hono } from 'hono';
import type { FirstRewardClaim, RewardTask, RewardTaskList } from '../shared/records/credits';
import { CHECKIN_CATEGORY } from './dailyCheckin';
import { validFriendsOf } from './invitations';
import { grantPoints } from './ledger';
import { requireSession, type SignedIn } from './sessions';
import type { Account, Store } from './store';

const FIRST_REWARD = { points: 200, category: 'first_reward', title: '首次登录工作台' };

/** Whether the ledger holds a reward already: each is granted once, under a category of its own. */
const hasEarned = ({ ledger }: Account, category: string): boolean =>
  ledger.some((entry) => entry.category === category);

export const firstRewardRoutes = (store: Store) =>
  new Hono<SignedIn>().post('/', requireSession(store), (c) => {
    const { account } = c.var;
    const { points, category, title } = FIRST_REWARD;
    const granted = !hasEarned(account, category);
    if (granted) {
      grantPoints(account, points, category, title);
      store.save();
    }
    return c.json({ granted, points: granted ? points : 0 } satisfies FirstRewardClaim);
  });

const POINTS_TO_SPEND = 500;

const checkinsOf = ({ ledger }: Account): number =>
  ledger.filter(({ category }) => category === CHECKIN_CATEGORY).length;

type TaskRule = Omit<RewardTask, 'status' | 'progress'> & {
  /** What counts, and how much of it earns the reward; without one the task is done elsewhere. */
  readonly count?: (account: Account, store: Store) => number;
  readonly target?: number;
  readonly status?: (account: Account, isPractice: boolean) => RewardTask['status'];
};

export const SIGNED_WORK = 'signed_work';

const rules: readonly TaskRule[] = [
  {
    key: 'desktop_login',
    group: 'starter',
    title: '登录客户端',
    description: '在客户端登录，并用写作助手写起来。',
    points: 200,
    action: 'download',
    cta: '刷新进度',
    count: ({ ledger }: Account): number =>
      ledger.reduce((total, { amount }) => total - Math.min(0, amount), 0),
    target: POINTS_TO_SPEND,
  },
  {
    key: 'wecom_join',
    group: 'starter',
    title: '加入企业微信群',
    description: '扫码进群，打开群里的领取链接。',
    points: 100,
    action: 'wecom',
    cta: '去加入',
    // A service of one's own has no group.
    status: (_, isPractice) => (isPractice ? 'available' : 'disabled'),
  },
  {
    key: 'first_run',
    group: 'starter',
    title: '和写作助手聊一次',
    description: '发出第一条消息，让写作助手完成一次任务。',
    points: 50,
    action: 'download',
    cta: '刷新进度',
    count: ({ runs }) => runs.filter(({ chargedPoints }) => chargedPoints > 0).length,
    target: 1,
  },
  {
    key: SIGNED_WORK,
    group: 'advanced',
    title: '登记签约作品',
    description: '作品签约后，在打开的页面里登记一下。',
    points: 300,
    action: 'signing',
    cta: '去登记',
  },
  {
    key: 'checkin_week',
    group: 'advanced',
    title: '签到七天',
    description: '累计签到七天，不必连续。',
    points: 100,
    action: 'download',
    cta: '刷新进度',
    count: checkinsOf,
    target: 7,
  },
  {
    key: 'checkin_month',
    group: 'advanced',
    title: '签到三十天',
    description: '完成「签到七天」后解锁。',
    points: 500,
    action: 'download',
    cta: '刷新进度',
    count: checkinsOf,
    target: 30,
    status: (account) => (hasEarned(account, 'checkin_week') ? 'available' : 'locked'),
  },
  {
    key: 'invite_friend',
    group: 'invite',
    title: '邀请好友',
    description: '好友注册并用起写作助手后，计入进度。',
    points: 300,
    action: 'invite',
    cta: '去邀请',
    count: (account, store) => validFriendsOf(store, account),
    target: 5,
    status: (_, isPractice) => (isPractice ? 'available' : 'disabled'),
  },
];

export function grantTask(account: Account, key: string): void {
  const rule = rules.find((candidate) => candidate.key === key);
  if (rule && !hasEarned(account, key)) grantPoints(account, rule.points, key, rule.title);
}

/** The tasks as they stand. What has been reached since the last time is granted at once. */
function readTasks(store: Store, account: Account, isPractice: boolean): readonly RewardTask[] {
  return rules.map(({ count, target = 0, status, ...task }) => {
    const current = count?.(account, store);
    if (current !== undefined && current >= target) grantTask(account, task.key);
    if (hasEarned(account, task.key)) return { ...task, status: 'claimed' };
    return {
      ...task,
      status: status?.(account, isPractice) ?? 'available',
      ...(current !== undefined && { progress: { current, target } }),
    };
  });
}

/** Who has read the tasks last, for the page that opens from there without knowing who comes. */
export interface LastReader {
  account?: Account;
}

export const rewardRoutes = (store: Store, lastReader: LastReader, isPractice: boolean) =>
  new Hono<SignedIn>().get('/tasks', requireSession(store), (c) => {
    const { account } = c.var;
    lastReader.account = account;
    const known = account.ledger.length;
    const tasks = readTasks(store, account, isPractice);
    if (account.ledger.length > known) store.save();
    return c.json({
      tasks,
      desktop: { fromWeb: false, unlockedTarget: POINTS_TO_SPEND },
    } satisfies RewardTaskList);
  });
