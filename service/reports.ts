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

/** Takes usage events and keeps nothing of them but their ids, to know a repeated one. */
export function analyticsRoutes() {
  const seen = new Set<unknown>();
  return new Hono().post('/events', async (c) => {
    const ids = listOf((await readRecord(c)).events)
      .filter(isRecord)
      .map(({ eventId }) => eventId);
    const accepted = ids.filter((id) => !seen.has(id) && seen.add(id)).length;
    return c.json({ accepted, duplicated: ids.length - accepted });
  });
}
