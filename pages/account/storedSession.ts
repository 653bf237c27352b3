import { isRecord, parseJson } from '../../shared/jsonValues';
import type { AccountSecrets, AccountUser } from '../../shared/records/account';

const KEY = 'inkloom.account.session.v1';

/** A sign-in that the author has begun in the browser. */
export interface PendingSignIn {
  readonly state: string;
  readonly codeVerifier: string;
  readonly expiresAt: string;
}

export interface AccountSession {
  readonly token?: string;
  readonly expiresAt?: string;
  readonly user?: AccountUser;
  readonly pending?: PendingSignIn;
}

type StoredPending = Omit<PendingSignIn, 'codeVerifier'> & Partial<PendingSignIn>;
type StoredSession = Omit<AccountSession, 'pending'> & { readonly pending?: StoredPending };

const secretsOf = ({ token, expiresAt, user, pending }: StoredSession): AccountSecrets => ({
  ...(token && { token, expiresAt, user }),
  codeVerifier: pending?.codeVerifier,
});

/** What the host holds already; it is told only of changes. */
let saved: AccountSecrets = {};

/** Page storage keeps what anyone may read, the host the rest. Without a host that rest is lost. */
export async function saveSession(session: AccountSession): Promise<void> {
  const { token: _, pending, ...open } = session;
  const record: StoredSession = {
    ...open,
    ...(pending && { pending: { state: pending.state, expiresAt: pending.expiresAt } }),
  };
  localStorage.setItem(KEY, JSON.stringify(record));
  const secrets = secretsOf(session);
  if (JSON.stringify(secrets) === JSON.stringify(saved)) return;
  saved = secrets;
  await window.inkloomAccountHost?.saveAccountSecrets(secrets);
}

function readRecord(): StoredSession | undefined {
  const text = localStorage.getItem(KEY);
  if (text === null) return undefined;
  const record = parseJson(text);
  return isRecord(record) ? record : {};
}

/** The session as it was left; none when there has never been one in these pages. */
export async function loadSession(): Promise<AccountSession | undefined> {
  const record = readRecord();
  saved = (await window.inkloomAccountHost?.readAccountSecrets().catch(() => ({}))) ?? {};
  const { expiresAt, user } = saved;
  if (!record && !expiresAt) return undefined;
  const plain = secretsOf(record ?? {});
  const { token = saved.token, codeVerifier = saved.codeVerifier } = plain;
  const { pending, ...rest } = record ?? {};
  const session: AccountSession = {
    ...rest,
    ...(expiresAt && { expiresAt, user }),
    ...(token && { token }),
    ...(pending && codeVerifier && { pending: { ...pending, codeVerifier } }),
  };
  // An earlier version kept the secrets in the open.
  if (plain.token || plain.codeVerifier) await saveSession(session).catch(() => {});
  return session;
}
