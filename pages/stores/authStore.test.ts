import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { AccountUser, DesktopAuthState } from '../../shared/records/account';

const account = vi.hoisted(() => ({
  getDesktopAuthState: vi.fn(),
  startDesktopAuthLogin: vi.fn(),
  signOutDesktopAuth: vi.fn(),
  claimFirstReward: vi.fn(),
  getCreditBalance: vi.fn(async () => ({})),
  analyticsTrack: vi.fn(async () => {}),
  onDesktopAuthStateChange: vi.fn(),
}));
vi.mock('../bridge/bridge', () => ({ bridge: account }));

const signedIn = {
  status: 'signed-in',
  expiresAt: '2999-01-01T00:00:00.000Z',
  user: { id: 'a' } as AccountUser,
} as const;

/** A page that has just loaded, with the ways in which the outside reaches its store. */
async function loadPage() {
  vi.resetModules();
  const page = Object.assign(new EventTarget(), { visibilityState: 'visible' });
  vi.stubGlobal('window', page);
  vi.stubGlobal('document', page);
  const { useAuthStore } = await import('./authStore');
  const { useToastStore } = await import('./toastStore');
  useAuthStore.getState().initialize();
  await vi.advanceTimersByTimeAsync(0);
  const push = account.onDesktopAuthStateChange.mock.calls[0]?.[0] as (s: DesktopAuthState) => void;
  return { page, push, store: useAuthStore.getState, useToastStore };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  account.getDesktopAuthState.mockResolvedValue({ status: 'signed-out' });
  account.signOutDesktopAuth.mockResolvedValue({ status: 'signed-out' });
  account.claimFirstReward.mockResolvedValue({ granted: true, points: 200 });
});

describe('the question to sign in', () => {
  test('comes with a reason, goes with the sign-in, and stands otherwise', async () => {
    const { push, store } = await loadPage();
    const prompt = () => [store().loginPromptOpen, store().loginPromptMessage];
    push({ status: 'signed-out' });
    expect(prompt()).toEqual([false, expect.stringContaining('需要登录')]);
    push({ status: 'signed-out', reason: '账号已停用' });
    expect(prompt()).toEqual([true, '账号已停用']);
    push({ status: 'error', error: '断网' });
    expect(prompt()).toEqual([true, '账号已停用']);
    push(signedIn);
    expect(prompt()).toEqual([false, expect.stringContaining('需要登录')]);
  });

  test('comes where an account is needed, once the service has said no', async () => {
    const { store } = await loadPage();
    expect(await store().ensureSignedIn('请先登录后再发送消息。')).toBe(false);
    expect(store()).toMatchObject({
      loginPromptOpen: true,
      loginPromptMessage: '请先登录后再发送消息。',
    });
    account.getDesktopAuthState.mockResolvedValue(signedIn);
    expect(await store().ensureSignedIn()).toBe(true);
    expect(store().loginPromptOpen).toBe(false);
  });

  test.each<[DesktopAuthState, boolean]>([
    [{ status: 'signing-in' }, false],
    [{ status: 'error', error: '断网' }, true],
    [{ status: 'signed-out' }, true],
  ])('after a start that ends as %j is open: %s', async (answer, isOpen) => {
    const { store } = await loadPage();
    store().requireSignedIn();
    account.startDesktopAuthLogin.mockResolvedValue(answer);
    await store().signIn('phone');
    expect(store()).toMatchObject({ state: answer, loginPromptOpen: isOpen });
  });
});

test('a sign-in under way is asked after every second, by one clock', async () => {
  const { push } = await loadPage();
  account.getDesktopAuthState.mockClear().mockResolvedValue({ status: 'signing-in' });
  push({ status: 'signing-in' });
  push({ status: 'signing-in' });
  await vi.advanceTimersByTimeAsync(3000);
  expect(account.getDesktopAuthState).toHaveBeenCalledTimes(3);
  push(signedIn);
  await vi.advanceTimersByTimeAsync(3000);
  expect(account.getDesktopAuthState).toHaveBeenCalledTimes(3);
});

test('a window that is looked at again asks once more, a hidden one does not', async () => {
  const { page } = await loadPage();
  account.getDesktopAuthState.mockClear();
  page.dispatchEvent(new Event('focus'));
  page.visibilityState = 'hidden';
  page.dispatchEvent(new Event('focus'));
  expect(account.getDesktopAuthState).toHaveBeenCalledTimes(1);
});

test('the first reward is claimed once, again after a failure, and again after a sign-out', async () => {
  const { push, store, useToastStore } = await loadPage();
  const claims = async () => {
    push(signedIn);
    push(signedIn);
    await vi.advanceTimersByTimeAsync(0);
    return account.claimFirstReward.mock.calls.length;
  };
  account.claimFirstReward.mockRejectedValueOnce(new Error('断网'));
  expect([await claims(), await claims(), await claims()]).toEqual([1, 2, 2]);
  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual([
    '已到账 200 点算力',
  ]);
  await store().signOut();
  account.claimFirstReward.mockResolvedValue({ granted: false, points: 0 });
  expect(await claims()).toBe(3);
  expect(useToastStore.getState().toasts).toHaveLength(1);
});

test.each([
  ['账号服务请求失败（401）', true],
  ['错误 4012', false],
  ['Invalid_Token', true],
  ['登录状态已经失效了', true],
  ['访问令牌已过期', true],
  ['引用文件已不存在：正文/第401章.md', true],
  ['算力不足', false],
])('after “%s” the service is asked for the sign-in: %s', async (message, isAsked) => {
  const { push, store } = await loadPage();
  push(signedIn);
  store().handleAuthenticationFailure(new Error(message));
  expect(account.getCreditBalance).toHaveBeenCalledTimes(Number(isAsked));
  expect(store()).toMatchObject({ state: signedIn, loginPromptOpen: false });
  push({ status: 'signed-out' });
  store().handleAuthenticationFailure(new Error(message));
  expect(store().loginPromptOpen).toBe(isAsked);
});
