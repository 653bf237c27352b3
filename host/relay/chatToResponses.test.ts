import { expect, test, vi } from 'vitest';
import type { JsonRecord } from '../../shared/jsonValues';
import { chatToResponses, type ReasoningHooks } from './chatToResponses';

const usage = {
  prompt_tokens: 7,
  completion_tokens: 5,
  total_tokens: 12,
  prompt_tokens_details: { cached_tokens: 3 },
};
const END = [{ choices: [{ finish_reason: 'stop', delta: {} }] }, { choices: [], usage }];
const delta = (fields: JsonRecord) => ({ choices: [{ delta: fields }] });
const called = (index: number, id: string | undefined, name: string, args: string) =>
  delta({ tool_calls: [{ index, id, function: { name, arguments: args } }] });

const tools = [
  { type: 'function', name: 'exec' },
  { type: 'custom', name: 'patch' },
  {
    type: 'namespace',
    name: 'mcp',
    tools: ['ask', 'write-page', 'look'].map((name) => ({ type: 'function', name })),
  },
  { type: 'namespace', name: 'web', tools: [{ type: 'function', name: 'look' }] },
];

async function* arriving(...chunks: (JsonRecord | string)[]) {
  for (const chunk of chunks) {
    const frame = typeof chunk === 'string' ? chunk : `data: ${JSON.stringify(chunk)}\n\n`;
    yield new TextEncoder().encode(frame);
  }
}

async function translate(
  body: AsyncIterable<Uint8Array>,
  hooks?: ReasoningHooks,
): Promise<JsonRecord[]> {
  const events: JsonRecord[] = [];
  for await (const event of chatToResponses(body, { tools }, hooks)) {
    const [, name, data = ''] = /^event: (\S+)\ndata: (.*)\n\n$/s.exec(event) ?? [];
    events.push(JSON.parse(data));
    expect(events.at(-1)?.type).toBe(name);
  }
  return events;
}

/** The finished items of an answer, without the ids that are new each time. */
const outputOf = (events: readonly JsonRecord[]) => {
  const response = events.at(-1)?.response as { output: JsonRecord[] } | undefined;
  return response?.output.map(({ id: _, status: __, ...item }) => item);
};

test('thinking, text and a call arrive as they come and end in the order of their places', async () => {
  const heard: string[] = [];
  const events = await translate(
    arriving(
      delta({ reasoning_content: '想' }),
      delta({ reasoning_summary: '先' }),
      delta({ reasoning_content: '了' }),
      delta({ content: '好' }),
      delta({ content: '的' }),
      called(0, 'c1', 'mcp__', '{"q"'),
      called(0, undefined, 'ask', ':1}'),
      ...END,
      'data: [DONE]\n\n',
    ),
    {
      onDelta: async (text, id) => void heard.push(`${id.slice(0, 8)} ${text}`),
      onDone: async (text) => void heard.push(`done ${text}`),
      onAnswer: async (text, id) => void heard.push(`${id.slice(0, 4)} ${text}`),
    },
  );
  expect(events.map(({ type, output_index: at }) => `${type} ${at ?? ''}`.trim())).toEqual([
    'response.created',
    'response.output_item.added 0',
    'response.reasoning_summary_text.delta 0',
    'response.reasoning_summary_text.delta 0',
    'response.output_item.added 1',
    'response.output_text.delta 1',
    'response.output_text.delta 1',
    'response.output_item.done 1',
    'response.reasoning_summary_text.done 0',
    'response.output_item.done 0',
    'response.output_item.done 2',
    'response.completed',
  ]);
  expect(outputOf(events)).toEqual([
    {
      type: 'reasoning',
      summary: [{ type: 'summary_text', text: '先' }],
      content: [{ type: 'reasoning_text', text: '想了' }],
    },
    {
      type: 'message',
      role: 'assistant',
      content: [{ type: 'output_text', text: '好的', annotations: [] }],
    },
    { type: 'function_call', call_id: 'c1', name: 'ask', namespace: 'mcp', arguments: '{"q":1}' },
  ]);
  expect(events.at(-1)).toMatchObject({
    response: {
      usage: {
        input_tokens: 7,
        output_tokens: 5,
        total_tokens: 12,
        input_tokens_details: { cached_tokens: 3 },
        output_tokens_details: { reasoning_tokens: 0 },
      },
    },
  });
  expect(heard).toEqual(['rs-live- 想', 'rs-live- 先', 'msg_ 好', 'msg_ 好的', 'done 想先']);
});

test.each([
  ['patch', '{"input":"*** 补丁"}', { type: 'custom_tool_call', input: '*** 补丁' }],
  ['patch', '{"input":1}', { type: 'custom_tool_call', input: '{"input":1}' }],
  ['patch', '*** 补丁', { type: 'custom_tool_call', input: '*** 补丁' }],
  ['patch', '{"input":"***\n\t补丁"}', { type: 'custom_tool_call', input: '***\n\t补丁' }],
  ['exec', '{\n"a":"\\"雾\\"\n"}', { arguments: '{\n"a":"\\"雾\\"\\n"}' }],
  ['exec', '{"a":"雾\n', { arguments: '{"a":"雾\n' }],
  ['exec', '', { type: 'function_call', arguments: '{}' }],
  ['write_page', '{}', { name: 'write-page', namespace: 'mcp' }],
  ['ask', '{}', { name: 'ask', namespace: 'mcp' }],
  ['look', '{}', { type: 'function_call', name: 'look' }],
  ['rm', '{}', { type: 'function_call', name: 'rm' }],
])('the call of %s with %j reaches the tool', async (name, args, expected) => {
  const onCalls = vi.fn();
  const hooks = { onDelta: vi.fn(), onDone: vi.fn(), onCalls };
  const events = await translate(arriving(called(0, 'c', name, args), ...END), hooks);
  expect(outputOf(events)).toMatchObject([expected]);
  // Whoever asks the workbench writes nothing meanwhile.
  expect(onCalls).toHaveBeenCalledTimes('namespace' in expected ? 0 : 1);
});

const NEW = '*** Add File: C:\\书\\第3章:谁在敲门?.md\n+她说: 谁?\n';
const RENAMED = '*** Update File: EP1.md\n*** Move to: ep1.md\n@@\n+雾\n';

async function callOn(system: string, name: string, args: string) {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: system });
  try {
    return outputOf(await translate(arriving(called(0, 'c', name, args), ...END)));
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
}

test.each([
  ['linux', NEW, NEW],
  ['win32', NEW, '*** Add File: C:\\书\\第3章：谁在敲门？.md\n+她说: 谁?\n'],
  ['linux', RENAMED, RENAMED],
  ['linux', RENAMED.replace('ep1', './EP1'), '*** Update File: EP1.md\n@@\n+雾\n'],
  ['darwin', RENAMED, '*** Update File: EP1.md\n@@\n+雾\n'],
])('on %s, a patch that would lose a text is mended', async (system, input, expected) => {
  expect(await callOn(system, 'patch', input)).toMatchObject([{ input: expected }]);
});

const READ = '{"cmd":"Get-Content 雾.md"}';
const IN_CMD = '{"cmd":"type 雾.md","shell":"cmd"}';
const IN_NEWER = '{"cmd":"Get-Content 雾.md","shell":"pwsh"}';
const PATCH = '{"cmd":"apply_patch <<EOF\\n*** Begin Patch"}';
const inUtf8 = (args: string) =>
  args.replace('Get', "$PSDefaultParameterValues['*:Encoding']='utf8'; Get");

test.each([
  ['linux', READ, READ],
  ['win32', READ, inUtf8(READ)],
  ['win32', IN_NEWER, inUtf8(IN_NEWER)],
  ['win32', IN_CMD, IN_CMD],
  ['win32', PATCH, PATCH],
])('on %s, %s reads UTF-8', async (system, args, expected) => {
  expect(await callOn(system, 'exec', args)).toMatchObject([{ arguments: expected }]);
});

test('bytes may break anywhere: between frames, lines and the bytes of a character', async () => {
  const stream = [delta({ content: '雾渡' }), ...END]
    .map((chunk) => `: ping\r\ndata: ${JSON.stringify(chunk)}\r\n\r\n`)
    .join('');
  async function* single() {
    for (const byte of new TextEncoder().encode(stream)) yield Uint8Array.of(byte);
  }
  expect(outputOf(await translate(single()))).toMatchObject([{ content: [{ text: '雾渡' }] }]);
});

test.each<[string, (JsonRecord | string)[]]>([
  ['模型流未完整结束或缺少用量，禁止自动重试', [delta({ content: '半' }), END[0] as JsonRecord]],
  ['模型流未完整结束或缺少用量，禁止自动重试', [delta({ content: '半' }), END[1] as JsonRecord]],
  ['算力不足', [delta({ content: '半' }), { error: { message: '算力不足' } }, ...END]],
  ['模型请求失败', [{ error: {} }]],
  ['模型工具调用不完整', [called(0, undefined, 'exec', '{}'), ...END]],
  ['模型流事件过大', ['x'.repeat(8 * 1024 * 1024 + 1)]],
  ['JSON', ['data: {\n\n']],
])('fails with %s and lets go of the service', async (message, chunks) => {
  let isOpen = true;
  async function* body() {
    try {
      yield* arriving(...chunks);
    } finally {
      isOpen = false;
    }
  }
  await expect(translate(body())).rejects.toThrow(message);
  expect(isOpen).toBe(false);
});
