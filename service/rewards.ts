import { Hono } from 'hono';
import type { FirstRewardClaim } from '../shared/records/credits';
import { grantPoints } from './ledger';
import { requireSession, type SignedIn } from './sessions';
import type { Store } from './store';

const FIRST_REWARD = { points: 200, category: 'first_reward', title: '首次登录工作台' };

export const firstRewardRoutes = (store: Store) =>
  new Hono<SignedIn>().post('/', requireSession(store), (c) => {
    const { account } = c.var;
    const { points, category, title } = FIRST_REWARD;
    const granted = !account.ledger.some((entry) => entry.category === category);
    if (granted) {
      grantPoints(account, points, category, title);
      store.save();
    }
    return c.json({ granted, points: granted ? points : 0 } satisfies FirstRewardClaim);
  });
