import type { CreditLedgerEntry } from '../shared/records/credits';
import { completeInvitation } from './invitations';
import { accountOf } from './sessions';
import type { ServiceRun, Store } from './store';

const HOUR_MS = 3_600_000;
type SampleRun = Pick<ServiceRun, 'userMessage' | 'userMessageTruncated' | 'messageSource'>;

const inDays = (days: number) => new Date(Date.now() + days * 24 * HOUR_MS).toISOString();

const entries: readonly Omit<CreditLedgerEntry, 'id' | 'createdAt' | 'balanceAfter'>[] = [
  {
    title: '好友注册奖励',
    description: '',
    amount: 300,
    category: 'invitation_bonus',
    expiresAt: inDays(90),
  },
  {
    title: '新春写作活动',
    description: '',
    amount: 500,
    category: 'activity_bonus',
    neverExpires: true,
  },
  { title: '旧活动赠送', description: '', amount: 50, category: 'activity_bonus' },
  {
    title: '算力到期',
    description: '',
    amount: -150,
    category: 'expiration',
    expiresAt: inDays(-1),
  },
  { title: '文本检测', description: '3 段', amount: -60, category: 'detection' },
  { title: '额度核对', description: '', amount: 0, category: 'adjustment' },
  { title: '写作助手', description: '', amount: -18, category: 'conversation' },
];

const LONG_MESSAGE = '把渡口那一段重写一遍，别让闻苇解释规矩，结尾留个钩子。'.repeat(6);

const runs: readonly SampleRun[] = [
  { userMessage: '先给我三种开头。', userMessageTruncated: false, messageSource: 'manual' },
  { userMessage: LONG_MESSAGE, userMessageTruncated: true, messageSource: 'manual' },
  {
    userMessage: '把父亲出现过的地方列出来',
    userMessageTruncated: false,
    messageSource: 'subagent',
  },
  { userMessage: '继续', userMessageTruncated: false, messageSource: 'auto-follow-up' },
  { userMessage: null, userMessageTruncated: false, messageSource: 'subagent' },
];

const FRIENDS = ['林间', '写到天亮', '老渡口', '卖伞人'];
const ROUNDS = 9;

/** Fills the author's account with entries, runs and friends of every kind, three pages of each. */
export function fillWithSamples(store: Store): void {
  const account = accountOf(store, '');
  let balanceAfter = account.ledger.at(-1)?.balanceAfter ?? 0;
  let time = Date.now() - ROUNDS * (entries.length + runs.length) * HOUR_MS;
  const nextTime = () => {
    time += HOUR_MS;
    return new Date(time).toISOString();
  };
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const entry of entries) {
      balanceAfter += entry.amount;
      const id = `sample-${account.ledger.length}`;
      account.ledger.push({ ...entry, id, createdAt: nextTime(), balanceAfter });
    }
    for (const run of runs) {
      const runId = `sample-${account.runs.length}`;
      const charged = { tokens: 180_000, images: 0, chargedPoints: 18 };
      account.runs.push({ ...run, ...charged, runId, startedAt: nextTime() });
    }
  }
  FRIENDS.forEach((name, index) => {
    const friend = accountOf(store, name);
    friend.invitation ??= {
      inviterId: account.user.id,
      boundAt: nextTime(),
      isCompleted: false,
    };
    if (index > 0) completeInvitation(store, friend);
  });
  store.save();
}
