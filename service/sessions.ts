import { createHash, randomBytes, randomUUID } from 'node:crypto';
import type { Context } from 'hono';
import { createMiddleware } from 'hono/factory';
import { grantPoints } from './ledger';
import type { Account, Store } from './store';

const SESSION_DAYS = 30;
const SIGN_UP_POINTS = 1000;

export const digestOf = (token: string): string => createHash('sha256').update(token).digest('hex');

export const bearerToken = (c: Context): string =>
  c.req.header('Authorization')?.replace(/^Bearer\s+/i, '') ?? '';

const sessionEnd = () => new Date(Date.now() + SESSION_DAYS * 86_400_000).toISOString();

/** The account of that name; it opens when there is none yet. */
export const accountOf = (store: Store, name: string): Account =>
  store.state.accounts.find((account) => account.name === name) ?? openAccount(store, name);

function openAccount({ state }: Store, name: string): Account {
  const account: Account = {
    name,
    user: {
      id: randomUUID(),
      createdAt: new Date().toISOString(),
      nickname: name || '本机作者',
      avatarUrl: null,
      phone: null,
      email: null,
    },
    preferences: {},
    ledger: [],
    runs: [],
    reports: {},
  };
  grantPoints(account, SIGN_UP_POINTS, 'signup_bonus', '新用户赠送');
  state.accounts.push(account);
  return account;
}

/** Signs in, and answers the only copy of the session's token. */
export function openSession(store: Store, accountName: string) {
  const account = accountOf(store, accountName);
  const token = `iks_${randomBytes(32).toString('hex')}`;
  const session = { digest: digestOf(token), userId: account.user.id, expiresAt: sessionEnd() };
  const now = new Date().toISOString();
  store.state.sessions = [
    ...store.state.sessions.filter(({ expiresAt }) => expiresAt > now),
    session,
  ];
  store.save();
  return { token, expiresAt: session.expiresAt, user: account.user };
}

const findSession = ({ state }: Store, token: string) => {
  const digest = digestOf(token);
  const session = state.sessions.find((candidate) => candidate.digest === digest);
  return session && Date.parse(session.expiresAt) > Date.now() ? session : undefined;
};

export function renewSession(store: Store, token: string): string | undefined {
  const session = findSession(store, token);
  if (!session) return undefined;
  session.expiresAt = sessionEnd();
  store.save();
  return session.expiresAt;
}

export function closeSession(store: Store, token: string): void {
  const digest = digestOf(token);
  store.state.sessions = store.state.sessions.filter((session) => session.digest !== digest);
  store.save();
}

export interface SignedIn {
  Variables: { account: Account };
}

/** Lets only signed-in authors through. Nothing but a missing session is ever answered with 401. */
export const requireSession = (store: Store) =>
  createMiddleware<SignedIn>(async (c, next) => {
    const session = findSession(store, bearerToken(c));
    const account = store.state.accounts.find(({ user }) => user.id === session?.userId);
    if (!account) return c.json({ error: '登录状态已失效，请重新登录' }, 401);
    c.set('account', account);
    return next();
  });
