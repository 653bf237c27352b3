import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hono } from 'hono';
import { isRecord, listOf, textOf } from '../shared/jsonValues';
import type { AccountUser, DetectResult, FeatureRelease } from '../shared/records/account';
import { requireSession, type SignedIn } from './accounts';
import { rateText } from './aiTraces';
import { charge } from './ledger';
import { refuse } from './refusal';
import type { Store } from './store';

const MAX_NICKNAME = 24;
const MAX_AVATAR_BYTES = 1024 * 1024;
const MAX_REPORT_BYTES = 20 * 1024 * 1024;
const CHARS_PER_POINT = 1000;

export function accountRoutes(store: Store) {
  const change = (c: { var: SignedIn['Variables'] }, patch: Partial<AccountUser>) => {
    const { account } = c.var;
    account.user = { ...account.user, ...patch };
    store.save();
    return { user: account.user };
  };
  return new Hono<SignedIn>()
    .use(requireSession(store))
    .patch('/profile', async (c) => {
      const body: unknown = await c.req.json();
      const { nickname, avatarPreset } = isRecord(body) ? body : {};
      const name = textOf(nickname)?.trim();
      if (!name || name.length > MAX_NICKNAME) throw refuse(422, '昵称长度需为 1-24 个字符');
      if (avatarPreset === undefined) return c.json(change(c, { nickname: name }));
      if (!/^[\w-]+$/.test(String(avatarPreset))) throw refuse(422, '没有这个头像。');
      // The pages bring the pictures with them, so the address counts from the page.
      const avatarUrl = `./avatars/preset/${avatarPreset}.png`;
      return c.json(change(c, { nickname: name, avatarUrl }));
    })
    .post('/avatar', async (c) => {
      const { avatar } = await c.req.parseBody();
      if (!(avatar instanceof File) || !/^image\/(jpeg|png|webp)$/.test(avatar.type)) {
        throw refuse(422, '请选择 JPG、PNG 或 WebP 图片');
      }
      if (avatar.size > MAX_AVATAR_BYTES) throw refuse(413, '头像文件过大。');
      const content = Buffer.from(await avatar.arrayBuffer()).toString('base64');
      return c.json(change(c, { avatarUrl: `data:${avatar.type};base64,${content}` }));
    })
    .delete('/avatar', (c) => c.json(change(c, { avatarUrl: null })))
    .get('/preferences', (c) => {
      const key = c.req.query('key') ?? '';
      return c.json(c.var.account.preferences[key] ?? { key, value: null, updatedAt: null });
    })
    .put('/preferences', async (c) => {
      const body: unknown = await c.req.json();
      const { key, value = null } = isRecord(body) ? body : {};
      if (typeof key !== 'string' || !key) throw refuse(422, '缺少设置名称。');
      const preference = { key, value, updatedAt: new Date().toISOString() };
      c.var.account.preferences[key] = preference;
      store.save();
      return c.json(preference);
    });
}

/** What has been released is told by the maker; a service of one's own has nothing to tell. */
const releases: readonly FeatureRelease[] = [];

export const releaseRoutes = (store: Store) =>
  new Hono<SignedIn>().get('/', requireSession(store), (c) => c.json({ releases }));

export const detectRoutes = (store: Store) =>
  new Hono<SignedIn>().post('/', requireSession(store), async (c) => {
    const body: unknown = await c.req.json();
    const text = textOf(isRecord(body) ? body.text : undefined);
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
    const body: unknown = await c.req.json();
    const ids = listOf(isRecord(body) ? body.events : undefined)
      .filter(isRecord)
      .map(({ eventId }) => eventId);
    const accepted = ids.filter((id) => !seen.has(id) && seen.add(id)).length;
    return c.json({ accepted, duplicated: ids.length - accepted });
  });
}
