import { Hono } from 'hono';
import type { CreditLedgerEntry, CreditRunEntry } from '../shared/records/credits';
import { creditBalance } from './ledger';
import { requireSession, type SignedIn } from './sessions';
import { isRunCharge, type ServiceRun, type Store } from './store';

const toRunEntry = (run: ServiceRun): CreditRunEntry => ({
  runId: run.runId,
  startedAt: run.startedAt,
  chargedPoints: run.chargedPoints,
  userMessage: run.userMessage,
  userMessageTruncated: run.userMessageTruncated,
  messageSource: run.messageSource,
});

/** What a run at work has used is reserved until it closes. */
const isCharged = (run: ServiceRun) => run.chargedPoints > 0;

/** The asked page of a list that is kept oldest first. */
function newestPage<T>(entries: readonly T[], query: Readonly<Record<string, string>>) {
  const size = Math.min(100, Math.max(1, Number(query.pageSize) || 20));
  const start = (Math.max(1, Number(query.page) || 1) - 1) * size;
  return {
    items: entries.toReversed().slice(start, start + size),
    hasMore: entries.length > start + size,
  };
}

const isAsked =
  ({ filter, scope }: Readonly<Record<string, string>>) =>
  (entry: CreditLedgerEntry) =>
    (filter !== 'income' || entry.amount > 0) &&
    (filter !== 'expense' || entry.amount < 0) &&
    (scope !== 'non_run' || !isRunCharge(entry));

export const creditRoutes = (store: Store) =>
  new Hono<SignedIn>()
    .use(requireSession(store))
    .get('/balance', (c) => c.json(creditBalance(c.var.account)))
    .get('/ledger', (c) =>
      c.json(newestPage(c.var.account.ledger.filter(isAsked(c.req.query())), c.req.query())),
    )
    .get('/runs', (c) =>
      c.json(newestPage(c.var.account.runs.filter(isCharged).map(toRunEntry), c.req.query())),
    );
