import { isRecord } from '../../shared/jsonValues';
import type { DesktopAuthState } from '../../shared/records/account';

const MAX_TEXT = 1000;

const shortText = (value: unknown) => String(value).slice(0, MAX_TEXT);

function signedIn(state: Readonly<Record<string, unknown>>, now: number): DesktopAuthState {
  const { expiresAt, user } = state;
  const isValid =
    isRecord(user) &&
    /^[\da-f-]{36}$/i.test(String(user.id)) &&
    typeof expiresAt === 'string' &&
    Date.parse(expiresAt) > now;
  if (!isValid) throw new Error('账号身份无效');
  const { id, createdAt, nickname, avatarUrl, phone, email } = user as never;
  return {
    status: 'signed-in',
    expiresAt,
    user: { id, createdAt, nickname, avatarUrl, phone, email },
  };
}

/** What the host keeps of a state that the account page publishes. */
export function acceptPublishedState(state: unknown, now: number): DesktopAuthState {
  if (!isRecord(state)) throw new Error('账号状态无效');
  switch (state.status) {
    case 'signed-in':
      return signedIn(state, now);
    case 'error':
      return { status: 'error', error: shortText(state.error) };
    case 'signed-out':
      return state.reason
        ? { status: 'signed-out', reason: shortText(state.reason) }
        : { status: 'signed-out' };
    case 'loading':
    case 'signing-in':
      return { status: state.status };
    default:
      throw new Error('账号状态无效');
  }
}

/** A renewed session or an edited profile leaves the author who they are. */
export const isSameIdentity = (before: DesktopAuthState, after: DesktopAuthState): boolean =>
  before.status === after.status &&
  (before.status !== 'signed-in' ||
    after.status !== 'signed-in' ||
    before.user.id === after.user.id);
