import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeEach } from 'vitest';
import { createListener, type ServiceOptions } from './index';

// A service of its own for each test of the file that imports this.

export const VERIFIER = 'v'.repeat(43);
export const CHALLENGE = createHash('sha256').update(VERIFIER).digest('base64url');

const home = mkdtempSync(join(tmpdir(), 'inkloom-service-'));
afterAll(async () => {
  // A run whose model has just hung up writes down how it ended.
  await pause(50);
  rmSync(home, { recursive: true, force: true });
});

export let folder: string;
let servers: Server[] = [];
export let address: string;

export async function listen(listener: Parameters<typeof createServer>[1]): Promise<string> {
  const server = createServer(listener);
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

export async function startService(options: Partial<ServiceOptions> = {}): Promise<void> {
  let listener = (_request: never, _response: never): void => {};
  address = await listen((request, response) => listener(request as never, response as never));
  listener = createListener({
    folder,
    address,
    styles: 'pages/styles',
    packages: 'service/packages',
    isControllable: true,
    ...options,
  }) as never;
}

beforeEach(async () => {
  folder = mkdtempSync(join(home, 'of-one-test-'));
  await startService();
});
afterEach(() => {
  for (const server of servers) server.close().closeAllConnections();
  servers = [];
});

export async function call(
  path: string,
  options: { token?: string; body?: unknown; method?: string } = {},
) {
  const { token, body, method = body === undefined ? 'GET' : 'POST' } = options;
  const response = await fetch(address + path, {
    method,
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const text = await response.text();
  const isJson = response.headers.get('Content-Type')?.includes('json');
  return {
    status: response.status,
    headers: response.headers,
    body: isJson ? JSON.parse(text) : text,
  };
}

export const codeOf = (link: string) => new URL(link).searchParams.get('code');

export async function signIn(account?: string): Promise<string> {
  const state = 's'.repeat(43);
  await call('/api/desktop-auth/start', { body: { state, codeChallenge: CHALLENGE } });
  const { url } = (await call('/__control/approve', { body: { account } })).body;
  const exchange = { state, code: codeOf(url), codeVerifier: VERIFIER };
  return (await call('/api/desktop-auth/exchange', { body: exchange })).body.token;
}
