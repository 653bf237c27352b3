import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isRecord, type JsonRecord } from '../../shared/jsonValues';
import { LocalAiBridge } from './localAiBridge';
import { askOwnEndpoint } from './ownEndpoint';

const KEY = 'sk-of-the-author';

let answer: (response: ServerResponse, request: JsonRecord) => unknown;
const endpoint = createServer(async (request, response) => {
  answer(response, (await json(request)) as JsonRecord);
});
const relay = new LocalAiBridge(askOwnEndpoint);
let url: string;
beforeAll(async () => {
  await new Promise<void>((ready) => endpoint.listen(0, '127.0.0.1', ready));
  url = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}/v1`;
});
afterAll(async () => {
  await relay.close();
  endpoint.closeAllConnections();
  endpoint.close();
});

let lastRun = 0;
/** What the agent program reads at the end of an answer. */
async function ask(upstreamBaseUrl = url) {
  const { baseUrl, token } = await relay.registerRun({
    runId: `run-${++lastRun}`,
    upstreamToken: KEY,
    upstreamBaseUrl,
    authMode: 'custom',
    isCurrentSession: () => true,
    onComplete: async () => {},
  });
  const tools = ['exec', 'look'].map((name) => ({ type: 'function', name }));
  const said = {
    type: 'message',
    role: 'assistant',
    content: [{ type: 'output_text', text: '好' }],
  };
  const input = [{ type: 'reasoning', summary: [{ text: '想' }] }, said];
  const response = await fetch(`${baseUrl}/responses`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ model: 'm', stream: true, input, tools }),
  });
  const [, last = ''] = /.*data: (.*)\n\n$/s.exec(await response.text()) ?? [];
  const { error, output = [], usage } = JSON.parse(last).response;
  const told = (output as JsonRecord[]).map(
    ({ content, summary, name, arguments: args }) =>
      [content ?? summary].flat().find(isRecord)?.text ?? `${name} ${args}`,
  );
  return { told: error ? error.message : told, usage };
}

const DONE = 'data: [DONE]\n\n';
const frame = (chunk: object) => `data: ${JSON.stringify(chunk)}\n\n`;
const piece = (delta: object, finish_reason: string | null = null) =>
  frame({ choices: [{ index: 0, delta, finish_reason }] });
const call = (index: number, id: string | null, name: string | undefined, args: string) =>
  piece({ tool_calls: [{ index, id, function: { name, arguments: args } }] });
const usage = { prompt_tokens: 7, completion_tokens: 5, total_tokens: 12 };
const END = piece({}, 'stop') + frame({ choices: [], usage }) + DONE;

test.each<[string, string, string | readonly string[]]>([
  ['counts nothing', piece({ content: '雾散了。' }) + piece({}, 'stop') + DONE, ['雾散了。']],
  [
    'counts wrongly',
    piece({ content: '雾散了。' }, 'stop') + frame({ usage: { ...usage, total_tokens: 0 } }),
    ['雾散了。'],
  ],
  [
    'answers in one piece',
    JSON.stringify({
      choices: [{ message: { content: '雾散了。' }, finish_reason: 'stop' }],
      usage,
    }),
    ['雾散了。'],
  ],
  [
    'ends with the whole answer once more',
    piece({ content: '雾散' }) +
      piece({ content: '了。' }) +
      frame({ choices: [{ message: { content: '雾散了。' }, finish_reason: 'stop' }], usage }),
    ['雾散了。'],
  ],
  ['forgets the last blank line', piece({ content: '雾散了。' }, 'stop').trimEnd(), ['雾散了。']],
  [
    'thinks under another name',
    piece({ reasoning: '想' }) + piece({ content: '好' }) + END,
    ['想', '好'],
  ],
  [
    'puts its thinking into the answer',
    piece({ content: '<thi' }) +
      piece({ content: 'nk>想</th' }) +
      piece({ content: 'ink>\n\n好<think>' }) +
      END,
    ['想', '好<think>'],
  ],
  ['answers in parts', piece({ content: [{ type: 'text', text: '好' }] }) + END, ['好']],
  [
    'gives the arguments as they are',
    piece({ tool_calls: [{ id: 'a', function: { name: 'exec', arguments: { a: 1 } } }] }) + END,
    ['exec {"a":1}'],
  ],
  [
    'gives several calls one place',
    call(0, 'a', 'exec', '{"a":') +
      call(0, null, undefined, '"mkdir 卷"}') +
      call(0, 'b', 'exec', '{"a":') +
      call(0, null, undefined, '"ls 卷"}') +
      END,
    ['exec {"a":"mkdir 卷"}'],
  ],
  [
    'calls several tools at once',
    call(0, 'a', 'exec', '{"a"') +
      call(1, 'b', 'look', '{}') +
      call(0, null, undefined, ':1}') +
      END,
    ['exec {"a":1}'],
  ],
  [
    'repeats the name of the tool and its own id',
    call(0, 'a', 'exec', '{"a"') + call(0, 'a', 'exec', ':1}') + call(0, 'a', 'exec', '') + END,
    ['exec {"a":1}'],
  ],
  ['gives a call no id', call(0, null, 'exec', '{}') + END, ['exec {}']],
  [
    'has no more room',
    piece({ content: '雾' }) + piece({}, 'length') + DONE,
    ['雾\n\n（回答到了模型的长度上限，在这里中断。回复「继续」可以接着写。）'],
  ],
  [
    'has no more room for its call',
    call(0, 'a', 'exec', '{"chapter":"雾里') + piece({}, 'length') + DONE,
    [
      '\n\n（写到了模型的长度上限，这一步没有写完，所以没有执行。长的内容要分成几段，一段一段写入。）',
      'exec {"chapter":"雾里',
    ],
  ],
  [
    'will not go on',
    piece({ content: '雾里的人' }) + piece({}, 'content_filter') + DONE,
    ['雾里的人\n\n（回答被语言模型的内容审核在这里截断。请换个说法，或换一个模型再试。）'],
  ],
  [
    'will not say it',
    piece({ content: '' }, 'sensitive') + DONE,
    '语言模型的内容审核拦下了这次回答。请换个说法，或换一个模型再试。',
  ],
  [
    'only thinks',
    piece({ reasoning_content: '想' }) + END,
    '语言模型什么也没有回答。请再发一次，或换一个模型再试。',
  ],
  [
    'breaks off with a reason',
    piece({ content: '雾' }) + frame({ error: { message: `no credit on ${KEY}` } }),
    '语言模型中断了回答：no credit on [REDACTED]',
  ],
  [
    'refuses with the status of success',
    '{"code":1001,"msg":"令牌已过期"}',
    '语言模型中断了回答：令牌已过期',
  ],
  [
    'is a web page',
    '<!doctype html><title>Welcome</title>',
    expect.stringContaining('网络可能要先登录'),
  ],
  ['breaks off', piece({ content: '雾' }), '模型流未完整结束或缺少用量，禁止自动重试'],
])('an endpoint that %s', async (_name, body, expected) => {
  answer = (response) => response.end(body);
  const answered = await ask();
  expect(answered.told).toEqual(expected);
  if (Array.isArray(expected)) expect(answered.usage.total_tokens).toBeGreaterThan(5);
});

test.each<[string, string, boolean]>([
  ['begins another call', call(1, 'b', 'exec', '{"chapter":"'), true],
  ['begins it in the same place', call(0, 'b', 'exec', '') + call(0, null, '', '{"ch'), true],
  ['has made another call', call(1, 'b', 'look', '{"b":2}'), false],
  ['ends its call with an empty piece', call(0, 'a', 'exec', ''), false],
])('a model that %s is only cut off where it writes what nobody runs', async (_, rest, isCut) => {
  const left = new Promise((closed) => {
    answer = (response) => {
      response.once('close', () => closed(!response.writableFinished));
      response.write(call(0, 'a', 'exec', '{"a":1}') + rest);
      if (!isCut) response.end(END);
    };
  });
  const answered = await ask();
  expect(answered.told).toEqual(['exec {"a":1}']);
  expect(await left).toBe(isCut);
  // What an endpoint tells of the cost is never lost for nothing.
  expect(answered.usage.total_tokens === usage.total_tokens).toBe(!isCut);
});

test('a model whose thinking has only its last mark is known by its first answer', async () => {
  const say = (...pieces: string[]) => pieces.map((content) => piece({ content })).join('');
  const LONE = say('他想', '要雾。</th', 'ink>\n', '\n雾<b');
  const told = async (body: string) => {
    answer = (response) => response.end(body);
    return (await ask()).told;
  };
  expect(await told(LONE + END)).toEqual(['雾<b', '他想要雾。']);
  expect(await told(LONE + call(0, 'a', 'exec', '{}') + END)).toEqual([
    '他想要雾。',
    '雾<b',
    'exec {}',
  ]);
  const cut = await told(say('他想') + piece({}, 'length') + DONE);
  expect(cut).toEqual(['他想', expect.stringContaining('长度上限')]);
  // Without any mark it was the answer, and so is the next from its first word.
  expect(await told(say('雾', '散了') + call(0, 'a', 'exec', '{}') + END)).toEqual([
    '雾散了',
    '雾散了',
    'exec {}',
  ]);
  expect(await told(say('雾', '散了') + END)).toEqual(['雾散了']);
});

test('a call without end behind one that never becomes whole is given up', async () => {
  answer = (response) =>
    response.end(call(0, 'a', 'exec', '{"a"') + call(1, 'b', 'exec', 'x'.repeat(500_000)) + END);
  expect((await ask()).told).toContain('没有尽头');
});

test('an endpoint that refuses says why, without the key that it quotes', async () => {
  answer = (response) =>
    response.writeHead(401).end(JSON.stringify({ error: { message: `no such key: ${KEY}` } }));
  expect((await ask()).told).toBe('语言模型返回错误（401）：no such key: [REDACTED]');
  expect((await ask('http://127.0.0.1:1/v1')).told).toBe(
    '无法连接语言模型（127.0.0.1:1），请检查地址和网络。',
  );
});

test('an endpoint that knows only the plain fields is asked plainly from then on', async () => {
  const refused: boolean[] = [];
  answer = (response, request) => {
    const isRefused = /parallel_tool_calls|stream_options|reasoning_content/.test(
      JSON.stringify(request),
    );
    refused.push(isRefused);
    response.statusCode = isRefused ? 422 : 200;
    response.end(isRefused ? '{"detail":"extra fields"}' : piece({ content: '好' }) + END);
  };
  expect((await ask()).told).toEqual(['好']);
  expect((await ask()).told).toEqual(['好']);
  expect(refused).toEqual([true, false, false]);
});
