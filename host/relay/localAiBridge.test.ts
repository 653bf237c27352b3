import { randomBytes } from 'node:crypto';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type BridgeRunRegistration, LocalAiBridge } from './localAiBridge';

/** The AI service: notes what it is asked, and answers what the test says. */
const asked: { url: string; headers: IncomingHttpHeaders; body: string }[] = [];
let answer: (response: ServerResponse) => void;
const service = createServer(async (request, response) => {
  asked.push({
    url: request.url ?? '',
    headers: request.headers,
    body: await text(request),
  });
  answer(response);
});

const bridge = new LocalAiBridge();
let upstreamBaseUrl: string;
beforeAll(async () => {
  await new Promise<void>((ready) => service.listen(0, '127.0.0.1', ready));
  upstreamBaseUrl = `http://127.0.0.1:${(service.address() as AddressInfo).port}/v1/`;
});
beforeEach(() => {
  asked.length = 0;
  answer = (response) =>
    response.writeHead(200, { 'Content-Type': 'application/json' }).end('{"ok":1}');
});
afterAll(async () => {
  await bridge.close();
  service.closeAllConnections();
  service.close();
});

let lastRun = 0;
const register = async (more: Partial<BridgeRunRegistration> = {}) => {
  const registration: BridgeRunRegistration = {
    runId: `run-${++lastRun}`,
    upstreamToken: 'secret',
    upstreamBaseUrl,
    authMode: 'run-token',
    isCurrentSession: () => true,
    onComplete: async () => {},
    ...more,
  };
  return { ...(await bridge.registerRun(registration)), registration };
};

const ask = (
  { baseUrl, token }: { baseUrl: string; token: string },
  route = '/search',
  { headers = {}, ...init }: RequestInit & { headers?: Record<string, string> } = {},
) =>
  fetch(baseUrl + route, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${token}`,
      'Content-Type': 'application/json',
      ...headers,
    },
    body: '{"query":"雾"}',
    ...init,
  });

const TURN = JSON.stringify({ model: 'm', stream: true, input: [{ role: 'user', content: '写' }] });
const stream = (response: ServerResponse, ...chunks: unknown[]) => {
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  for (const chunk of chunks) response.write(`data: ${JSON.stringify(chunk)}\n\n`);
  return response;
};

test('a tool request passes as it is, with the credentials of its run', async () => {
  const run = await register();
  answer = (response) =>
    response
      .writeHead(402, { 'x-should-retry': 'true', 'X-Inkloom-Image-Request-Id': 'i' })
      .end('{"error":"算力不足"}');
  const response = await ask(run, '/search', { headers: { 'X-Inkloom-Operation-Id': 'op' } });
  expect([response.status, await response.text()]).toEqual([402, '{"error":"算力不足"}']);
  expect(response.headers.get('x-should-retry')).toBeNull();
  expect(response.headers.get('x-inkloom-image-request-id')).toBe('i');
  expect(asked).toMatchObject([{ url: '/v1/search', body: '{"query":"雾"}' }]);
  expect(asked[0]?.headers).toMatchObject({
    authorization: 'Bearer secret',
    accept: 'application/json',
    'x-inkloom-auth': 'run-token',
    'x-inkloom-run-id': run.registration.runId,
    'x-inkloom-request-id': response.headers.get('x-inkloom-request-id'),
  });
  expect(asked[0]?.headers).not.toHaveProperty('x-inkloom-operation-id');
});

test('an endpoint of the author’s own learns nothing of the run', async () => {
  const run = await register({ authMode: 'custom' });
  await ask(run, '/chat/completions', { headers: { 'Content-Type': 'text/plain' } });
  const names = Object.keys(asked[0]?.headers ?? {});
  expect(names.filter((name) => name.startsWith('x-inkloom'))).toEqual(['x-inkloom-request-id']);
});

test('a turn of the agent program is translated both ways', async () => {
  const run = await register();
  const heard: string[] = [];
  const hooks = {
    onDelta: async (delta: string) => void heard.push(delta),
    onDone: async () => {},
  };
  expect(bridge.setReasoningListener(run.registration.runId, hooks)).toBe(true);
  expect(bridge.setReasoningListener('nobody', hooks)).toBe(false);
  answer = (response) =>
    stream(
      response,
      { choices: [{ delta: { reasoning_content: '想' } }] },
      { choices: [{ finish_reason: 'stop', delta: { content: '好' } }], usage: {} },
    ).end();
  const response = await ask(run, '/responses', { body: TURN });
  expect(await response.text()).toMatch(/^event: response\.created\n.*event: response\.completed/s);
  expect(asked[0]?.url).toBe('/v1/chat/completions');
  expect(JSON.parse(asked[0]?.body ?? '')).toMatchObject({
    messages: [{ role: 'user', content: '写' }],
  });
  expect(heard).toEqual(['想']);
});

test('a model sees every picture that it was just given, however large they are', async () => {
  const [width, height, channels] = [1000, 970, 3] as const;
  // Noise, which no format can make small.
  const picture = async () => {
    const noise = sharp(randomBytes(width * height * channels), {
      raw: { width, height, channels },
    });
    const image_url = `data:image/png;base64,${(await noise.png().toBuffer()).toString('base64')}`;
    return { type: 'input_image', image_url };
  };
  const shown = [await picture(), await picture()];
  const seen = { type: 'function_call_output', call_id: '1', output: [await picture()] };
  const input = [{ role: 'user', content: shown }, seen];
  const run = await register();
  answer = (response) => stream(response).end();
  const body = JSON.stringify({ model: 'm', stream: true, input });
  for (const _ of ['first', 'again']) await (await ask(run, '/responses', { body })).text();
  expect(asked[0]?.body.match(/"data:image\/jpeg;base64,/g)).toHaveLength(3);
  expect(asked[1]?.body).toBe(asked[0]?.body);
});

test.each<[string, number, string, RequestInit & { headers?: Record<string, string> }]>([
  ['/models', 404, 'unsupported_ai_route', {}],
  ['/search?a=1', 404, 'unsupported_ai_route', {}],
  ['/search', 404, 'unsupported_ai_route', { method: 'GET', body: null }],
  ['/search', 403, 'invalid_local_request', { headers: { Origin: 'null' } }],
  ['/search', 403, 'invalid_local_request', { headers: { 'Content-Type': 'text/html' } }],
  ['/search', 401, 'local_run_expired', { headers: { Authorization: 'Bearer secret' } }],
  ['/search', 400, 'invalid_json', { body: '{' }],
  ['/search', 400, 'invalid_json', { body: new Uint8Array([0x22, 0xff, 0x22]) }],
  ['/responses', 400, 'unsupported_codex_request', {}],
  ['/search', 400, 'invalid_operation_id', { headers: { 'X-Inkloom-Operation-Id': '' } }],
])('%s is refused with %i %s', async (route, status, code, init) => {
  const response = await ask(await register(), route, init);
  expect(response.status).toBe(status);
  expect(await response.json()).toEqual({ error: { code, type: code, message: code } });
  expect(asked).toEqual([]);
});

test('a body may have twenty MiB and not one byte more', async () => {
  const run = await register();
  const body = (size: number) => `"${'x'.repeat(size - 2)}"`;
  expect((await ask(run, '/search', { body: body(20_971_520) })).status).toBe(200);
  expect((await ask(run, '/search', { body: body(20_971_521) })).status).toBe(413);
  expect(asked).toHaveLength(1);
});

test('an operation is sent once in its run, also when it failed', async () => {
  const run = await register();
  const headers = { 'X-Inkloom-Operation-Id': 'draw' };
  answer = (response) => response.destroy();
  expect((await ask(run, '/search', { headers })).status).toBe(502);
  expect((await ask(run, '/search', { headers })).status).toBe(409);
  expect((await ask(await register(), '/search', { headers })).status).toBe(502);
});

test('a service that quotes the credential of a run does not spread it', async () => {
  const run = await register();
  answer = (response) => response.writeHead(401).end('{"error":"wrong key secret"}');
  expect(await (await ask(run)).text()).toBe('{"error":"wrong key [REDACTED]"}');
  answer = (response) => stream(response, { error: { message: 'wrong key secret' } }).end();
  const turn = await (await ask(run, '/responses', { body: TURN })).text();
  expect(turn).toContain('wrong key [REDACTED]');
});

test('a redirect is not followed', async () => {
  answer = (response) => response.writeHead(307, { Location: upstreamBaseUrl }).end();
  const response = await ask(await register());
  expect([response.status, await response.text()]).toEqual([
    502,
    expect.stringContaining('ai_redirect_not_allowed'),
  ]);
});

test('what breaks in mid-stream ends with its reason', async () => {
  const run = await register();
  answer = (response) => stream(response, { error: { message: '算力不足' } }).end();
  const turn = await (await ask(run, '/responses', { body: TURN })).text();
  expect(turn).toMatch(/event: response\.failed\ndata: .*"message":"算力不足".*\n\n$/);
  answer = (response) => {
    stream(response, { half: 1 });
    setTimeout(() => response.destroy(), 20);
  };
  const detection = await (await ask(run, '/jev')).text();
  expect(detection).toMatch(/^data: {"half":1}\n\ndata: {"error":{"code":"stream_error".*\n\n$/);
});

test('the end of a run closes it everywhere, and its requests with it', async () => {
  const onComplete = vi.fn(async () => {
    throw new Error('offline');
  });
  const run = await register({ onComplete });
  const closed = new Promise((done) => {
    answer = (response) => stream(response, { half: 1 }).once('close', done);
  });
  const response = await ask(run, '/responses', { body: TURN });
  bridge.finishRun(run.registration.runId);
  bridge.finishRun(run.registration.runId);
  expect(await response.text()).toContain('response.failed');
  await closed;
  expect((await ask(run)).status).toBe(401);
  expect(onComplete).toHaveBeenCalledOnce();
});

test('a reader who goes away takes the request to the service with him', async () => {
  const closed = new Promise((done) => {
    answer = (response) => stream(response, { half: 1 }).once('close', done);
  });
  const leave = new AbortController();
  await ask(await register(), '/jev', { signal: leave.signal });
  leave.abort();
  await closed;
});

test('a run keeps its local token over its turns and its service for life', async () => {
  const { registration, token, baseUrl } = await register();
  expect(token).toMatch(/^.{4}[0-9a-f]{64}$/);
  const renewed = await register({ ...registration, upstreamToken: 'next' });
  expect(renewed.token).toBe(token);
  await ask({ baseUrl, token });
  expect(asked[0]?.headers.authorization).toBe('Bearer next');
  for (const change of [
    { upstreamBaseUrl: 'https://other.example/v1' },
    { upstreamToken: 'third', authMode: 'custom' as const },
  ]) {
    await expect(register({ ...registration, ...change })).rejects.toThrow('任务鉴权上下文不一致');
  }
});

test.each([
  ['http://inkloom.example/v1', false],
  ['https://user@inkloom.example/v1', false],
  ['https://inkloom.example/v1?a', false],
  ['ftp://localhost', false],
  ['https://inkloom.example/v1', true],
  ['http://localhost:1/v1', true],
  ['http://[::1]:1', true],
])('a service at %s is accepted: %s', async (address, isAccepted) => {
  const registration = register({ upstreamBaseUrl: address });
  if (isAccepted) await registration;
  else {
    await expect(registration).rejects.toThrow('AI 服务地址必须使用 HTTPS 或本机回环地址');
  }
});

test('a changed account is refused; a closed relay opens again on the next run', async () => {
  await expect(register({ isCurrentSession: () => false })).rejects.toThrow('登录状态已变更');
  let isCurrent = true;
  const run = await register({ isCurrentSession: () => isCurrent });
  isCurrent = false;
  expect((await ask(run)).status).toBe(401);
  await bridge.close();
  expect((await ask(await register())).status).toBe(200);
});
