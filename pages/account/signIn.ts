import { messageOf } from '../../shared/messageOf';
import { oneAnswer } from '../../shared/oneAnswer';
import type { AccountUser, DesktopAuthState, LoginMethod } from '../../shared/records/account';
import { loginMethodBits } from './loginMethods';
import { serviceAddress } from './serviceRequest';
import {
  accountRequest,
  beginAnotherSignIn,
  currentAuthState,
  currentSession,
  publishAuthState,
  replaceSession,
  restoreSession,
  sameSignIn,
} from './session';
import { withJson } from './sessionRequest';

const LOGOUT_TIMEOUT_MS = 10_000;
/** About as long as the service waits, by this machine's clock: that may be hours off the service's own. */
const SIGN_IN_MS = 10 * 60_000;

const toBase64Url = (bytes: Uint8Array): string =>
  btoa(String.fromCharCode(...bytes))
    .replaceAll('+', '-')
    .replaceAll('/', '_')
    .replace(/=+$/, '');

const randomText = () => toBase64Url(crypto.getRandomValues(new Uint8Array(32)));

const digestOf = async (text: string) =>
  toBase64Url(
    new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))),
  );

const postJson = <Answer>(path: string, body: object) =>
  accountRequest<Answer>(path, withJson('POST', body));

/** The sign-in page for a method: only path and query are the service's to say. */
export function signInAddress(authorizeUrl: string, base: string, method: LoginMethod): string {
  const { pathname, searchParams } = new URL(authorizeUrl, base);
  searchParams.set('method', method);
  searchParams.set('login_methods', String(1 | loginMethodBits()));
  return `${base}${pathname}?${searchParams}`;
}

/** Opens the sign-in page in the system's browser; the way back comes through a link of ours. */
export async function startDesktopAuthLogin(
  method: LoginMethod = 'phone',
): Promise<DesktopAuthState> {
  await restoreSession();
  const isCurrent = beginAnotherSignIn();
  const state = randomText();
  const codeVerifier = randomText();
  const { authorizeUrl } = await postJson<{ readonly authorizeUrl: string }>(
    '/api/desktop-auth/start',
    { state, codeChallenge: await digestOf(codeVerifier) },
  );
  if (!isCurrent()) return currentAuthState();
  const expiresAt = new Date(Date.now() + SIGN_IN_MS).toISOString();
  await replaceSession({ pending: { state, codeVerifier, expiresAt } });
  if (!isCurrent()) return currentAuthState();
  publishAuthState({ status: 'signing-in' });
  const host = window.inkloomAccountHost;
  const base = host?.authorizationBaseUrl || serviceAddress();
  try {
    await host?.openAccountLogin(signInAddress(authorizeUrl, base, method));
  } catch (error) {
    // Nobody can end a sign-in whose page never opened.
    if (isCurrent() && currentSession().pending?.state === state) {
      await replaceSession({});
      publishAuthState({ status: 'signed-out' });
    }
    throw error;
  }
  return currentAuthState();
}

/** Ends the sign-in that a link brings back. The same link may come twice; it is redeemed once. */
export const handleAccountCallback = (url: string): Promise<DesktopAuthState> =>
  oneAnswer(url, () => exchangeAuthCallback(url));

/** Whether it comes in time is the service's to say. */
function codeOf({ protocol, host, pathname, searchParams }: URL): string {
  const code = searchParams.get('code');
  const isCallback = protocol === 'inkloom:' && host === 'auth' && pathname === '/callback';
  if (!isCallback || !code) {
    throw new Error('登录回调无效或已过期，请重新登录');
  }
  return code;
}

async function exchangeAuthCallback(link: string): Promise<DesktopAuthState> {
  await restoreSession();
  const { pending } = currentSession();
  if (!pending) return currentAuthState();
  const isCurrent = sameSignIn();
  try {
    const url = new URL(link);
    const state = url.searchParams.get('state');
    // Any page can open a link of ours; only the one that was waited for counts.
    if (state !== pending.state) return currentAuthState();
    const answer = await postJson<{
      readonly token: string;
      readonly expiresAt: string;
      readonly user: AccountUser;
    }>('/api/desktop-auth/exchange', {
      code: codeOf(url),
      state,
      codeVerifier: pending.codeVerifier,
    });
    if (!isCurrent()) return currentAuthState();
    const { token, expiresAt, user } = answer;
    if (!token || !expiresAt || !user?.id) throw new Error('账号服务的回答不完整，请重新登录');
    await replaceSession({ token, expiresAt, user }, Date.now());
    if (!isCurrent()) return currentAuthState();
    return publishAuthState({ status: 'signed-in', expiresAt, user });
  } catch (error) {
    if (!isCurrent()) return currentAuthState();
    await replaceSession({}).catch(() => {});
    return publishAuthState({ status: 'error', error: messageOf(error) || '桌面端登录失败' });
  }
}

export async function signOutDesktopAuth(): Promise<DesktopAuthState> {
  await restoreSession();
  beginAnotherSignIn();
  const { token } = currentSession();
  await replaceSession({});
  const state = publishAuthState({ status: 'signed-out' });
  if (token) void logOut(token);
  return state;
}

/** The author is signed out here whatever the service says. */
async function logOut(token: string): Promise<void> {
  await fetch(`${serviceAddress()}/api/desktop-auth/logout`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(LOGOUT_TIMEOUT_MS),
  }).catch(() => {});
}
