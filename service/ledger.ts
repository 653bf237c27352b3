import { randomUUID } from 'node:crypto';
import { sumOf } from '../shared/numbers';
import type { CreditBalance, CreditLedgerEntry } from '../shared/records/credits';
import type { Account, ServiceRun } from './store';

const TOKENS_PER_POINT = 10_000;
const POINTS_PER_IMAGE = 10;
/** On an author's own machine credits only count; running out of them stops nobody. */
const REFILL_POINTS = 1000;

const balanceOf = ({ ledger }: Account) => ledger.at(-1)?.balanceAfter ?? 0;

/** What a run costs by what it has used until now. */
export const pointsOf = ({ tokens, images }: ServiceRun) =>
  Math.ceil(tokens / TOKENS_PER_POINT) + images * POINTS_PER_IMAGE;

function book(
  account: Account,
  entry: Pick<CreditLedgerEntry, 'amount' | 'category' | 'title' | 'description'>,
): void {
  account.ledger.push({
    id: randomUUID(),
    createdAt: new Date().toISOString(),
    balanceAfter: balanceOf(account) + entry.amount,
    neverExpires: true,
    ...entry,
  });
}

export const grantPoints = (
  account: Account,
  amount: number,
  category: string,
  title: string,
): void => book(account, { amount, category, title, description: '' });

export function charge(
  account: Account,
  points: number,
  entry: Pick<CreditLedgerEntry, 'category' | 'title' | 'description'>,
): void {
  if (points === 0) return;
  while (balanceOf(account) < points) {
    grantPoints(account, REFILL_POINTS, 'activity_bonus', '本机服务自动补充');
  }
  book(account, { amount: -points, ...entry });
}

/** Books what a run has used since the last time. */
export function chargeRun(account: Account, run: ServiceRun): void {
  const points = pointsOf(run) - run.chargedPoints;
  const hasImages = run.images > 0;
  charge(account, points, {
    category: hasImages ? 'image_generation' : 'conversation',
    title: hasImages ? '生成图片' : '写作助手',
    description: run.userMessage?.slice(0, 40) ?? '',
  });
  run.chargedPoints += points;
}

export function creditBalance(account: Account): CreditBalance {
  const balance = balanceOf(account);
  const reserved = sumOf(account.runs, (run) => pointsOf(run) - run.chargedPoints);
  return { balance, reserved, available: Math.max(0, balance - reserved) };
}
