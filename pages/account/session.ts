import { isRecord } from '../../shared/jsonValues';
import { oneAnswer } from '../../shared/oneAnswer';
import type { AccountUser, DesktopAuthState } from '../../shared/records/account';
import { AccountServiceError, requestService, type ServiceRequest } from './serviceRequest';
import { type AccountSession, loadSession, saveSession } from './storedSession';

const SESSION_ENDED = '登录状态已失效，请重新登录';
const MAX_BUNDLED_LENGTH = 64 * 1024;
/** A slow service must not keep an author waiting who is signed in already. */
const PATIENCE_MS = 3000;
/** The service prolongs a session when it is asked, and a window may stay open for longer than one lasts. */
const CHECK_EVERY_MS = 24 * 60 * 60_000;

let session: AccountSession = {};
let state: DesktopAuthState = { status: 'signed-out' };
/** Raised whenever who is signed in may change: an answer from before no longer counts. */
let generation = 0;
/** When the service has last confirmed this session; 0 if not since the pages started. */
let checkedAt = 0;
let restoring: Promise<void> | undefined;
const listeners = new Set<(state: DesktopAuthState) => void>();

export const currentSession = (): AccountSession => session;
export const currentAuthState = (): DesktopAuthState => state;

/** A test that holds until another sign-in, a sign-out or the end of the session. */
export function sameSignIn(): () => boolean {
  const now = generation;
  return () => generation === now;
}

export function beginAnotherSignIn(): () => boolean {
  generation += 1;
  return sameSignIn();
}

export function replaceSession(next: AccountSession, confirmedAt = 0): Promise<void> {
  session = next;
  checkedAt = confirmedAt;
  return saveSession(next);
}

const tellHost = (): void => {
  window.inkloomAccountHost?.publishAccountState(state).catch(console.error);
};

export function publishAuthState(next: DesktopAuthState): DesktopAuthState {
  state = next;
  // The first thing that the pages do for an author is to ask the host for what is theirs.
  tellHost();
  for (const listener of listeners) listener(next);
  return next;
}

export function onDesktopAuthStateChange(listener: (state: DesktopAuthState) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Reads the session that the author left; everything else waits for it. */
export function restoreSession(): Promise<void> {
  restoring ??= restore().catch(console.error);
  return restoring;
}

async function restore(): Promise<void> {
  const stored = await loadSession();
  if (stored) {
    session = stored;
    return;
  }
  await importBundledSession().catch(() => {});
  if (session.token) return;
  const legacy = await window.inkloomAccountHost?.readLegacyAccountSession().catch(() => null);
  if (!isRecord(legacy)) return;
  await replaceSession(legacy);
  await window.inkloomAccountHost?.clearLegacyAccountSession();
}

/** The pages that came with the program may hold a session: it counts once the service knows it. */
async function importBundledSession(): Promise<void> {
  const text = await window.inkloomAccountHost?.readBundledAccountSession();
  if (!text || text.length > MAX_BUNDLED_LENGTH) return;
  const { token } = JSON.parse(text);
  if (typeof token !== 'string' || !token) return;
  const { user, expiresAt } = await readMe(token);
  const isGood = user?.id && Date.parse(expiresAt) > Date.now() && !session.token;
  if (!isGood) return;
  await replaceSession({ token, user, expiresAt }, Date.now());
  state = { status: 'signed-in', user, expiresAt };
}

interface Me {
  readonly user: AccountUser;
  readonly expiresAt: string;
}

const readMe = (token: string) => accountRequest<Me>('/api/desktop-auth/me', { token });

const isValid = ({ token, expiresAt }: AccountSession) =>
  Boolean(token && expiresAt && Date.parse(expiresAt) > Date.now());

const isExpired = (expiresAt: string) => Date.parse(expiresAt) <= Date.now();

/** Who is signed in, after the service has been asked once since the start, and then once a day. */
export async function getDesktopAuthState(): Promise<DesktopAuthState> {
  await restoreSession();
  const wasValid = isValid(session);
  // A clock may also have been set back.
  if (wasValid && Math.abs(Date.now() - checkedAt) > CHECK_EVERY_MS) {
    const asking = oneAnswer(refreshDesktopSession, refreshDesktopSession);
    await Promise.race([asking, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
  }
  const { user, expiresAt, pending } = session;
  if (isValid(session) && user && expiresAt) {
    state = { status: 'signed-in', user, expiresAt };
  } else if (!wasValid) {
    if (session.token) await replaceSession(pending ? { pending } : {}).catch(() => {});
    const status = pending && !isExpired(pending.expiresAt) ? 'signing-in' : 'signed-out';
    // An error stays until the next try. The reason of a sign-out is told once: it opens a dialog.
    if (state.status !== 'error') state = { status };
  }
  tellHost();
  return state;
}

async function refreshDesktopSession(): Promise<void> {
  const { token } = session;
  if (!token) return;
  try {
    const { user, expiresAt } = await readMe(token);
    // Anything on the way may answer in the service's place: that must not sign the author out.
    if (!user?.id || !expiresAt || session.token !== token) return;
    await replaceSession({ ...session, user, expiresAt }, Date.now());
  } catch {
    // Without the service the author stays who they were; the next question asks it again.
  }
}

/** Ends a session that the service no longer knows. */
async function expireAccountSession(reason: string): Promise<void> {
  beginAnotherSignIn();
  const saving = replaceSession({}).catch(() => {});
  publishAuthState({ status: 'signed-out', reason });
  await saving;
}

/** One request to the account service; a refusal of the session's own token ends the session. */
export async function accountRequest<Answer = unknown>(
  path: string,
  request: ServiceRequest = {},
): Promise<Answer> {
  try {
    return (await requestService(path, request)) as Answer;
  } catch (error) {
    const isRefused = error instanceof AccountServiceError && error.status === 401;
    if (isRefused && request.token && request.token === session.token) {
      await expireAccountSession(error.isExplained ? error.message : SESSION_ENDED);
    }
    throw error;
  }
}

export async function requireSessionToken(): Promise<string> {
  const { status } = await getDesktopAuthState();
  if (status !== 'signed-in' || !session.token) {
    throw new AccountServiceError('请先登录账号', 401);
  }
  return session.token;
}

export async function applyAccountUser(user: AccountUser): Promise<AccountUser> {
  // Someone else may have signed in while the service answered.
  if (session.user?.id !== user.id) return user;
  await replaceSession({ ...session, user }, checkedAt);
  const current = await getDesktopAuthState();
  if (current.status === 'signed-in') publishAuthState({ ...current, user });
  return user;
}
