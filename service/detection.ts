import { Hono } from 'hono';
import {
  DETECT_MAX_CHARS,
  DETECT_MIN_CHARS,
  DETECT_POINTS_PER_SEGMENT,
} from '../shared/detectSegments';
import { textOf } from '../shared/jsonValues';
import type { DetectResult } from '../shared/records/account';
import { rateText } from './aiTraces';
import { charge } from './ledger';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { requireSession, type SignedIn } from './sessions';
import type { Store } from './store';

export const detectRoutes = (store: Store) =>
  new Hono<SignedIn>().post('/', requireSession(store), async (c) => {
    const text = textOf((await readRecord(c)).text);
    if (!text) throw refuse(422, '请先输入要检测的文本。');
    if (text.length < DETECT_MIN_CHARS) {
      throw refuse(422, `至少 ${DETECT_MIN_CHARS} 字才能检测。`);
    }
    if (text.length > DETECT_MAX_CHARS) {
      throw refuse(422, `一次最多检测 ${DETECT_MAX_CHARS} 字，请分批提交。`);
    }
    const rating = rateText(text);
    const chargedPoints = rating.segmentCount * DETECT_POINTS_PER_SEGMENT;
    charge(c.var.account, chargedPoints, {
      category: 'detection',
      title: 'AI 痕迹检测',
      description: `${rating.charCount} 字`,
    });
    store.save();
    return c.json({ ...rating, chargedPoints } satisfies DetectResult);
  });
