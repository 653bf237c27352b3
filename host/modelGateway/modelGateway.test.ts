import { readFile, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { desktop } from '../desktop/port';
import { normalizeApiKey, normalizeBaseUrl, normalizeModel } from './gatewayRules';
import {
  clearModelGatewayConfig,
  getModelGatewayConfig,
  resolveModelGatewayConfig,
  saveModelGatewayConfig,
} from './modelGatewayService';
import { testCustomModelGateway } from './testGateway';

let canEncrypt = true;
const swap = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0xff));
Object.assign(desktop, {
  safeStorage: {
    isEncryptionAvailable: () => canEncrypt,
    encryptString: (text: string) => swap(Buffer.from(text)),
    decryptString: (bytes: Buffer) => swap(bytes).toString(),
  },
});
const file = join(desktop.app.getPath('userData'), 'model-gateway.json');

let answer: (request: IncomingMessage, response: ServerResponse) => unknown;
const endpoint = createServer((request, response) => answer(request, response));
let baseUrl: string;
beforeAll(async () => {
  await new Promise<void>((ready) => endpoint.listen(0, '127.0.0.1', ready));
  baseUrl = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}/v1`;
});
beforeEach(async () => {
  canEncrypt = true;
  await clearModelGatewayConfig();
});
afterAll(() => {
  endpoint.closeAllConnections();
  endpoint.close();
});

const custom = { mode: 'custom' as const, baseUrl: 'https://ai.example/v1/', model: 'm' };

test('the endpoint of the author serves the next turn; its key never shows again', async () => {
  const status = await saveModelGatewayConfig({ ...custom, apiKey: ' secret-key ' });
  const shown = { ...custom, baseUrl: 'https://ai.example/v1', hasApiKey: true };
  expect(status).toEqual({ ...shown, updatedAt: expect.any(String) });
  expect(await getModelGatewayConfig()).toEqual(status);
  expect(await readFile(file, 'utf8')).not.toContain('secret-key');
  await saveModelGatewayConfig({ ...custom, model: 'n', apiKey: '' });
  expect(await resolveModelGatewayConfig()).toEqual({
    mode: 'custom',
    baseUrl: 'https://ai.example/v1',
    model: 'n',
    apiKey: 'secret-key',
  });
});

test('back on the maker’s service, the endpoint’s settings are gone', async () => {
  await saveModelGatewayConfig({ ...custom, apiKey: 'k' });
  const off = { mode: 'managed' as const, baseUrl: '', model: '', apiKey: '' };
  expect(await saveModelGatewayConfig(off)).toMatchObject({ mode: 'managed', hasApiKey: true });
  expect(await getModelGatewayConfig()).toMatchObject({ mode: 'managed', hasApiKey: false });
  expect(await resolveModelGatewayConfig()).toEqual({ mode: 'managed' });
  await expect(saveModelGatewayConfig({ ...custom, apiKey: '' })).rejects.toThrow(
    '请填写自定义网关 API Key。',
  );
});

test('without secure storage nothing is read or written', async () => {
  canEncrypt = false;
  expect(await getModelGatewayConfig()).toMatchObject({ mode: 'managed' });
  await expect(saveModelGatewayConfig({ ...custom, apiKey: 'k' })).rejects.toThrow(
    '系统安全存储不可用，暂时无法保存自定义网关 API Key。',
  );
  canEncrypt = true;
  await saveModelGatewayConfig({ ...custom, apiKey: 'k' });
  canEncrypt = false;
  await expect(resolveModelGatewayConfig()).rejects.toThrow(
    '系统安全存储不可用，无法读取自定义网关配置。',
  );
  canEncrypt = true;
  await writeFile(file, '{"encrypted":"AAAA"}');
  await expect(resolveModelGatewayConfig()).rejects.toThrow(
    '自定义网关配置已损坏，请清除后重新填写。',
  );
});

test.each<[string, (request: IncomingMessage, response: ServerResponse) => unknown]>([
  ['连接成功，网关返回了兼容响应。', (_, response) => send(response, 200, { choices: [] })],
  [
    '网关返回 HTTP 401：bad [REDACTED]',
    (_, response) => send(response, 401, { error: { message: 'bad k3y' } }),
  ],
  ['网关返回 HTTP 503', (_, response) => response.writeHead(503).end('busy')],
  [
    '网关响应不是 OpenAI Chat Completions 兼容格式。',
    (_, response) => response.writeHead(200).end('hello'),
  ],
  [
    '网关转到了别的地址。网络可能要先登录；否则请直接填写那个地址。',
    (_, response) => response.writeHead(302, { Location: 'https://ai.example' }).end(),
  ],
  ['与网关的连接中断，请检查地址和网络。', (_, response) => response.destroy()],
])('a test of the endpoint answers: %s', async (message, respond) => {
  let asked: unknown;
  answer = async (request, response) => {
    asked = { key: request.headers.authorization, ...((await json(request)) as object) };
    respond(request, response);
  };
  const result = await testCustomModelGateway({ ...custom, baseUrl, apiKey: 'k3y' });
  expect(result).toEqual({
    ok: message.startsWith('连接成功'),
    latencyMs: expect.any(Number),
    message,
  });
  expect(asked).toMatchObject({ key: 'Bearer k3y', model: 'm', max_tokens: 1, stream: false });
});
const send = (response: ServerResponse, status: number, body: unknown) =>
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));

test('a model that knows no such limit passes the test all the same', async () => {
  answer = async (request, response) => {
    const isLimited = 'max_tokens' in ((await json(request)) as object);
    send(response, isLimited ? 400 : 200, { choices: [] });
  };
  expect((await testCustomModelGateway({ ...custom, baseUrl, apiKey: 'k' })).ok).toBe(true);
});

test('settings that cannot work are refused before anything is sent', async () => {
  await expect(testCustomModelGateway({ ...custom, apiKey: '' })).rejects.toThrow(
    '请填写自定义网关 API Key。',
  );
});

test.each([
  ['https://AI.example/v1//', 'https://ai.example/v1'],
  ['https://ai.example', 'https://ai.example'],
  ['http://[::1]:8080/v1', 'http://[::1]:8080/v1'],
  [' ', '请填写自定义网关地址。'],
  ['ai.example/v1', '自定义网关地址格式不正确。'],
  ['https://me@ai.example', '自定义网关地址不能包含用户名或密码。'],
  ['https://ai.example/?a=1', '自定义网关地址不能包含查询参数或锚点。'],
  ['http://ai.example', '自定义网关必须使用 HTTPS；开发环境仅允许 localhost 使用 HTTP。'],
  ['https://ai.example/Chat/Completions/', '请填写 API 根地址，不要包含 /chat/completions。'],
])('the address %j gives %s', (address, expected) => {
  const normalize = () => normalizeBaseUrl(address, true);
  if (expected.startsWith('http')) expect(normalize()).toBe(expected);
  else expect(normalize).toThrow(expected);
});

test('an installed workbench takes no plain address, and no text that breaks a line', () => {
  expect(() => normalizeBaseUrl('http://localhost/v1', false)).toThrow(
    /^自定义网关必须使用 HTTPS。$/,
  );
  expect(() => normalizeModel('x'.repeat(257))).toThrow('自定义网关模型格式不正确。');
  for (const key of ['a\nb', '密钥：sk-1']) {
    expect(() => normalizeApiKey(key, false)).toThrow('自定义网关 API Key 格式不正确。');
  }
  expect(normalizeApiKey(' ', false)).toBe('');
});
