import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { AccountSecrets, AccountUser, DesktopAuthState } from '../../shared/records/account';
import type { RunMessageSnapshot } from '../../shared/records/run';

const KEY = 'inkloom.account.session.v1';
const LATER = '2999-01-01T00:00:00.000Z';
const user: AccountUser = {
  id: '00000000-0000-4000-8000-000000000001',
  createdAt: LATER,
  nickname: '阿树',
  avatarUrl: null,
  phone: null,
  email: null,
};
const signedIn = { token: 'secret-token', expiresAt: LATER, user };

type Answer = { readonly status?: number; readonly body?: unknown } | Error;
interface Sent {
  readonly path: string;
  readonly method: string;
  readonly token: string | undefined;
  readonly body: Record<string, unknown>;
}

/** The account service, as far as a test says what it answers. */
let answers: Record<string, Answer | ((sent: Sent) => Answer | Promise<Answer>)>;
let sent: Sent[];
let entries: Map<string, string>;
let secrets: AccountSecrets;
let published: DesktopAuthState[];
let opened: URL[];
let onCallback: (url: string) => Promise<DesktopAuthState>;

async function serve(address: string, init: RequestInit): Promise<Response> {
  const { pathname, search } = new URL(address);
  const request = {
    path: pathname + search,
    method: init.method ?? 'GET',
    token: new Headers(init.headers).get('Authorization')?.replace('Bearer ', ''),
    body: typeof init.body === 'string' ? JSON.parse(init.body) : {},
  };
  sent.push(request);
  const planned = answers[pathname.replace('/api/', '')] ?? { status: 404 };
  const answer = typeof planned === 'function' ? await planned(request) : planned;
  if (answer instanceof Error) throw answer;
  return new Response(JSON.stringify(answer.body ?? {}), { status: answer.status ?? 200 });
}

/** Loads the pages' account client anew, as a start of the workbench does. */
async function start() {
  vi.resetModules();
  const client = await import('./accountClient');
  const { accountOperations } = await import('./accountOperations');
  await client.initializeAccountClient();
  return { ...accountOperations, serveHost: client.serveHost };
}

beforeEach(() => {
  answers = { 'desktop-auth/me': { body: { user, expiresAt: LATER } } };
  sent = [];
  entries = new Map();
  secrets = {};
  published = [];
  opened = [];
  const host = {
    siteBaseUrl: 'http://service.test',
    authorizationBaseUrl: 'https://sign-in.test',
    readBundledAccountSession: async () => null,
    readLegacyAccountSession: async () => null,
    readAccountSecrets: async () => secrets,
    saveAccountSecrets: async (given: AccountSecrets) => {
      secrets = given;
    },
    publishAccountState: async (state: DesktopAuthState) => void published.push(state),
    openAccountLogin: async (url: string) => void opened.push(new URL(url)),
    accountReady: async () => {},
    onAccountRequest: () => {},
    onAccountCallback: (listener: typeof onCallback) => {
      onCallback = listener;
    },
  };
  const localStorage = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, text: string) => void entries.set(key, text),
  };
  vi.stubGlobal('localStorage', localStorage);
  vi.stubGlobal('window', { inkloomAccountHost: host, localStorage });
  vi.stubGlobal('fetch', serve);
});

/** Leaves the session that an earlier start has stored. */
function leaveSession(session: Partial<typeof signedIn> = signedIn): void {
  const { token, ...open } = session;
  entries.set(KEY, JSON.stringify(open));
  secrets = { token };
}

describe('signing in', () => {
  const exchange = { body: signedIn };
  const begin = async () => {
    // The clock of this machine may run ahead of the service's.
    const expiresAt = '2020-01-01T00:00:00.000Z';
    answers['desktop-auth/start'] = {
      body: { authorizeUrl: 'http://elsewhere.test/desktop-auth?a=1#x', expiresAt },
    };
    const client = await start();
    await client.startDesktopAuthLogin('wechat');
    const state = sent.at(-1)?.body.state;
    return { client, state, link: `inkloom://auth/callback?code=c&state=${state}` };
  };

  test('opens the page, redeems the code once, and keeps the secrets apart', async () => {
    answers['desktop-auth/exchange'] = exchange;
    const { client, link, state } = await begin();
    expect(opened.map(String)).toEqual([
      'https://sign-in.test/desktop-auth?a=1&method=wechat&login_methods=1',
    ]);
    expect(await client.getDesktopAuthState()).toEqual({ status: 'signing-in' });

    const [first, second] = await Promise.all([onCallback(link), onCallback(link)]);
    expect(first).toEqual({ status: 'signed-in', expiresAt: LATER, user });
    expect(second).toEqual(first);
    const exchanges = sent.filter(({ path }) => path.endsWith('/exchange'));
    expect(exchanges).toMatchObject([{ token: undefined, body: { code: 'c', state } }]);
    const digest = await crypto.subtle.digest(
      'SHA-256',
      new TextEncoder().encode(String(exchanges[0]?.body.codeVerifier)),
    );
    expect(sent[0]?.body.codeChallenge).toBe(Buffer.from(digest).toString('base64url'));
    expect(secrets).toEqual({ ...signedIn, codeVerifier: undefined });
    expect(entries.get(KEY)).not.toContain('secret-token');
    expect(published.at(-1)).toEqual(first);

    // Page storage reaches the disk up to a minute later, and a crash may come before.
    entries.clear();
    answers = {};
    const next = await start();
    expect(await next.getDesktopAuthState()).toEqual(first);
  });

  test('takes no link that it does not wait for', async () => {
    answers['desktop-auth/exchange'] = exchange;
    const { client } = await begin();
    await onCallback('inkloom://auth/callback?code=c&state=other');
    await onCallback('inkloom://auth/callback?code=c');
    expect(await client.getDesktopAuthState()).toEqual({ status: 'signing-in' });
    expect(sent).toHaveLength(1);
  });

  test.each<[string, Answer, string]>([
    ['refused', { status: 410, body: { error: '登录已过期' } }, '登录已过期'],
    ['answered with no session', { body: {} }, '账号服务的回答不完整，请重新登录'],
  ])('fails, and says why, when the code is %s', async (_what, answer, error) => {
    answers['desktop-auth/exchange'] = answer;
    const { client, link } = await begin();
    const failed = { status: 'error', error };
    expect(await onCallback(link)).toEqual(failed);
    expect(await client.getDesktopAuthState()).toEqual(failed);
    expect(secrets).toEqual({});
  });

  test('is over when its page cannot be opened', async () => {
    Object.assign(window.inkloomAccountHost as object, {
      openAccountLogin: () => Promise.reject(new Error('没有浏览器')),
    });
    await expect(begin()).rejects.toThrow('没有浏览器');
    expect(published.at(-1)).toEqual({ status: 'signed-out' });
    expect(secrets).toEqual({});
  });

  test('is known to the host before the pages ask it for what is the author’s', async () => {
    answers['desktop-auth/exchange'] = exchange;
    const { link } = await begin();
    const { onDesktopAuthStateChange } = await import('./session');
    const known: unknown[] = [];
    onDesktopAuthStateChange(() => known.push(published.at(-1)?.status));
    await onCallback(link);
    expect(known).toEqual(['signed-in']);
  });

  test('that the author gives up meanwhile stays given up', async () => {
    const { client, link } = await begin();
    answers['desktop-auth/exchange'] = async () => {
      await client.signOutDesktopAuth();
      return exchange;
    };
    expect(await onCallback(link)).toEqual({ status: 'signed-out' });
    expect(secrets).toEqual({});
  });
});

describe('a session that was left', () => {
  const state = async () => (await start()).getDesktopAuthState();

  test.each<[string, Answer]>([
    [
      'confirmed by the service',
      { body: { user: { ...user, nickname: '新名' }, expiresAt: LATER } },
    ],
    ['while the service cannot be reached', new TypeError('fetch failed')],
    ['while the service is broken', { status: 500 }],
    ['while somebody else answers in its place', { body: { page: '请先登录无线网络' } }],
  ])('holds, %s', async (_what, me) => {
    leaveSession();
    answers['desktop-auth/me'] = me;
    expect(await state()).toMatchObject({ status: 'signed-in', user: { id: user.id } });
    expect(sent).toMatchObject([{ path: '/api/desktop-auth/me', token: 'secret-token' }]);
  });

  test('holds at once when the service is silent', async () => {
    leaveSession();
    answers['desktop-auth/me'] = () => new Promise(() => {});
    const client = await start();
    vi.useFakeTimers();
    const asked = client.getDesktopAuthState();
    await vi.advanceTimersByTimeAsync(3000);
    vi.useRealTimers();
    expect(await asked).toEqual({ status: 'signed-in', expiresAt: LATER, user });
  });

  test('ends when the service refuses it, and says why', async () => {
    leaveSession();
    answers['desktop-auth/me'] = { status: 401, body: { error: { message: '账号已停用' } } };
    expect(await state()).toEqual({ status: 'signed-out', reason: '账号已停用' });
    expect(secrets).toEqual({});
  });

  test('ends when its time is over', async () => {
    leaveSession({ ...signedIn, expiresAt: '2020-01-01T00:00:00.000Z' });
    expect(await state()).toEqual({ status: 'signed-out' });
    expect(secrets.token).toBeUndefined();
    expect(sent).toEqual([]);
  });

  test('of an earlier version has its token moved out of page storage', async () => {
    entries.set(KEY, JSON.stringify(signedIn));
    expect(await state()).toMatchObject({ status: 'signed-in' });
    expect(entries.get(KEY)).not.toContain('secret-token');
    expect(secrets.token).toBe('secret-token');
  });

  test.each([
    [64 * 1024, 'signed-in'],
    [64 * 1024 + 1, 'signed-out'],
  ])('by the pages of the program counts with %i characters: %s', async (length, status) => {
    const text = JSON.stringify({ token: 'secret-token' }).padEnd(length);
    Object.assign(window.inkloomAccountHost as object, {
      readBundledAccountSession: async () => text,
    });
    expect(await state()).toMatchObject({ status });
  });
});

describe('a request', () => {
  test('that is refused ends the session only with the session’s own token', async () => {
    leaveSession();
    const client = await start();
    await client.getDesktopAuthState();
    answers['credits/balance'] = async () => {
      await client.signOutDesktopAuth();
      return { status: 401, body: { error: '旧令牌' } };
    };
    await expect(client.getDesktopCreditBalance()).rejects.toThrow('旧令牌');
    expect(await client.getDesktopAuthState()).toEqual({ status: 'signed-out' });

    leaveSession();
    const again = await start();
    answers['credits/balance'] = { status: 401 };
    await expect(again.getDesktopCreditBalance()).rejects.toThrow('账号服务请求失败（401）');
    const reason = '登录状态已失效，请重新登录';
    expect(published.at(-1)).toEqual({ status: 'signed-out', reason });
    expect(await again.getDesktopAuthState()).toEqual({ status: 'signed-out' });
  });

  test.each<[Answer, string]>([
    [{ status: 500 }, '账号服务请求失败（500）'],
    [{ status: 409, body: { error: '今天已经签到' } }, '今天已经签到'],
    [{ body: { page: '请先登录无线网络' } }, '账号服务的回答不完整，请稍后重试'],
    [new DOMException('', 'TimeoutError'), '账号服务请求超时（30秒），请检查网络或稍后重试'],
    [new TypeError('fetch failed'), '无法连接账号服务（service.test）'],
  ])('that fails with %j says so in Chinese', async (answer, message) => {
    leaveSession();
    answers['daily-checkin'] = answer;
    await expect((await start()).claimDesktopDailyCheckin()).rejects.toThrow(message);
  });

  test('by the host reaches known operations and paths only', async () => {
    leaveSession();
    answers['daily-checkin'] = { body: { ok: true } };
    const { serveHost } = await start();
    for (const name of ['constructor', 'getdesktopauthstate', 'cloudRequest']) {
      await expect(serveHost(name, [])).rejects.toThrow('不支持的账号请求');
    }
    for (const path of ['/api/daily-checkinx', '/api/diagnostic-reports/1', '/api/writing/x']) {
      await expect(serveHost('request', [path])).rejects.toThrow('不支持的业务接口');
    }
    expect(await serveHost('request', ['/api/daily-checkin?x=1'])).toEqual({ ok: true });
    expect(await serveHost('getDesktopRunUsage', [[]])).toEqual({});
  });
});

test('a profile that comes back after another sign-in is not taken for the new one', async () => {
  leaveSession();
  const client = await start();
  answers['account/profile'] = { body: { user: { ...user, nickname: '新名' } } };
  await client.updateDesktopProfile({ nickname: '新名' });
  expect(await client.getDesktopAuthState()).toMatchObject({ user: { nickname: '新名' } });
  answers['account/profile'] = { body: { user: { ...user, id: 'other' } } };
  await client.updateDesktopProfile({ nickname: '旧名' });
  expect(await client.getDesktopAuthState()).toMatchObject({ user: { id: user.id } });
});

describe('leave for a run', () => {
  const message: RunMessageSnapshot = {
    userMessage: '写',
    userMessageTruncated: false,
    messageSource: 'manual',
  };
  const grant = { authMode: 'run-token', runId: 'r', token: 'ikr_1' };

  test('names what the author chose', async () => {
    leaveSession();
    answers['ai/runs'] = { body: grant };
    const client = await start();
    expect(await client.createDesktopAiAccess('r', message, ' m ', ' ', 'e')).toEqual(grant);
    expect(sent.at(-1)?.body).toEqual({ runId: 'r', modelAlias: 'm', expertId: 'e', ...message });
  });

  test('is void without a token, or after a sign-out', async () => {
    leaveSession();
    const client = await start();
    answers['ai/runs'] = { body: { ...grant, token: undefined } };
    await expect(client.createDesktopAiAccess('r', message)).rejects.toThrow('请先升级服务端');
    answers['ai/runs'] = async () => {
      await client.signOutDesktopAuth();
      return { body: grant };
    };
    await expect(client.createDesktopAiAccess('r', message)).rejects.toThrow('登录状态已变化');
  });
});

test('lists are read with care', async () => {
  leaveSession();
  answers['ai/models'] = {
    body: {
      models: [{ alias: ' a ', capabilities: { contextWindow: -5, image: 1 } }, { alias: ' ' }, 7],
      writingModels: {},
      defaultAlias: 'a',
    },
  };
  answers['ai/runs/usage'] = {
    body: {
      usage: [
        { runId: 'a', chargedPoints: 3 },
        { runId: 'a', chargedPoints: '12' },
        { runId: 'b', chargedPoints: 'abc' },
        { chargedPoints: 1 },
      ],
    },
  };
  const client = await start();
  expect(await client.getDesktopAiChatModels()).toMatchObject({
    models: [{ alias: 'a', name: 'a', capabilities: { contextWindow: 0, image: false } }],
    writingModels: [],
    defaultAlias: 'a',
  });
  expect(await client.getDesktopRunUsage(['a', 'b'])).toEqual({ a: 12 });
});

test('a session outlasts its thirty days in a window that stays open', async () => {
  vi.useFakeTimers({ now: Date.parse('2030-01-01T00:00:00Z') });
  const inThirtyDays = () => new Date(Date.now() + 30 * 86_400_000).toISOString();
  answers['desktop-auth/me'] = () => ({ body: { user, expiresAt: inThirtyDays() } });
  leaveSession({ ...signedIn, expiresAt: inThirtyDays() });
  const client = await start();
  for (let day = 0; day < 40; day += 1) {
    expect(await client.getDesktopAuthState()).toMatchObject({ status: 'signed-in' });
    expect(await client.getDesktopAuthState()).toMatchObject({ status: 'signed-in' });
    vi.setSystemTime(Date.now() + 86_400_001);
  }
  expect(sent).toHaveLength(40);
  vi.useRealTimers();
});
