import { beforeEach, expect, test, vi } from 'vitest';
import type { CreditLedgerEntry, CreditRunEntry } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';
import { formatAmount, noteOf, readOn, sourceOf, UNREAD_LEDGER } from './ledger';

const entry = (id: string, change: Partial<CreditLedgerEntry> = {}): CreditLedgerEntry => ({
  id,
  createdAt: `2026-03-0${id}T08:00:00Z`,
  title: '每日签到',
  description: '',
  amount: 20,
  balanceAfter: 100,
  category: 'daily_checkin',
  ...change,
});
const run = (id: string): CreditRunEntry => ({
  runId: id,
  startedAt: `2026-03-0${id}T12:00:00Z`,
  chargedPoints: 5,
  userMessage: '继续',
  userMessageTruncated: false,
  messageSource: 'manual',
});

beforeEach(() => {
  vi.restoreAllMocks();
});

test('merges entries and runs, newest first, and asks each list only while it has more', async () => {
  const entries = vi.spyOn(bridge, 'listCreditLedger').mockResolvedValue({
    items: [entry('5'), entry('3'), entry('4', { category: 'conversation' })],
    hasMore: false,
  });
  const runs = vi
    .spyOn(bridge, 'listCreditRuns')
    .mockResolvedValueOnce({ items: [run('4')], hasMore: true })
    .mockResolvedValueOnce({ items: [run('4'), run('2')], hasMore: false });
  const first = await readOn(UNREAD_LEDGER, 'all');
  const second = await readOn(first, 'all');
  expect(second.rows.map(({ key }) => key)).toEqual(['ledger:5', 'run:4', 'ledger:3', 'run:2']);
  expect(second).toMatchObject({ page: 2, hasMoreEntries: false, hasMoreRuns: false });
  expect(entries.mock.calls).toEqual([[1, 20, 'all', 'non_run']]);
  expect(runs.mock.calls).toEqual([
    [1, 20],
    [2, 20],
  ]);

  await readOn(UNREAD_LEDGER, 'income');
  expect(runs).toHaveBeenCalledTimes(2);
});

test('shows nothing that is older than charges which have not come yet', async () => {
  const days = (from: number) => [from, from - 1, from - 2].map(String);
  vi.spyOn(bridge, 'listCreditLedger').mockResolvedValue({
    items: [...days(9), ...days(6)].map((day) => entry(day)),
    hasMore: false,
  });
  vi.spyOn(bridge, 'listCreditRuns')
    .mockResolvedValueOnce({ items: [run('9'), run('8')], hasMore: true })
    .mockResolvedValueOnce({ items: [run('7'), run('6')], hasMore: false });
  const first = await readOn(UNREAD_LEDGER, 'all');
  expect(first.rows.map(({ key }) => key)).toEqual(['run:9', 'ledger:9', 'run:8']);
  const second = await readOn(first, 'all');
  expect(second.rows.slice(0, 3)).toEqual(first.rows);
  expect(second.rows).toHaveLength(10);
});

test.each([
  [12345, '+12,345'],
  [-18, '−18'],
  [0, '0'],
])('writes an amount of %d', (amount, text) => {
  expect(formatAmount(amount)).toBe(text);
});

test.each<[Partial<CreditLedgerEntry>, RegExp]>([
  [{ category: 'signup_bonus', expiresAt: '2025-01-05T09:07:00' }, /^2025\/01\/05 09:07 到期$/],
  [{ category: 'activity_bonus', neverExpires: true }, /^永久有效$/],
  [{ category: 'invitation_bonus' }, /^到期时间未记录$/],
  [{ category: 'expiration', expiresAt: '2025-01-05T09:07:00' }, /到期$/],
  [{ category: 'detection', description: '3 段', neverExpires: true }, /^3 段$/],
])('explains an entry %j', (change, note) => {
  expect(noteOf(entry('1', change))).toMatch(note);
});

test('tells where a message came from', () => {
  const sources = ['manual', null, 'subagent', 'auto-follow-up'] as const;
  expect(sources.map((messageSource) => sourceOf({ messageSource }))).toEqual([
    '',
    '',
    '子 Agent · 原始触发消息',
    '自动续发',
  ]);
});
