import { Hono } from 'hono';
import type { DailyCheckinClaim, DailyCheckinStatus } from '../shared/records/credits';
import { creditBalance, grantPoints } from './ledger';
import { refuse } from './refusal';
import { requireSession, type SignedIn } from './sessions';
import type { Account, Store } from './store';

export const CHECKIN_CATEGORY = 'daily_checkin';
const CHECKIN_POINTS = 20;

/** A day begins at midnight in China, wherever the author's computer is. */
const chinaDay = (time: Date | string): string =>
  new Date(new Date(time).getTime() + 8 * 3_600_000).toISOString().slice(0, 10);

function checkinStatus({ ledger }: Account): DailyCheckinStatus {
  const checkinDate = chinaDay(new Date());
  const claimed = ledger.findLast(({ category }) => category === CHECKIN_CATEGORY);
  return claimed && chinaDay(claimed.createdAt) === checkinDate
    ? { checkinDate, checkedIn: true, points: claimed.amount }
    : { checkinDate, checkedIn: false, points: CHECKIN_POINTS };
}

export const dailyCheckinRoutes = (store: Store) =>
  new Hono<SignedIn>()
    .use(requireSession(store))
    .get('/', (c) => c.json(checkinStatus(c.var.account)))
    .post('/', (c) => {
      const { account } = c.var;
      const { checkinDate, checkedIn, points } = checkinStatus(account);
      if (checkedIn) throw refuse(409, '今天已经签到过了，明天再来。');
      grantPoints(account, points, CHECKIN_CATEGORY, '每日签到');
      store.save();
      return c.json({
        checkinDate,
        points,
        ...creditBalance(account),
      } satisfies DailyCheckinClaim);
    });
