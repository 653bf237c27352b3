import { Hono } from 'hono';
import { textOf } from '../shared/jsonValues';
import type { AccountUser } from '../shared/records/account';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { requireSession, type SignedIn } from './sessions';
import type { Store } from './store';

const MAX_NICKNAME = 24;
const MAX_AVATAR_BYTES = 1024 * 1024;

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
      const { nickname, avatarPreset } = await readRecord(c);
      const name = textOf(nickname);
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
      const { key, value = null } = await readRecord(c);
      if (typeof key !== 'string' || !key) throw refuse(422, '缺少设置名称。');
      const preference = { key, value, updatedAt: new Date().toISOString() };
      c.var.account.preferences[key] = preference;
      store.save();
      return c.json(preference);
    });
}
