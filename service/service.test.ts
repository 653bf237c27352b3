import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import {
  address,
  CHALLENGE,
  call,
  codeOf,
  folder,
  listen,
  signIn,
  startService,
  VERIFIER,
} from './testService';

const MESSAGE = { userMessage: '雾散了。', userMessageTruncated: false, messageSource: 'manual' };
const openRun = async (token: string, runId = 'run-1') =>
  (await call('/api/ai/runs', { token, body: { runId, ...MESSAGE } })).body;

const PATCH_TOOL = { type: 'function', function: { name: 'apply_patch', parameters: {} } };
const ask = (token: string, messages: object[], more: object = {}) =>
  call('/v1/chat/completions', {
    token,
    body: { model: 'practice', stream: true, tools: [PATCH_TOOL], messages, ...more },
  });

/** What a stream of the model adds up to. */
function readStream(text: string) {
  const events = text
    .split('\n\n')
    .map((frame) => frame.replace(/^data: /, ''))
    .filter((data) => data && data !== '[DONE]')
    .map((data) => JSON.parse(data));
  const choices = events.flatMap(({ choices = [] }) => choices);
  return {
    text: choices.map(({ delta }) => delta.content ?? '').join(''),
    tools: choices.flatMap(({ delta }) => delta.tool_calls ?? []).map((call) => call.function),
    finish: choices.map((choice) => choice.finish_reason).filter(Boolean),
    usage: events.find(({ usage }) => usage)?.usage,
    error: events.find(({ error }) => error)?.error.message,
  };
}

describe('signing in', () => {
  test('begins only with the key of the workbench beside it', async () => {
    await startService({ key: 'secret' });
    const body = JSON.stringify({ state: 'x'.repeat(43), codeChallenge: CHALLENGE });
    const begin = async (headers: HeadersInit) =>
      (await fetch(`${address}/api/desktop-auth/start`, { method: 'POST', headers, body })).status;
    expect([await begin({}), await begin({ 'X-Inkloom-Key': 'other' })]).toEqual([403, 403]);
    expect(await begin({ 'X-Inkloom-Key': 'secret' })).toBe(200);
    const preflight = await fetch(`${address}/api/desktop-auth/start`, {
      method: 'OPTIONS',
      headers: { Origin: 'http://127.0.0.1:5178', 'Access-Control-Request-Method': 'POST' },
    });
    expect(preflight.headers.get('Access-Control-Allow-Headers')).toContain('X-Inkloom-Key');
    const steer = { method: 'POST', headers: { Origin: 'https://elsewhere.example' }, body: '{}' };
    expect((await fetch(`${address}/__control/approve`, steer)).status).toBe(403);
  });

  test('on the page leads back with a code that serves once, to whoever began', async () => {
    const state = 'x'.repeat(43);
    const { body: start } = await call('/api/desktop-auth/start', {
      body: { state, codeChallenge: CHALLENGE },
    });
    const page = await call(
      `${new URL(start.authorizeUrl).pathname}?state=${state}&login_methods=3`,
    );
    expect(page.body).toMatch(/微信登录.*手机号登录.*邮箱登录/s);
    const approve = (origin: string) =>
      fetch(`${address}/desktop-auth/approve`, {
        method: 'POST',
        headers: { Origin: origin },
        body: new URLSearchParams({ state }),
      });
    expect((await approve('https://elsewhere.example')).status).toBe(403);
    const done = await (await approve(address)).text();
    const link = /inkloom:[^"]+/.exec(done)?.[0].replaceAll('&amp;', '&') ?? '';
    const exchange = (codeVerifier: string) =>
      call('/api/desktop-auth/exchange', { body: { state, code: codeOf(link), codeVerifier } });
    const session = await exchange(VERIFIER);
    expect(session.body).toMatchObject({
      token: expect.any(String),
      user: { nickname: '本机作者' },
    });
    expect((await exchange(VERIFIER)).status).toBe(410);
    expect(await (await approve(address)).text()).toMatch(/<h1[^>]*>登录已过期</);
  });

  test('where the browser cannot open the workbench, the service does, and its page holds no link', async () => {
    const links: string[] = [];
    await startService({ openLink: (link) => links.push(link) });
    const state = 'l'.repeat(43);
    await call('/api/desktop-auth/start', { body: { state, codeChallenge: CHALLENGE } });
    const approval = {
      method: 'POST',
      headers: { Origin: address },
      body: new URLSearchParams({ state }),
    };
    const page = await (await fetch(`${address}/desktop-auth/approve`, approval)).text();
    expect(page).toContain('可以回到工作台了');
    expect(page).not.toContain('inkloom:');
    const codeVerifier = VERIFIER;
    const exchange = { state, code: codeOf(links.join()), codeVerifier };
    expect((await call('/api/desktop-auth/exchange', { body: exchange })).status).toBe(200);
  });

  test('without the right verifier fails, and uses the code up', async () => {
    const state = 's'.repeat(43);
    await call('/api/desktop-auth/start', { body: { state, codeChallenge: CHALLENGE } });
    const { url } = (await call('/__control/approve', { body: {} })).body;
    const exchange = (codeVerifier: string) =>
      call('/api/desktop-auth/exchange', { body: { state, code: codeOf(url), codeVerifier } });
    expect((await exchange('w'.repeat(43))).status).toBe(403);
    expect((await exchange(VERIFIER)).status).toBe(410);
  });

  test('lasts over a restart, ends with the sign-out, and leaves no token in the file', async () => {
    const token = await signIn();
    const { user } = (await call('/api/desktop-auth/me', { token })).body;
    expect(readFileSync(join(folder, 'state.json'), 'utf8')).not.toContain(token);
    await startService();
    expect((await call('/api/desktop-auth/me', { token })).body.user).toEqual(user);
    await call('/api/desktop-auth/logout', { token, method: 'POST' });
    expect((await call('/api/desktop-auth/me', { token })).status).toBe(401);
  });

  test('a damaged state file is put aside, not written over', async () => {
    writeFileSync(join(folder, 'state.json'), '{"accounts": [');
    await startService();
    await signIn();
    expect(readFileSync(join(folder, 'state.json.damaged'), 'utf8')).toBe('{"accounts": [');
  });
});

describe('a run', () => {
  test('practises with the words of the author, and is paid for when it ends', async () => {
    const session = await signIn();
    const before = (await call('/api/credits/balance', { token: session })).body;
    const { token } = await openRun(session);
    const question = { role: 'user', content: '（很长的提示）雾散了。' };

    const first = readStream((await ask(token, [question])).body);
    expect(first).toMatchObject({ finish: ['tool_calls'], tools: [{ name: 'apply_patch' }] });
    expect(JSON.parse(first.tools[0].arguments).input).toMatch(
      /^\*\*\* Begin Patch\n\*\*\* Add File: 正文\/.+\.md\n.*\n\+雾散了。\n.*\*\*\* End Patch\n$/s,
    );
    const answered = [
      question,
      { role: 'assistant', content: '', tool_calls: [] },
      { role: 'tool' },
    ];
    const second = readStream((await ask(token, answered)).body);
    expect(second).toMatchObject({ finish: ['stop'], tools: [] });
    expect(second.text).toContain('INKLOOM_MODEL_URL');
    expect(second.usage.total_tokens).toBeGreaterThan(0);

    const during = (await call('/api/credits/balance', { token: session })).body;
    expect(during).toMatchObject({ balance: before.balance, reserved: 1 });
    expect((await call('/api/ai/runs/complete', { token, body: { runId: 'run-1' } })).status).toBe(
      204,
    );
    expect((await ask(token, [question])).status).toBe(401);
    const after = (await call('/api/credits/balance', { token: session })).body;
    expect(after).toEqual({
      balance: before.balance - 1,
      reserved: 0,
      available: before.balance - 1,
    });
    expect((await call('/api/ai/runs/usage?runIds=run-1,run-2', { token: session })).body).toEqual({
      usage: [{ runId: 'run-1', chargedPoints: 1 }],
    });
    // A reply has cost what its helpers have cost.
    const helper = { runId: 'run-3', ...MESSAGE, parentRunId: 'run-1' };
    const { token: helping } = (await call('/api/ai/runs', { token: session, body: helper })).body;
    await ask(helping, [question]);
    expect((await call('/api/ai/runs/usage?runIds=run-1', { token: session })).body).toEqual({
      usage: [{ runId: 'run-1', chargedPoints: 2 }],
    });
    const ledger = await call('/api/credits/ledger?filter=expense&pageSize=1', { token: session });
    expect(ledger.body).toMatchObject({
      items: [{ amount: -1, balanceAfter: after.balance, category: 'conversation' }],
      hasMore: false,
    });
  });

  test('takes the steps that a test has set, though the agent shortens what it remembers', async () => {
    const session = await signIn();
    const { token } = await openRun(session);
    await call('/__control/script', { body: { steps: [{ text: '一' }, { error: '算力不足' }] } });
    await call('/__control/script', { body: { when: '地图', steps: [{ text: '二' }] } });
    const say = async (run: string, said: string, more?: object) =>
      readStream((await ask(run, [{ role: 'user', content: said }], more)).body);
    expect((await say(token, '你好')).text).toBe('一');
    expect((await say(token, '总结一下', { tools: [] })).text).toMatch(/不会总结/);
    expect((await say(token, '前面谈过：地图')).error).toBe('算力不足');
    const { token: next } = await openRun(session, 'run-2');
    expect((await say(next, '画一张地图')).text).toBe('二');
  });

  test('on the language model of the author, which sees its own name and key', async () => {
    const seen: { authorization?: string; body?: Record<string, unknown> } = {};
    let status = 200;
    const url = await listen(async (request, response) => {
      const chunks: Buffer[] = [];
      for await (const chunk of request) chunks.push(chunk);
      seen.authorization = request.headers.authorization;
      seen.body = JSON.parse(String(Buffer.concat(chunks)));
      response.writeHead(status, { 'Content-Type': 'text/event-stream' });
      if (status !== 200) return void response.end('{"error":{"message":"密钥不对：sk-own"}}');
      response.write('data: {"choices":[{"delta":{"content":"真的"},"finish_reason":"stop"}]}\n\n');
      response.end('data: {"choices":[],"usage":{"total_tokens": 25000}}\n\ndata: [DONE]\n\n');
    });
    await startService({ model: { url, key: 'sk-own', name: 'big-model', seesImages: false } });
    const session = await signIn();
    const { token, model, modelConfig } = await openRun(session);
    expect([model, modelConfig.input]).toEqual(['big-model', ['text']]);
    const hello = [{ role: 'user', content: '你好' }];
    expect(readStream((await ask(token, hello, { reasoning_effort: 'low' })).body).text).toBe(
      '真的',
    );
    expect(seen).toMatchObject({ authorization: 'Bearer sk-own', body: { model: 'big-model' } });
    expect(seen.body).not.toHaveProperty('reasoning_effort');
    expect((await call('/api/credits/balance', { token: session })).body.reserved).toBe(3);
    status = 401;
    expect(readStream((await ask(token, hello)).body).error).toBe(
      '语言模型返回错误（401）：密钥不对：[REDACTED]',
    );
  });
});

test('a model is stopped once nobody waits for its answer', async () => {
  let stopped = () => {};
  const isStopped = new Promise<void>((resolve) => {
    stopped = resolve;
  });
  const url = await listen((_request, response) => {
    response.on('close', stopped);
    response.write('data: {"choices":[{"delta":{"content":"雾"}}]}\n\n');
  });
  await startService({ model: { url, key: '', name: 'slow', seesImages: true } });
  const { token } = await openRun(await signIn());
  const abort = new AbortController();
  const response = await fetch(`${address}/v1/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: '{"stream":true}',
    signal: abort.signal,
  });
  await response.body?.getReader().read();
  abort.abort();
  await isStopped;
});

test('every refusal is a sentence that the pages may read', async () => {
  const token = await signIn();
  const refusals = [
    await call('/api/credits/balance'),
    await call('/api/nothing-of-ours', { token }),
    await call('/api/account/profile', { token, method: 'PATCH', body: { nickname: ' ' } }),
    await call('/api/account/profile', { token, method: 'PATCH' }),
  ];
  expect(refusals.map(({ status }) => status)).toEqual([401, 404, 422, 400]);
  for (const { headers, body } of refusals) {
    expect(headers.get('Access-Control-Allow-Origin')).toBe('*');
    expect(body.error).toMatch(/[\u4e00-\u9fff]/);
  }
});

test('an account keeps its name, picture and settings', async () => {
  const token = await signIn();
  const patch = { nickname: '阿树', avatarPreset: 'brillet-07' };
  const { user } = (await call('/api/account/profile', { token, method: 'PATCH', body: patch }))
    .body;
  expect(user).toMatchObject({
    nickname: '阿树',
    avatarUrl: expect.stringMatching(/\/avatars\/preset\/brillet-07\.png$/),
  });
  const form = new FormData();
  form.set('avatar', new File(['jpeg'], 'avatar', { type: 'image/jpeg' }));
  const uploaded = await fetch(`${address}/api/account/avatar`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: form,
  });
  expect((await uploaded.json()).user.avatarUrl).toBe('data:image/jpeg;base64,anBlZw==');
  const value = { pinnedExpertIds: ['a'] };
  await call('/api/account/preferences', { token, method: 'PUT', body: { key: 'k', value } });
  expect((await call('/api/account/preferences?key=k', { token })).body).toMatchObject({ value });
});

test('faults happen as often as asked: a status, a cut answer, a lost one', async () => {
  const token = await signIn();
  const path = '/api/credits';
  const balance = () =>
    call('/api/credits/balance', { token }).then(
      ({ status }) => status,
      () => 'cut',
    );
  await call('/__control/fault', { body: { path, status: 500, times: 2 } });
  expect([await balance(), await balance(), await balance()]).toEqual([500, 500, 200]);
  for (const dropAfter of [0, 5]) {
    await call('/__control/fault', { body: { path, dropAfter } });
    expect([await balance(), await balance()]).toEqual(['cut', 200]);
  }
  await startService({ isControllable: false });
  expect((await call('/__control/approve', { body: {} })).status).toBe(404);
});

test('a package is the same at every start, and its latest version moves when asked', async () => {
  const read = async () => (await call('/catalogues/community-registry.json')).body.skills[0];
  const first = await read();
  expect(first).toMatchObject({ id: 'dialogue-polish', latest: '1.0.0' });
  const offered = first.versions[0];
  const archive = await fetch(new URL(offered.packageUrl, `${address}/catalogues/`));
  const bytes = Buffer.from(await archive.arrayBuffer());
  expect(bytes.length).toBe(offered.packageSize);
  expect(`sha256-${createHash('sha256').update(bytes).digest('hex')}`).toBe(offered.checksum);
  await startService();
  expect(await read()).toEqual(first);
  await call('/__control/latest', { body: { id: first.id, version: '1.1.0' } });
  expect((await read()).latest).toBe('1.1.0');
});

test('a check-in and each task pay out once', async () => {
  // All of it on one day.
  vi.setSystemTime(new Date());
  const token = await signIn();
  const checkin = async () => (await call('/api/daily-checkin', { token })).body;
  expect(await checkin()).toMatchObject({ checkedIn: false, points: 20 });
  const claim = { token, method: 'POST' };
  expect((await call('/api/daily-checkin', claim)).body).toMatchObject({ points: 20 });
  expect((await call('/api/daily-checkin', claim)).status).toBe(409);
  expect(await checkin()).toMatchObject({ checkedIn: true, points: 20 });

  const signedWork = async () => {
    const { tasks } = (await call('/api/rewards/tasks', { token })).body;
    return tasks.find(({ key }: { key: string }) => key === 'signed_work').status;
  };
  expect(await signedWork()).toBe('available');
  const register = (Origin: string) =>
    fetch(`${address}/claim/signing`, { method: 'POST', headers: { Origin } });
  expect((await register('https://elsewhere.example')).status).toBe(403);
  for (let time = 0; time < 2; time += 1) await register(address);
  expect(await signedWork()).toBe('claimed');
  const { items } = (await call('/api/credits/ledger?filter=income', { token })).body;
  expect(items.map(({ amount }: { amount: number }) => amount)).toEqual([300, 20, 1000]);

  const path = join(folder, 'state.json');
  const state = JSON.parse(readFileSync(path, 'utf8'));
  const charge = { category: 'conversation', amount: -1, balanceAfter: 9 };
  state.accounts[0].ledger.push(...Array(5001).fill(charge));
  writeFileSync(path, JSON.stringify(state));
  await startService();
  expect([(await checkin()).checkedIn, await signedWork()]).toEqual([true, 'claimed']);
  vi.useRealTimers();
});

test('an invitation binds a friend once, and pays out when the friend begins to work', async () => {
  const inviter = await signIn();
  const friend = await signIn('林间');
  const statusOf = async (token: string) => (await call('/api/invitations/me', { token })).body;
  const { inviteCode } = await statusOf(inviter);
  const redeem = async (token: string, code: string) =>
    (await call('/api/invitations/redeem', { token, body: { inviteCode: code } })).body;
  expect(await redeem(friend, '')).toEqual({ error: 'invite_code_required' });
  expect(await redeem(friend, 'ZZZZZZZZ')).toEqual({ error: 'invite_code_invalid' });
  expect(await redeem(inviter, inviteCode)).toEqual({ error: 'invite_code_self' });
  expect(await redeem(friend, inviteCode)).toMatchObject({
    granted: true,
    points: 200,
    status: { hasRedeemed: true, invitationCompleted: false },
  });
  expect(await redeem(friend, inviteCode)).toEqual({ error: 'invite_already_redeemed' });
  expect((await statusOf(inviter)).records).toMatchObject([
    { maskedName: '林***', status: 'pending' },
  ]);
  const complete = { token: friend, method: 'POST' };
  for (let time = 0; time < 2; time += 1) await call('/api/invitations/complete', complete);
  expect((await statusOf(inviter)).progress.validCount).toBe(1);
  expect((await call('/api/credits/balance', { token: inviter })).body.balance).toBe(1300);
});
