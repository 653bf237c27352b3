import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hono } from 'hono';
import { isRecord, listOf, textOf } from '../shared/jsonValues';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { requireSession, type SignedIn } from './sessions';
import type { Store } from './store';

const MAX_REPORT_BYTES = 20 * 1024 * 1024;

/** Keeps what an author sends about a failed run. */
export const reportRoutes = (store: Store, folder: string) =>
  new Hono<SignedIn>().post('/', requireSession(store), async (c) => {
    const text = await c.req.text();
    if (Buffer.byteLength(text) > MAX_REPORT_BYTES) throw refuse(413, '诊断信息超过 20MB。');
    const report: unknown = JSON.parse(text);
    const runId = textOf(isRecord(report) ? report.runId : undefined);
    if (!runId) throw refuse(422, '诊断信息缺少任务编号。');
    const { reports } = c.var.account;
    const known = reports[runId];
    if (known) return c.json({ ...known, alreadySubmitted: true });
    const receipt = {
      feedbackId: randomUUID(),
      submittedAt: new Date().toISOString(),
      alreadySubmitted: false,
    };
    mkdirSync(join(folder, 'reports'), { recursive: true });
    writeFileSync(join(folder, 'reports', `${receipt.feedbackId}.json`), text, { mode: 0o600 });
    reports[runId] = receipt;
    store.save();
    return c.json(receipt);
  });

/** More than a workbench sends again after a crash. */
const MAX_KNOWN_EVENTS = 5000;
/** Whoever asks has no session, and may be any page: what is kept of it stays small. */
const MAX_ID_LENGTH = 64;

/** Takes usage events and keeps nothing of them but their ids, to know a repeated one. */
export const analyticsRoutes = (store: Store) =>
  new Hono().post('/events', async (c) => {
    const { state } = store;
    const known = new Set(state.eventIds);
    const ids = listOf((await readRecord(c)).events)
      .map((event) => textOf(isRecord(event) ? event.eventId : undefined))
      .filter((id): id is string => id !== undefined && id.length <= MAX_ID_LENGTH);
    const fresh = [...new Set(ids)].filter((id) => !known.has(id));
    if (fresh.length > 0) {
      state.eventIds = [...known, ...fresh].slice(-MAX_KNOWN_EVENTS);
      store.save();
    }
    return c.json({ accepted: fresh.length, duplicated: ids.length - fresh.length });
  });
