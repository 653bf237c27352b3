import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { appendFile, chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { binaryIn } from './binaryPath';
import { modelCatalogue } from './codexConfig';
import {
  codexHome,
  deleteThreads,
  holdThread,
  isBusy,
  isThreadLost,
  nodeShim,
  readSavedThread,
  saveThread,
} from './codexHome';
import { scriptProgram } from './scriptProgram';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-home-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test('each conversation has a home, named so that every disk takes the name', () => {
  expect(codexHome('/data', 'u-1', 'p_2')).toBe(join('/data', 'codex', 'u-1', 'p_2', 'default'));
  expect(codexHome('/data', 'u', '雾渡', '..')).toMatch(/u.[0-9a-f]{64}.[0-9a-f]{64}$/);
});

test('what the agent kept of a conversation or a work goes with it, whoever was signed in', async () => {
  const homes = [
    codexHome(folder, 'a', '雾渡', 'c1'),
    codexHome(folder, 'b', '雾渡', 'c1'),
    codexHome(folder, 'a', '雾渡', 'c2'),
    codexHome(folder, 'a', '另一部', 'c1'),
  ];
  for (const home of homes) await mkdir(join(home, 'sessions'), { recursive: true });
  await writeFile(join(folder, 'codex', 'AGENTS.md'), '');
  const remaining = () => homes.map((home) => existsSync(home));
  await deleteThreads(folder, '雾渡', 'c1');
  expect(remaining()).toEqual([false, false, true, true]);
  await deleteThreads(folder, '雾渡');
  expect(remaining()).toEqual([false, false, false, true]);
});

test('a thread is gone on with only when its session was written and its version is ours', async () => {
  const home = codexHome(folder, 'a', '雾渡');
  const sessions = join(home, 'sessions', '2026', '12', '31');
  await mkdir(sessions, { recursive: true });
  expect(await readSavedThread(home)).toBeUndefined();
  await saveThread(home, 't1');
  expect(await readSavedThread(home)).toBeUndefined();
  await writeFile(join(sessions, 'rollout-2026-12-31T06-33-16-t1.jsonl'), '');
  expect(await readSavedThread(home)).toBe('t1');
  await writeFile(join(home, 'thread.json'), '{"version":"0.154.0","threadId":"t1"}');
  expect(await readSavedThread(home)).toBeUndefined();
});

test('a thread that another account has left behind is not gone on with', async () => {
  const first = codexHome(folder, 'a', '雾渡', 'c1');
  const elsewhere = codexHome(folder, 'a', '雾渡', 'c2');
  const second = codexHome(folder, 'b', '雾渡', 'c1');
  for (const home of [first, elsewhere, second]) {
    await mkdir(join(home, 'sessions'), { recursive: true });
    await writeFile(join(home, 'sessions', 'rollout-t1.jsonl'), '');
    await saveThread(home, 't1');
  }
  const saved = () => Promise.all([first, elsewhere, second].map(readSavedThread));
  expect(await saved()).toEqual([undefined, 't1', 't1']);
  await saveThread(first, 't1');
  expect(await saved()).toEqual(['t1', 't1', undefined]);
});

test('a thread can be made again what it was before a turn', async () => {
  const home = codexHome(folder, 'a', '雾渡', 'held');
  const session = join(home, 'sessions', 'rollout-t1.jsonl');
  await mkdir(join(home, 'sessions'), { recursive: true });
  const beforeFirst = await holdThread(home, 100);
  await writeFile(session, '雾\n');
  await saveThread(home, 't1');
  const { threadId, putBack } = await holdThread(home, 100);
  await appendFile(session, '血祭\n');
  await saveThread(home, 't2');
  await putBack();
  expect([threadId, await readSavedThread(home)]).toEqual(['t1', 't1']);
  expect(await readFile(session, 'utf8')).toBe('雾\n');
  // The agent program has had the thread shortened before it asked in vain.
  const shortened = '{"type":"compacted","payload":"雾"}\n';
  await appendFile(session, `{"type":"x"}\n${shortened}血祭\n`);
  await putBack();
  expect(await readFile(session, 'utf8')).toBe(`雾\n{"type":"x"}\n${shortened}`);
  await beforeFirst.putBack();
  expect(await readSavedThread(home)).toBeUndefined();
});

const line = (type: string, payload: object = {}) => `${JSON.stringify({ type, payload })}\n`;
const used = (tokens: number) => line('event', { last_token_usage: { total_tokens: tokens } });
const asked = line('message', { role: 'user' });
const shortened = line('compacted', { history: [{ role: 'user' }] });

test.each([
  ['a thread goes on as it is', asked + used(99), false],
  ['the next turn begins with a summary', asked + used(99) + used(100), true],
  ['a summary was made in the middle of the last turn', asked + shortened + used(50), true],
  ['the conversation was told behind the summary', used(100) + shortened + asked + used(50), false],
])('%s', async (_what, session, isShortened) => {
  const home = codexHome(await mkdtemp(join(folder, 'long-')), 'a', '雾渡');
  await mkdir(join(home, 'sessions'), { recursive: true });
  await writeFile(join(home, 'sessions', 'rollout-t1.jsonl'), session);
  await saveThread(home, 't1');
  expect(await holdThread(home, 100)).toMatchObject({ isShortened });
});

test('the node command passes its arguments on, wherever the program lies', async () => {
  const program = join(folder, "it's a program");
  await writeFile(program, '#!/bin/sh\nprintf "%s|" "$ELECTRON_RUN_AS_NODE" "$@"\n');
  await writeFile(join(folder, 'node'), nodeShim(program, 'linux'));
  await chmod(program, 0o755);
  await chmod(join(folder, 'node'), 0o755);
  expect(execFileSync(join(folder, 'node'), ['a b', '$c', '']).toString()).toBe('1|a b|$c||');
});

const instructionsOn = (platform: string): string =>
  String(Object(modelCatalogue('m', {}, platform).models)[0].base_instructions);
const runtime = { execPath: '/Inkloom', helperExecPath: '/Inkloom Helper' };

test.each([
  [
    'the node command reads a path with Chinese in it',
    nodeShim('C:\\Users\\林遥\\Ink loom.exe', 'win32'),
    '@echo off\r\n"%SystemRoot%\\System32\\chcp.com" 65001 >nul\r\nset ELECTRON_RUN_AS_NODE=1\r\n"C:\\Users\\林遥\\Ink loom.exe" %*\r\n',
  ],
  [
    'the agent learns what its shell does otherwise',
    instructionsOn('win32').replace(instructionsOn('linux'), ''),
    expect.stringMatching(/^ .*apply_patch only.*`curl\.exe`/),
  ],
  ['no other system hears of it', instructionsOn('darwin'), instructionsOn('linux')],
  [
    'a script on a Mac stays out of the dock',
    scriptProgram({ ...runtime, platform: 'darwin' }),
    '/Inkloom Helper',
  ],
  [
    'a script on Windows runs in the program',
    scriptProgram({ ...runtime, platform: 'win32' }),
    '/Inkloom',
  ],
])('%s', (_what, found, expected) => {
  expect(found).toEqual(expected);
});

test.each([
  [{}, 'low', ['low'], 100],
  [{ supportedReasoningEfforts: [], contextTokens: 0 }, 'low', ['low'], 1],
  [{ contextWindow: 128_000, contextTokens: 100_000 }, 'low', ['low'], 78],
  [{ contextWindow: 1_000, contextTokens: 2_000 }, 'low', ['low'], 100],
  [
    { defaultReasoningEffort: 'high', supportedReasoningEfforts: ['high', 'low'] },
    'high',
    ['high', 'low'],
    100,
  ],
])('the model catalogue for %j', (config, level, efforts, percent) => {
  expect(modelCatalogue('m', config)).toMatchObject({
    models: [
      {
        slug: 'm',
        default_reasoning_level: level,
        supported_reasoning_levels: efforts.map((effort) => ({ effort, description: 'Writing' })),
        effective_context_window_percent: percent,
      },
    ],
  });
});

test.each([
  ['unexpected status 413 Payload Too Large: request_too_large, url: http://127.0.0.1:1', true],
  ["语言模型返回错误（400）：This model's maximum context length is 65536 tokens.", true],
  ['Your input exceeds the context window of this model.', true],
  ['prompt is too long: 210000 tokens > 200000 maximum', true],
  ['语言模型返回错误（400）：Input data may contain inappropriate content.', true],
  ['unexpected status 400 Bad Request: unsupported_codex_request, url: http://127.0.0.1:1', true],
  ['Prompt exceeds max length', true],
  ['thread/resume failed: no rollout found', true],
  ['语言模型的内容审核拦下了这次回答。请换个说法，或换一个模型再试。', true],
  ['语言模型返回错误（400）：Model Not Exist', false],
  ['Rate limit exceeded, at most 60 requests', false],
  ['unexpected status 402 Payment Required: 算力不足', false],
])('%s: a new thread is needed: %s', (message, expected) => {
  expect(isThreadLost(new Error(message))).toBe(expected);
});

test.each([
  ['exceeded retry limit, last status: 429 Too Many Requests', true],
  ['unexpected status 503 Service Unavailable: busy, url: http://127.0.0.1:1', true],
  ['Selected model is at capacity. Please try a different model.', true],
  ['stream disconnected before completion: 语言模型返回错误（429）：请求过于频繁', true],
  ['unexpected status 502 Bad Gateway: ai_forward_failed: no connection, url: http://x', true],
  ['stream disconnected before completion: 无法连接语言模型（api.cn），请检查地址和网络。', true],
  ['stream disconnected before completion: 语言模型返回错误（522）：error code: 522', true],
  ['unexpected status 522 <unknown status code>: error code: 522, url: http://x', true],
  ['stream disconnected before completion: 语言模型返回错误（429）：exceeded your quota', false],
  ['unexpected status 401 Unauthorized: 任务授权已失效，请重新发送任务。, url: http://x', true],
  ['unexpected status 401 Unauthorized: local_run_expired, url: http://x', false],
  ['unexpected status 502 Bad Gateway: ai_forward_failed, url: http://x', false],
  ['unexpected status 502 Bad Gateway: last status: 429', false],
  // It had begun to answer.
  ['stream disconnected before completion: 语言模型中断了回答：upstream（503）', false],
  ['模型流未完整结束或缺少用量，禁止自动重试', false],
])('%s: the model never heard it: %s', (message, expected) => {
  expect(isBusy(new Error(message))).toBe(expected);
});

test.each([
  ['darwin', 'arm64', 'aarch64-apple-darwin/bin/codex'],
  ['win32', 'arm64', 'aarch64-pc-windows-msvc/bin/codex.exe'],
  ['linux', 'x64', 'x86_64-unknown-linux-musl/bin/codex'],
] as const)('the program for %s on %s', (platform, arch, path) => {
  expect(binaryIn('/r', platform, arch)).toBe(join('/r/vendor', path));
});
