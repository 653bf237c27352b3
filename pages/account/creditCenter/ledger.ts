import { grouped, twoDigits } from '../../../shared/numbers';
import type { CreditLedgerEntry, CreditRunEntry } from '../../../shared/records/credits';
import { bridge } from '../../bridge/bridge';

export type LedgerFilter = 'all' | 'income' | 'expense';

export type LedgerRow =
  | { readonly kind: 'ledger'; readonly key: string; readonly entry: CreditLedgerEntry }
  | { readonly kind: 'run'; readonly key: string; readonly entry: CreditRunEntry };

export const timeOf = (row: LedgerRow): string =>
  row.kind === 'run' ? row.entry.startedAt : row.entry.createdAt;

const momentOf = (row: LedgerRow) => Date.parse(timeOf(row));

export const amountOf = (row: LedgerRow): number =>
  row.kind === 'run' ? -row.entry.chargedPoints : row.entry.amount;

/** What has been read of the two lists that make up the account book. */
export interface Ledger {
  readonly rows: readonly LedgerRow[];
  /** Older than what the other list has told so far: its rows would come in above them. */
  readonly heldBack: readonly LedgerRow[];
  readonly page: number;
  readonly hasMoreEntries: boolean;
  readonly hasMoreRuns: boolean;
}

export const UNREAD_LEDGER: Ledger = {
  rows: [],
  heldBack: [],
  page: 0,
  hasMoreEntries: true,
  hasMoreRuns: true,
};

const PAGE_SIZE = 20;
const NOTHING_ASKED = { items: [], hasMore: false };

/** Their charges come with the runs. */
const RUN_CHARGES: ReadonlySet<string> = new Set(['conversation', 'image_generation']);

/** Reads on where the last page ended. Each list is asked only as long as it has more. */
export async function readOn(read: Ledger, filter: LedgerFilter): Promise<Ledger> {
  const page = read.page + 1;
  const [entries, runs] = await Promise.all([
    read.hasMoreEntries
      ? bridge.listCreditLedger(page, PAGE_SIZE, filter, 'non_run')
      : NOTHING_ASKED,
    read.hasMoreRuns && filter !== 'income'
      ? bridge.listCreditRuns(page, PAGE_SIZE)
      : NOTHING_ASKED,
  ]);
  const booked = entries.items
    .filter(({ category }) => !RUN_CHARGES.has(category))
    .map((entry): LedgerRow => ({ kind: 'ledger', key: `ledger:${entry.id}`, entry }));
  const charged = runs.items.map(
    (entry): LedgerRow => ({ kind: 'run', key: `run:${entry.runId}`, entry }),
  );
  // What was booked meanwhile moves the pages on, and the last rows come again.
  const rows = [
    ...new Map(
      [...read.rows, ...read.heldBack, ...booked, ...charged].map((row) => [row.key, row]),
    ).values(),
  ].sort((a, b) => momentOf(b) - momentOf(a));
  const ends = [entries.hasMore ? booked : [], runs.hasMore ? charged : []].flatMap((list) =>
    list.length > 0 ? Math.min(...list.map(momentOf)) : [],
  );
  const bothTo = Math.max(Number.NEGATIVE_INFINITY, ...ends);
  return {
    rows: rows.filter((row) => momentOf(row) >= bothTo),
    heldBack: rows.filter((row) => momentOf(row) < bothTo),
    page,
    hasMoreEntries: entries.hasMore,
    hasMoreRuns: runs.hasMore,
  };
}

export function formatLedgerTime(iso: string): string {
  const time = new Date(iso);
  const day = [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())];
  return `${day.join('/')} ${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

export function formatAmount(amount: number): string {
  const sign = amount > 0 ? '+' : amount < 0 ? '−' : '';
  return sign + grouped(Math.abs(amount));
}

const BONUSES: ReadonlySet<string> = new Set([
  'signup_bonus',
  'invitation_bonus',
  'activity_bonus',
]);

/** The line under an entry's title: until when the credits hold, or what they were for. */
export function noteOf({ category, description, expiresAt, neverExpires }: CreditLedgerEntry) {
  const isBonus = BONUSES.has(category);
  if (expiresAt && (isBonus || category === 'expiration')) {
    return `${formatLedgerTime(expiresAt)} 到期`;
  }
  if (isBonus) return neverExpires ? '永久有效' : '到期时间未记录';
  return description;
}

/** Where a run's message came from; nothing for one that the author wrote. */
export function sourceOf({ messageSource }: Pick<CreditRunEntry, 'messageSource'>): string {
  if (!messageSource || messageSource === 'manual') return '';
  if (messageSource === 'subagent') return '子 Agent · 原始触发消息';
  return messageSource === 'auto-follow-up' ? '自动续发' : '用户消息';
}
