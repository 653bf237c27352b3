import { authChannels } from '../../bridge/channels/account';
import type { DesktopAuthState } from '../../shared/records/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import { type DesktopAiAccess, RUN_TOKEN_PREFIX } from '../../shared/records/aiAccess';
import { ACCOUNT_BASE_URL, AI_BASE_URL } from '../addresses';
import { pushToAll } from '../channels';
import { localAiBridge } from '../relay/localAiBridge';
import { readAccountSecrets, saveAccountSecrets } from './accountSecrets';
import { callFrontendAccount, registerAccountHost } from './frontendAccountHost';
import {
  clearLegacyAccountSession,
  readBundledAccountSession,
  readLegacyAccountSession,
} from './olderSessions';
import { acceptPublishedState, isSameIdentity } from './publishedState';

const CLOSE_TIMEOUT_MS = 10_000;

type StateChangeHandler = (state: DesktopAuthState) => unknown;

/** The host's copy. The session itself never leaves the account client in the pages. */
let currentState: DesktopAuthState = { status: 'signed-out' };
let accountEpoch = 0;
let changeHandler: StateChangeHandler = () => {};
let markPublished = () => {};
const firstPublished = new Promise<void>((resolve) => {
  markPublished = resolve;
});

export async function getDesktopAuthState(): Promise<DesktopAuthState> {
  return currentState;
}

/**
 * The state that the author left at the last start reaches the host only after the pages have
 * loaded. Whoever acts by itself at the start waits for it here, but not for ever.
 */
export async function firstDesktopAuthState(patienceMs = 10_000): Promise<DesktopAuthState> {
  await Promise.race([
    firstPublished,
    new Promise((resolve) => setTimeout(resolve, patienceMs).unref()),
  ]);
  return currentState;
}

/** Called at every change of who is signed in; a later handler takes the place of an earlier one. */
export function setDesktopAuthStateChangeHandler(handler: StateChangeHandler): void {
  changeHandler = handler;
}

async function tellChangeHandler(state: DesktopAuthState): Promise<void> {
  try {
    await changeHandler(state);
  } catch (error) {
    console.error('Failed to handle desktop auth state change:', error);
  }
}

function publishState(published: unknown): void {
  const state = acceptPublishedState(published, Date.now());
  const isSame = isSameIdentity(currentState, state);
  currentState = state;
  markPublished();
  if (!isSame) {
    accountEpoch += 1;
    localAiBridge.revokeAll();
    void tellChangeHandler(state);
  }
  pushToAll(authChannels.onDesktopAuthStateChange, state);
}

export const initializeFrontendAccountHost = (): void =>
  registerAccountHost({
    publishAccountState: publishState,
    readAccountSecrets,
    saveAccountSecrets,
    readLegacyAccountSession,
    clearLegacyAccountSession,
    readBundledAccountSession,
  });

const isGrantFor = (runId: string, grant: DesktopAiAccess | undefined): grant is DesktopAiAccess =>
  grant?.authMode === 'run-token' &&
  grant.runId === runId &&
  typeof grant.token === 'string' &&
  grant.token.startsWith(RUN_TOKEN_PREFIX);

/**
 * Gets leave for one turn of a run to use the service's models. The agent sees only the address of
 * the local relay and a token for it.
 */
export async function createDesktopAiAccess(
  ...args: Parameters<AccountOperations['createDesktopAiAccess']>
): Promise<DesktopAiAccess & { readonly baseUrl: string }> {
  const [runId] = args;
  if (currentState.status !== 'signed-in') throw new Error('请先登录账号');
  const epoch = accountEpoch;
  const isCurrentSession = () => accountEpoch === epoch;
  const grant = await callFrontendAccount('createDesktopAiAccess', ...args);
  if (!isGrantFor(runId, grant)) throw new Error('任务授权无效');
  if (!isCurrentSession()) throw new Error('登录状态已变化，请重新发送任务');
  const local = await localAiBridge.registerRun({
    runId,
    upstreamToken: grant.token,
    upstreamBaseUrl: AI_BASE_URL,
    authMode: 'run-token',
    isCurrentSession,
    onComplete: () => closeRun(runId, grant.token),
  });
  return { ...grant, ...local };
}

async function closeRun(runId: string, token: string): Promise<void> {
  const response = await fetch(`${ACCOUNT_BASE_URL}/api/ai/runs/complete`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ runId }),
    redirect: 'error',
    signal: AbortSignal.timeout(CLOSE_TIMEOUT_MS),
  });
  await response.body?.cancel();
  if (!response.ok) throw new Error('服务端尚未关闭任务');
}
