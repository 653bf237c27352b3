import { describe, expect, test, vi } from 'vitest';
import { quendaTable } from './channels';
import { accountHostChannels } from './channels/account';
import { modelTracePush } from './channels/agent';
import { desktopUiChannels } from './channels/shell';
import { type BridgeSurroundings, objectsForPage, siteAddress } from './objects';

type Listener = (event: unknown, payload: unknown) => void;

/** A host that answers every call with the call itself. */
function surroundings(bootstrap: unknown = null) {
  const listeners = new Map<string, Listener[]>();
  const invoke = vi.fn(
    async (channel: string, ...args: unknown[]) => [channel, ...args] as unknown,
  );
  const sendSync = vi.fn(() => bootstrap);
  const ipc = {
    invoke,
    sendSync,
    on: (channel: string, listener: Listener) =>
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
    removeListener: (channel: string, listener: Listener) =>
      listeners.set(
        channel,
        (listeners.get(channel) ?? []).filter((other) => other !== listener),
      ),
  };
  const given = { ipc, webUtils: {}, platform: 'linux', env: {} } as unknown as BridgeSurroundings;
  const push = (channel: string, payload?: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener({}, payload);
  };
  return { given, invoke, sendSync, push };
}

const localPage = { isTopFrame: true, address: 'file:///app/dist/index.html' };

function objects(host = surroundings()) {
  const made = objectsForPage(host.given, localPage);
  if (!made) throw new Error('no objects');
  return { ...host, ...made };
}

test('every channel name stands once', () => {
  const rows = [quendaTable, desktopUiChannels, accountHostChannels, { modelTracePush }];
  const names = rows.flatMap((table) => Object.values(table)).map(({ channel }) => channel);
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
});

test.each([
  ['a local file', localPage, null, true],
  ['a trusted page', { isTopFrame: true, address: 'https://a.example/desktop/' }, {}, true],
  [
    'the pet under development',
    { isTopFrame: true, address: 'http://127.0.0.1:5178/pet.html' },
    null,
    true,
  ],
  ['another page', { isTopFrame: true, address: 'https://a.example/pet.html' }, null, false],
  ['a frame inside a page', { ...localPage, isTopFrame: false }, {}, false],
])('%s gets the bridge: %s', (_what, page, bootstrap, expected) => {
  const { given, sendSync } = surroundings(bootstrap);
  expect(objectsForPage(given, page) !== undefined).toBe(expected);
  expect(sendSync).toHaveBeenCalledTimes(page.isTopFrame ? 1 : 0);
});

test.each([
  [{}, /^https:/],
  [{ INKLOOM_ACCOUNT_BASE_URL: 'http://a//' }, /^http:\/\/a$/],
  [{ INKLOOM_ACCOUNT_BASE_URL: '' }, /^$/],
  [
    { INKLOOM_ACCOUNT_BASE_URL: 'http://a', INKLOOM_RENDERER_ACCOUNT_BASE_URL: 'http://b' },
    /^http:\/\/a$/,
  ],
  [
    {
      INKLOOM_DESKTOP_DEV: '1',
      INKLOOM_ACCOUNT_BASE_URL: 'http://a',
      INKLOOM_RENDERER_ACCOUNT_BASE_URL: 'http://b',
    },
    /^http:\/\/b$/,
  ],
])('the site address follows %j', (env, expected) => {
  expect(siteAddress(env)).toMatch(expected);
});

test('calls send their arguments, with the defaults for those left out', async () => {
  const { quenda, dorvane } = objects();
  expect(await quenda.listFiles('p')).toEqual(['files:list', 'p', '', false, false]);
  expect(await dorvane.listFiles('p', 'a', true)).toEqual(['files:list', 'p', 'a', true, false]);
  expect(await quenda.renameProject('p', '北岭')).toEqual(['projects:rename', 'p', '北岭']);
});

test('an ended subscription leaves the others', () => {
  const { quenda, push } = objects();
  const [first, second] = [vi.fn(), vi.fn()];
  const end = quenda.onProjectDomainUpdated(first);
  quenda.onProjectDomainUpdated(second);
  end();
  push('projects:domainUpdated', { projectId: 'p' });
  expect(first).not.toHaveBeenCalled();
  expect(second).toHaveBeenCalledWith({ projectId: 'p' });
});

describe('the account host', () => {
  test('reports a sign-in link as handled only when it was', async () => {
    const { inkloomAccountHost, push, invoke } = objects();
    const callback = vi.fn().mockRejectedValueOnce(new Error('offline'));
    inkloomAccountHost.onAccountCallback(callback);
    push('account:callback', 'inkloom://auth/callback?code=1');
    push('account:callback', 'inkloom://auth/callback?code=2');
    await vi.waitFor(() => expect(invoke).toHaveBeenCalled());
    expect(invoke.mock.calls).toEqual([
      ['account:callbackHandled', 'inkloom://auth/callback?code=2'],
    ]);
  });

  test('answers a request with a value, or with what went wrong', async () => {
    const { inkloomAccountHost, push, invoke } = objects();
    invoke.mockImplementation(async (_channel, reply) => {
      if ((reply as { value?: unknown }).value === 'strange') {
        throw new Error('An object could not be cloned.');
      }
    });
    inkloomAccountHost.onAccountRequest((name) => {
      if (name === 'fail') throw new Error('余额不足');
      return name;
    });
    push('account:request', { id: '1', name: 'strange', args: [] });
    push('account:request', { id: '2', name: 'fail', args: [] });
    push('account:request', { id: '3', name: 'fine', args: [] });
    await vi.waitFor(() => expect(invoke).toHaveBeenCalledTimes(4));
    const replies = invoke.mock.calls.map(([, reply]) => reply);
    expect(replies).toContainEqual({ id: '1', error: 'An object could not be cloned.' });
    expect(replies).toContainEqual({ id: '2', error: '余额不足' });
    expect(replies).toContainEqual({ id: '3', value: 'fine' });
  });
});
