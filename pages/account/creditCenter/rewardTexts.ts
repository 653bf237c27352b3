import { grouped } from '../../../shared/numbers';
import type { RewardTask, RewardTaskList } from '../../../shared/records/credits';

/** These stand above the others, until all of them have paid out. */
const FEATURED_TASK_KEYS = ['desktop_login', 'wecom_join'];

const REWARD_TASK_GROUPS = [
  { key: 'starter', title: '新手任务' },
  { key: 'advanced', title: '进阶任务' },
  { key: 'invite', title: '邀请好友' },
  { key: 'activity', title: '限时活动' },
] as const;

const REWARD_TASK_STATUS_LABELS: Readonly<Record<string, string>> = {
  claimed: '已到账',
  available: '进行中',
  progress: '进行中',
  locked: '待解锁',
  disabled: '暂未开放',
};

export const statusLabel = ({ status }: RewardTask): string =>
  REWARD_TASK_STATUS_LABELS[status] ?? '';

const isOffered = ({ status }: RewardTask) => status !== 'disabled';

export function featuredTasks(tasks: readonly RewardTask[]): readonly RewardTask[] {
  const featured = FEATURED_TASK_KEYS.flatMap((key) =>
    tasks.filter((task) => task.key === key && isOffered(task)),
  );
  return featured.some(({ status }) => status !== 'claimed') ? featured : [];
}

export const groupedTasks = (tasks: readonly RewardTask[]) =>
  REWARD_TASK_GROUPS.map((group) => {
    const own = tasks.filter(
      (task) =>
        task.group === group.key && isOffered(task) && !FEATURED_TASK_KEYS.includes(task.key),
    );
    return {
      ...group,
      tasks: own,
      claimed: own.filter(({ status }) => status === 'claimed').length,
    };
  }).filter((group) => group.tasks.length > 0);

/** What a featured task is about, under its title. */
export function featuredNote({ key }: RewardTask, { desktop }: RewardTaskList): string {
  if (key === 'wecom_join') {
    return '加入企业微信群，第一时间获取产品动态和算力福利活动，还能和作者直接交流创作经验、反馈需求。';
  }
  return desktop.fromWeb
    ? '安装 PC 版，生成更快更稳；支持更强的 Agent 能力，长文创作、批量处理和复杂任务都更顺手。'
    : `本机登录自动计入活动，累计消耗 ${grouped(desktop.unlockedTarget)} 算力即可到账。`;
}

export const percentOf = ({ current, target }: NonNullable<RewardTask['progress']>): number =>
  Math.min(100, Math.round((current / target) * 100));
