import { createHash, randomBytes } from 'node:crypto';
import { Hono } from 'hono';
import { textOf } from '../shared/jsonValues';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import {
  bearerToken,
  closeSession,
  openSession,
  renewSession,
  requireSession,
  type SignedIn,
} from './sessions';
import type { Store } from './store';

const ATTEMPT_MS = 10 * 60_000;

/** The form of 32 random bytes or a digest, written as base64url. */
const KEY = /^[\w-]{43}$/;

interface Attempt {
  readonly codeChallenge: string;
  readonly expiresAt: number;
  /** What the workbench must bring back, once the author has said yes. */
  readonly code?: string;
  readonly account?: string;
}

/** The sign-ins under way. They last minutes, so nothing of them is stored. */
export function openSignInDesk() {
  const attempts = new Map<string, Attempt>();
  const current = (state: string) => {
    const attempt = attempts.get(state);
    return attempt && attempt.expiresAt > Date.now() ? attempt : undefined;
  };
  return {
    start: (state: string, codeChallenge: string) => {
      for (const known of attempts.keys()) if (!current(known)) attempts.delete(known);
      const expiresAt = Date.now() + ATTEMPT_MS;
      attempts.set(state, { codeChallenge, expiresAt });
      return new Date(expiresAt).toISOString();
    },
    isOpen: (state: string) => current(state) !== undefined,
    latest: () => [...attempts.keys()].at(-1),
    /** Answers the link that takes the author back into the workbench. */
    approve: (state: string, account = ''): string => {
      const attempt = current(state);
      if (!attempt) throw refuse(410, '这次登录已过期，请回到工作台重新点击登录。');
      const code = randomBytes(24).toString('base64url');
      attempts.set(state, { ...attempt, code, account });
      return `inkloom://auth/callback?${new URLSearchParams({ code, state })}`;
    },
    /** Answers the account's name; a code serves once, whether or not it was right. */
    redeem: (state: string, code: string, codeVerifier: string): string => {
      const attempt = current(state);
      if (!attempt?.code) throw refuse(410, '登录凭证无效或已过期，请重新登录。');
      attempts.delete(state);
      const challenge = createHash('sha256').update(codeVerifier).digest('base64url');
      if (attempt.code !== code || attempt.codeChallenge !== challenge) {
        throw refuse(403, '登录凭证不匹配，请重新登录。');
      }
      return attempt.account ?? '';
    },
  };
}

export type SignInDesk = ReturnType<typeof openSignInDesk>;

export const signInRoutes = (
  store: Store,
  desk: SignInDesk,
  { address, key }: { readonly address: string; readonly key?: string },
) =>
  new Hono<SignedIn>()
    .post('/start', async (c) => {
      if (key && c.req.header('X-Inkloom-Key') !== key) {
        throw refuse(403, '只能从本机的工作台开始登录。');
      }
      const { state, codeChallenge } = await readRecord(c);
      if (!KEY.test(String(state)) || !KEY.test(String(codeChallenge))) {
        throw refuse(422, '登录请求格式无效。');
      }
      const expiresAt = desk.start(String(state), String(codeChallenge));
      return c.json({ authorizeUrl: `${address}/desktop-auth?state=${state}`, expiresAt });
    })
    .post('/exchange', async (c) => {
      const { state, code, codeVerifier } = await readRecord(c);
      const account = desk.redeem(
        textOf(state) ?? '',
        textOf(code) ?? '',
        textOf(codeVerifier) ?? '',
      );
      return c.json(openSession(store, account));
    })
    .get('/me', requireSession(store), (c) =>
      c.json({ user: c.var.account.user, expiresAt: renewSession(store, bearerToken(c)) }),
    )
    .post('/logout', (c) => {
      closeSession(store, bearerToken(c));
      return c.body(null, 204);
    });
