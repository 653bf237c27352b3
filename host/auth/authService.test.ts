import { beforeEach, describe, expect, test, vi } from 'vitest';
import { accountHostChannels } from '../../bridge/channels/account';
import type { AccountRequest, DesktopAuthState } from '../../shared/records/account';
import type { RunMessageSnapshot } from '../../shared/records/run';
import { desktop, type Page, type PageCall } from '../desktop/port';
import type { BridgeRunRegistration } from '../relay/localAiBridge';

const relay = vi.hoisted(() => ({ revokeAll: vi.fn(), registerRun: vi.fn() }));
vi.mock('../relay/localAiBridge', () => ({ localAiBridge: relay }));

const handlers = new Map<string, (call: PageCall, ...args: unknown[]) => unknown>();
Object.assign(desktop, {
  ipcMain: {
    handle: (channel: string, handler: never) => handlers.set(channel, handler),
  },
});

const { createDesktopAiAccess, getDesktopAuthState, initializeFrontendAccountHost, ...service } =
  await import('./authService');
const { askAgainAfterReload, bindAccountWindow, callFrontendAccount, ...accountHost } =
  await import('./frontendAccountHost');
const { publishFrontendAccountCallback } = accountHost;
initializeFrontendAccountHost();
const atStart = service.firstDesktopAuthState();

/** A main window's page that records what the host tells it. */
function makePage(url = 'http://127.0.0.1:5178/') {
  const sent: { channel: string; payload: unknown }[] = [];
  const listeners = new Map<string, (details?: unknown) => void>();
  const page = {
    mainFrame: { url },
    isDestroyed: () => false,
    send: (channel: string, payload: unknown) => sent.push({ channel, payload }),
    on: (event: string, listener: () => void) => listeners.set(event, listener),
  } as unknown as Page;
  const navigate = (details: object) => listeners.get('did-start-navigation')?.(details);
  const requests = () =>
    sent
      .filter(({ channel }) => channel === 'account:request')
      .map(({ payload }) => payload as AccountRequest);
  return { page, sent, navigate, requests };
}

type Method = Exclude<keyof typeof accountHostChannels, 'onRequest' | 'onCallback'>;
const call = async (page: Page, method: Method, argument?: unknown, senderFrame = page.mainFrame) =>
  handlers.get(accountHostChannels[method].channel)?.(
    { sender: page, senderFrame },
    ...(argument === undefined ? [] : [argument]),
  );

const userId = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;
const signedIn = (digit = 1, expiresAt = '2999-01-01T00:00:00.000Z', nickname = '阿树') =>
  ({
    status: 'signed-in',
    expiresAt,
    user: { id: userId(digit), createdAt: '', nickname, avatarUrl: null, phone: null, email: null },
  }) as DesktopAuthState;

let main = makePage();
const publish = (state: unknown) => call(main.page, 'publishAccountState', state);
const answer = (reply: object) =>
  call(main.page, 'reply', { id: main.requests().at(-1)?.id, ...reply });

beforeEach(async () => {
  main.navigate({ isMainFrame: true, isSameDocument: false });
  main = makePage();
  bindAccountWindow(main.page);
  await publish({ status: 'signed-out' });
  vi.clearAllMocks();
});

describe('the sign-in state', () => {
  test('of the last start is there once the pages have told it', async () => {
    expect(await atStart).toEqual({ status: 'signed-out' });
  });

  test('only a change of who is signed in ends runs and is told', async () => {
    const handler = vi.fn();
    service.setDesktopAuthStateChangeHandler(handler);
    const changes: [DesktopAuthState, changed: boolean][] = [
      [{ status: 'signed-out', reason: '过期' }, false],
      [signedIn(1), true],
      [signedIn(1, '2999-02-01T00:00:00.000Z', '新名字'), false],
      [signedIn(2), true],
      [{ status: 'error', error: '网络断开' }, true],
      [{ status: 'error', error: '还是断开' }, false],
    ];
    for (const [state, changed] of changes) {
      vi.clearAllMocks();
      await publish(state);
      expect(await getDesktopAuthState()).toEqual(state);
      expect(handler.mock.calls).toEqual(changed ? [[state]] : []);
      expect(relay.revokeAll).toHaveBeenCalledTimes(changed ? 1 : 0);
    }
  });

  test.each([
    ['no state', null, '账号状态无效'],
    ['an unknown status', { status: 'elsewhere' }, '账号状态无效'],
    ['a session that has ended', signedIn(1, '2020-01-01T00:00:00.000Z'), '账号身份无效'],
    ['a session without an end', signedIn(1, 'soon'), '账号身份无效'],
    ['a user without a proper id', { ...signedIn(), user: { id: 'short' } }, '账号身份无效'],
  ])('%s is refused', async (_what, state, message) => {
    await expect(publish(state)).rejects.toThrow(message);
    expect(await getDesktopAuthState()).toEqual({ status: 'signed-out' });
  });
});

describe('calls of the account page', () => {
  test('come from the top frame of our own page in the main window only', async () => {
    await expect(call(makePage().page, 'accountReady')).rejects.toThrow('账号操作仅允许主窗口');
    const frame = { url: main.page.mainFrame.url };
    await expect(call(main.page, 'readAccountSecrets', undefined, frame)).rejects.toThrow(
      '账号操作仅允许主窗口',
    );
    const elsewhere = makePage('http://127.0.0.1:9999/');
    bindAccountWindow(elsewhere.page);
    await expect(call(elsewhere.page, 'accountReady')).rejects.toThrow('不受信的账号来源');
  });

  test('a sign-in link is sent again until the page has handled it', async () => {
    const links = () =>
      main.sent.filter(({ channel }) => channel === 'account:callback').map((m) => m.payload);
    const link = 'inkloom://auth/callback?code=1';
    publishFrontendAccountCallback('inkloom://auth/other');
    publishFrontendAccountCallback(link);
    expect(links()).toEqual([]);
    await call(main.page, 'accountReady');
    await call(main.page, 'accountReady');
    await call(main.page, 'callbackHandled', link);
    await call(main.page, 'accountReady');
    expect(links()).toEqual([link, link]);
  });
});

describe('a request to the account page', () => {
  test('fails at once while no page is ready', async () => {
    await expect(callFrontendAccount('getDesktopCreditBalance')).rejects.toThrow('尚未就绪');
    expect(main.requests()).toEqual([]);
  });

  test('is answered by its page alone, with a value or an error', async () => {
    await call(main.page, 'accountReady');
    const balance = callFrontendAccount('getDesktopCreditBalance');
    const [{ id }] = main.requests() as [AccountRequest];
    const other = makePage();
    bindAccountWindow(other.page);
    await call(other.page, 'reply', { id, value: 'forged' });
    bindAccountWindow(main.page);
    await answer({ value: { available: 7 } });
    await answer({ error: '太迟了' });
    expect(await balance).toEqual({ available: 7 });

    const refused = callFrontendAccount('signOutDesktopAuth');
    await answer({ error: '请先登录账号' });
    await expect(refused).rejects.toThrow('请先登录账号');
  });

  test('survives frames and anchors, not a reload', async () => {
    await call(main.page, 'accountReady');
    const request = callFrontendAccount('signOutDesktopAuth');
    let ended = false;
    request
      .catch(() => {})
      .finally(() => {
        ended = true;
      });
    main.navigate({ isMainFrame: false, isSameDocument: false });
    main.navigate({ isMainFrame: true, isSameDocument: true });
    await Promise.resolve();
    expect(ended).toBe(false);
    main.navigate({ isMainFrame: true, isSameDocument: false });
    await expect(request).rejects.toThrow('请勿自动重试');
    await expect(callFrontendAccount('signOutDesktopAuth')).rejects.toThrow('尚未就绪');
  });

  test('ends after 45 seconds', async () => {
    vi.useFakeTimers();
    await call(main.page, 'accountReady');
    const request = callFrontendAccount('signOutDesktopAuth');
    vi.advanceTimersByTime(45_000);
    await expect(request).rejects.toThrow('前端账号请求超时');
    vi.useRealTimers();
  });
});

describe('leave for a run', () => {
  const message: RunMessageSnapshot = {
    userMessage: '写第一章',
    userMessageTruncated: false,
    messageSource: 'manual',
  };
  const grant = { authMode: 'run-token', runId: 'run-1', token: 'ikr_secret', model: 'm' };
  const ask = () => createDesktopAiAccess('run-1', message, 'm');

  beforeEach(async () => {
    await call(main.page, 'accountReady');
    relay.registerRun.mockResolvedValue({ baseUrl: 'http://127.0.0.1:1/v1', token: 'local' });
  });

  test('needs someone who is signed in', async () => {
    await expect(ask()).rejects.toThrow('请先登录账号');
    expect(main.requests()).toEqual([]);
  });

  test('reaches the agent without the token of the service, and ends with the account', async () => {
    await publish(signedIn());
    const access = ask();
    await answer({ value: grant });
    expect(await access).toEqual({ ...grant, baseUrl: 'http://127.0.0.1:1/v1', token: 'local' });
    const registration = relay.registerRun.mock.calls[0]?.[0] as BridgeRunRegistration;
    expect(registration).toMatchObject({ runId: 'run-1', upstreamToken: 'ikr_secret' });
    expect(registration.upstreamBaseUrl).toMatch(/\/v1$/);
    expect(registration.isCurrentSession()).toBe(true);
    await publish(signedIn(2));
    expect(registration.isCurrentSession()).toBe(false);
  });

  test.each([
    ['for another run', { ...grant, runId: 'run-2' }],
    ['of another mode', { ...grant, authMode: 'session' }],
    ['with a strange token', { ...grant, token: 'secret' }],
    ['that is missing', undefined],
  ])('is refused when the service answers one %s', async (_what, value) => {
    await publish(signedIn());
    const access = ask();
    await answer({ value });
    await expect(access).rejects.toThrow('任务授权无效');
    expect(relay.registerRun).not.toHaveBeenCalled();
  });

  test('is asked for again as often as the page is loaded anew', async () => {
    await publish(signedIn());
    const access = askAgainAfterReload(ask);
    for (const requests of [2, 3]) {
      main.navigate({ isMainFrame: true, isSameDocument: false });
      await new Promise(setImmediate);
      await call(main.page, 'accountReady');
      await vi.waitFor(() => expect(main.requests()).toHaveLength(requests));
    }
    await answer({ value: grant });
    expect(await access).toMatchObject({ token: 'local' });

    const refused = askAgainAfterReload(ask);
    await answer({ error: '算力不足' });
    await expect(refused).rejects.toThrow('算力不足');
  });

  test('is void when the account changed meanwhile', async () => {
    await publish(signedIn());
    const access = ask();
    await publish({ status: 'signed-out' });
    await answer({ value: grant });
    await expect(access).rejects.toThrow('登录状态已变化，请重新发送任务');
  });
});
