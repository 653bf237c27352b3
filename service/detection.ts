import { Hono } from 'hono';
import { textOf } from '../shared/jsonValues';
import type { DetectResult } from '../shared/records/account';
import { rateText } from './aiTraces';
import { charge } from './ledger';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { requireSession, type SignedIn } from './sessions';
import type { Store } from './store';

const CHARS_PER_POINT = 1000;

export const detectRoutes = (store: Store) =>
  new Hono<SignedIn>().post('/', requireSession(store), async (c) => {
    const text = textOf((await readRecord(c)).text);
    if (!text) throw refuse(422, '请先输入要检测的文本。');
    const rating = rateText(text);
    const chargedPoints = Math.ceil(rating.charCount / CHARS_PER_POINT);
    charge(c.var.account, chargedPoints, {
      category: 'detection',
      title: 'AI 痕迹检测',
      description: `${rating.charCount} 字`,
    });
    store.save();
    return c.json({ ...rating, chargedPoints } satisfies DetectResult);
  });
