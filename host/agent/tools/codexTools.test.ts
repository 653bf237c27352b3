import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type McpToolEndpoint, startCodexTools } from './codexTools';

const count = vi.fn(async ({ by }: { readonly by?: unknown }): Promise<unknown> => {
  await new Promise((resolve) => setTimeout(resolve, 10));
  if (by === 'nothing') throw new Error('没有可数的');
  return by === 'text' ? '三' : { calls: count.mock.calls.length };
});

let turn: AbortController;
let endpoint: McpToolEndpoint;
beforeEach(async () => {
  count.mockClear();
  turn = new AbortController();
  const tool = { name: 'count', description: '数', inputSchema: { type: 'object' }, call: count };
  endpoint = await startCodexTools([tool], turn.signal);
});
afterEach(() => endpoint.stop());

const send = (body: unknown, headers: Record<string, string> = {}, path = '', method = 'POST') =>
  fetch(endpoint.url + path, {
    method,
    headers: { Authorization: `Bearer ${endpoint.capability}`, ...headers },
    body: method === 'GET' ? undefined : typeof body === 'string' ? body : JSON.stringify(body),
  });
const ask = async (message: object) => {
  const response = await send({ jsonrpc: '2.0', id: 1, ...message });
  expect(response.status).toBe(200);
  return response.json();
};
const call = (id: unknown, args?: unknown, name = 'count') =>
  ask({ id, method: 'tools/call', params: { name, arguments: args } });
const content = (text: string) => [{ type: 'text', text }];

test('a client is greeted, told of the tools, and not answered when it only notes something', async () => {
  expect(await ask({ method: 'initialize', params: { protocolVersion: '2025-06-18' } })).toEqual({
    jsonrpc: '2.0',
    id: 1,
    result: {
      protocolVersion: '2025-03-26',
      capabilities: { tools: {} },
      serverInfo: { name: 'inkloom', version: '1' },
    },
  });
  expect(await ask({ method: 'ping' })).toMatchObject({ result: {} });
  expect(await ask({ method: 'tools/list' })).toMatchObject({
    result: { tools: [{ name: 'count', annotations: { openWorldHint: true } }] },
  });
  expect(await ask({ method: 'resources/list' })).toMatchObject({ error: { code: -32601 } });
  const note = await send({ method: 'notifications/initialized' });
  expect([note.status, await note.text()]).toEqual([202, '']);
});

test('only the agent program of this turn is let in', async () => {
  const other = { Authorization: `Bearer ${endpoint.capability.slice(1)}0` };
  const statuses = await Promise.all([
    send({}, other),
    send({}, { Origin: 'null' }),
    send({}, {}, '?a'),
    send({}, other, '', 'GET'),
    send({}, {}, '', 'GET'),
  ]);
  expect(statuses.map(({ status }) => status)).toEqual([403, 403, 403, 403, 405]);
  turn.abort();
  expect((await send({ id: 1, method: 'ping' })).status).toBe(403);
});

test('a tool’s value reaches the agent as text, and so does its failure', async () => {
  expect(await call(1, {})).toMatchObject({ result: { content: content('{"calls":1}') } });
  expect(await call(2, { by: 'text' })).toMatchObject({ result: { content: content('三') } });
  expect(await call(3, { by: 'nothing' })).toMatchObject({
    result: { isError: true, content: content('没有可数的') },
  });
});

test('one id runs one call, also when it is repeated while it runs', async () => {
  const [first, joined] = await Promise.all([call(5, {}), call(5, {})]);
  expect(joined).toEqual(first);
  expect(await call(5, {})).toEqual(first);
  expect(count).toHaveBeenCalledTimes(1);
  expect(await call(5, { by: 'text' })).toMatchObject({ error: { code: -32602 } });
  await call('5', {});
  expect(count).toHaveBeenCalledTimes(2);
});

test('improper calls are refused without a word more', async () => {
  const refusal = { code: -32602, message: 'Invalid tool request' };
  for (const [id, args, name] of [
    [1, {}, 'rm'],
    [2, undefined, 'count'],
    [3, [], 'count'],
    [null, {}, 'count'],
  ] as const) {
    expect(await call(id, args, name)).toEqual({ jsonrpc: '2.0', id, error: refusal });
  }
  expect(await (await send('{')).json()).toEqual({ jsonrpc: '2.0', id: null, error: refusal });
  const tooLong = await send(`"${'x'.repeat(2 * 1024 * 1024)}"`);
  expect([tooLong.status, tooLong.headers.get('Connection')]).toEqual([413, 'close']);
  expect(count).not.toHaveBeenCalled();
});
