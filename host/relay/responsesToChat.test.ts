import { expect, test } from 'vitest';
import type { JsonRecord } from '../../shared/jsonValues';
import { responsesToChat } from './responsesToChat';

const translate = (input: readonly unknown[], more: JsonRecord = {}) =>
  responsesToChat({ model: 'm', stream: true, input, ...more });

const said = (role: string, ...content: unknown[]) => ({ type: 'message', role, content });
const text = (words: string) => ({ type: 'input_text', text: words });
const image = (kib: number, name = '') => ({
  type: 'input_image',
  image_url: `data:image/png;base64,${name.padEnd((kib * 1024 * 4) / 3, 'A')}`,
});
const call = (id: string, name = 'exec') => ({
  type: 'function_call',
  call_id: id,
  name,
  arguments: '{}',
});
const output = (id: string, value: unknown) => ({
  type: 'function_call_output',
  call_id: id,
  output: value,
});
const chatCall = (id: string, name: string, args: string) => ({
  id,
  type: 'function',
  function: { name, arguments: args },
});

test.each<[string, unknown[], unknown[]]>([
  [
    'roles and parts; other parties become the system',
    [
      said('developer', text('规则')),
      said('user', text('写'), text('一章')),
      { role: 'user', content: '好' },
    ],
    [
      { role: 'system', content: [{ type: 'text', text: '规则' }] },
      {
        role: 'user',
        content: [
          { type: 'text', text: '写' },
          { type: 'text', text: '一章' },
        ],
      },
      { role: 'user', content: '好' },
    ],
  ],
  [
    'calls join the assistant message before them, and their answers follow',
    [
      said('assistant', { type: 'output_text', text: '先看' }),
      call('1'),
      { type: 'custom_tool_call', call_id: '2', name: 'patch', namespace: 'fs', input: 'x"' },
      output('1', '正文'),
      { type: 'custom_tool_call_output', call_id: '2', output: { ok: true } },
      call('3'),
    ],
    [
      {
        role: 'assistant',
        content: [{ type: 'text', text: '先看' }],
        tool_calls: [chatCall('1', 'exec', '{}'), chatCall('2', 'fs__patch', '{"input":"x\\""}')],
      },
      { role: 'tool', tool_call_id: '1', content: '正文' },
      { role: 'tool', tool_call_id: '2', content: '{"ok":true}' },
      { role: 'assistant', content: null, tool_calls: [chatCall('3', 'exec', '{}')] },
    ],
  ],
  [
    'thinking waits for the next assistant message or call, past what others say',
    [
      { type: 'reasoning', content: [], summary: [{ text: '甲' }, {}] },
      { type: 'reasoning', content: [{ text: '乙' }], summary: [{ text: '丙' }] },
      said('user', text('嗯')),
      call('1'),
    ],
    [
      { role: 'user', content: [{ type: 'text', text: '嗯' }] },
      {
        role: 'assistant',
        content: null,
        tool_calls: [chatCall('1', 'exec', '{}')],
        reasoning_content: '甲\n乙',
      },
    ],
  ],
  [
    'a picture that a tool shows goes out as a picture, behind the answers of all tools',
    [
      call('1'),
      call('2'),
      output('1', [{ type: 'input_image', image_url: 'data:,' }]),
      output('2', [text('无图')]),
    ],
    [
      {
        role: 'assistant',
        content: null,
        tool_calls: [chatCall('1', 'exec', '{}'), chatCall('2', 'exec', '{}')],
      },
      { role: 'tool', tool_call_id: '1', content: '图片见随后的消息。' },
      { role: 'tool', tool_call_id: '2', content: '[{"type":"input_text","text":"无图"}]' },
      { role: 'user', content: [{ type: 'image_url', image_url: { url: 'data:,' } }] },
    ],
  ],
])('%s', (_name, input, messages) => {
  expect(translate(input).messages).toEqual(messages);
});

test.each<[string, unknown[], string]>([
  ['six small ones', Array(6).fill(100), 'o.....'],
  ['a newest one that is too large', [100, 100, 100, 100, 5 * 1024], '....o'],
  ['an older small one behind a larger one', [100, 3 * 1024, 2 * 1024], '.o.'],
])('of the pictures of a thread the oldest are left out: %s', (_name, sizes, expected) => {
  const input = sizes.map((kib) => said('user', image(kib as number)));
  const parts = (translate(input).messages as { content: { type: string; text?: string }[] }[])
    .flatMap(({ content }) => content)
    .map(({ type, text }) =>
      type === 'image_url' ? '.' : text === '[历史图片已省略]' ? 'o' : '?',
    );
  expect(parts.join('')).toBe(expected);
});

/** What a model reads of these messages of an author, one after the other. */
const heard = (texts: readonly string[]) =>
  (translate(texts.map((words) => said('user', text(words)))).messages as JsonRecord[]).map(
    ({ content }) => (content as { text: string }[])[0]?.text,
  );

test('rules that a thread has heard already are not told again', () => {
  const agents = (digit: number) =>
    `## Agents\n\nSet parentRunToken exactly to: ${digit}-0000\nAsk.\n\n`;
  const offer = (...skills: readonly string[]) =>
    `${skills.map((name) => `--- available skill: /${name} ---\nDescription: ${name}\n\n`).join('')}\n`;
  const work = (model: string) => `Project: 雾渡\nModel: ${model}\n`;
  const task = (words: string) => `\nReferences:\nnone\n\nUser instruction:\n## Expert\n${words}`;
  const rules = '## Task Context\n\nWork.\n';
  const thread = [
    `## Expert\n\n甲\n\n${agents(1)}${offer('剧本', '故事')}${rules}${work('a')}${task('一')}`,
    `## Expert\n\n甲\n\n${agents(2)}${offer('剧本', '故事')}${rules}${work('a')}${task('二')}`,
    `## Expert\n\n乙\n\n${agents(3)}${offer('剧本')}${rules}${work('b')}${task('三')}`,
    `## Expert\n\n甲\n\n${agents(4)}${offer('剧本', '故事')}${rules}${work('b')}${task('四')}`,
  ];
  const same = '[与上文相同的规则已省略]\n';
  const gone = '[上文里的这些行已经没有]\n--- available skill: /故事 ---\n';
  expect(heard(thread)).toEqual([
    thread[0],
    same + task('二'),
    `## Expert\n\n乙\n\n${same}${work('b')}${gone}${task('三')}`,
    // Not what it said before the last one: expert 乙 would answer.
    `## Expert\n\n甲\n\n${same}--- available skill: /故事 --- [与上文相同，已省略]\n${same}${task('四')}`,
  ]);
  // A service need not read the same beginning twice, and a shortened thread begins with whole rules.
  expect(heard(thread.slice(0, 3))).toEqual(heard(thread).slice(0, 3));
  expect(heard(thread.slice(2))[0]).toBe(thread[2]);

  // The map of a work: one person more, one told of, one gone.
  const map = (...people: readonly string[]) =>
    `### 人物\n- roles ${people.length} 行\n${people.map((one) => `  ${one}\n`).join('')}\n${rules}${task('')}`;
  const cast = Array.from({ length: 30 }, (_, index) => `/roles[甲${index}]`);
  expect(
    heard([map(...cast), map('/roles[甲0] 已填 arc', ...cast.slice(2), '/roles[乙]')])[1],
  ).toBe(
    `### 人物 [与上文相同的行已省略]
  /roles[甲0] 已填 arc
  /roles[乙]
[上文里的这些行已经没有]
  /roles[甲0]
  /roles[甲1]
${same}${task('')}`,
  );
});

test('a file that is attached once more as it was is not told again', () => {
  // An outline that comes with each message, here with a rule in its text, and what lies beside it.
  const outline = `File @大纲.md: 大纲.md\n第一卷\n\n---\n\n${'雾从河上来。'.repeat(9)}`;
  const rules = '## Task Context\n\nWork.\n';
  const changed = '## Files that others have changed since you wrote them\n- 第一章.md\n\n';
  const write = (...attached: readonly string[]) =>
    `${rules}\nReferences:\nnone\n\nReferenced content:\n${attached.join('\n\n---\n\n')}\n\n${changed}\nUser instruction:\n写`;
  const chapter = (words: string) => `File @第一章.md: 第一章.md\n${words}`;
  const known = 'File @大纲.md: 大纲.md\n[与上次附上时相同，已省略]';
  const attached = [
    write(outline, chapter('雾。')),
    write(chapter('雾散了。'), outline),
    write('none'),
    write(`${outline}完。`),
    write(outline),
  ];
  const same = '[与上文相同的规则已省略]\n';
  expect(heard(attached).map((words) => words?.replace(same, rules))).toEqual([
    attached[0],
    write(chapter('雾散了。'), known),
    ...attached.slice(2),
  ]);
});

test('messages that failed one after another tell the same history once', () => {
  const rules = '## Task Context\n\nWork.\n';
  const ask = (history: string, words: string) =>
    `${rules}\nReferences:\nnone\n\nReferenced content:\nnone\n\n## Conversation history (same thread, oldest first)\n${history}\n---\n\nUser instruction:\n${words}`;
  const half = `User: 写第一章\nAssistant: ${'雾从河上来。'.repeat(99)}`;
  const failed = '\nUser: 继续\nAssistant: # 对话执行失败';
  expect(heard([ask(half, '继续'), ask(half + failed, '继续'), ask('User: 换一章', '写')])).toEqual(
    [
      ask(half, '继续'),
      ask(`[与上文相同，已省略]${failed}`, '继续').replace(rules, '[与上文相同的规则已省略]\n'),
      ask('User: 换一章', '写').replace(rules, '[与上文相同的规则已省略]\n'),
    ],
  );
});

test.each([
  ['{"cmd":"ls"}', '{"cmd":"ls"}'],
  ['{"cmd":"ls', '{"input":"{\\"cmd\\":\\"ls"}'],
  ['["ls"]', '{"input":"[\\"ls\\"]"}'],
  [' ', '{}'],
  [undefined, '{}'],
])('a call with the arguments %j goes out with %s', (args, expected) => {
  const [message] = translate([{ ...call('1'), arguments: args }]).messages as JsonRecord[];
  expect(message?.tool_calls).toEqual([chatCall('1', 'exec', expected)]);
});

test('tools are offered under one flat name each, a later one in the place of an earlier', () => {
  const tool = (name: string, more = {}) => ({ type: 'function', name, parameters: {}, ...more });
  // Only its grammar tells how the text has to look.
  const format = { type: 'grammar', syntax: 'lark', definition: 'start: line' };
  const patchTool = { type: 'custom', name: 'b', description: 'Edits.', format };
  const answer = translate(
    [{ type: 'additional_tools', tools: [tool('a', { description: 'new' })] }],
    {
      instructions: '写作',
      reasoning: { effort: 'low' },
      tools: [
        tool('a', { description: 'old' }),
        { type: 'namespace', name: 'mcp', tools: [patchTool] },
        tool('list_mcp_resources'),
      ],
    },
  );
  expect(answer).toMatchObject({
    model: 'm',
    messages: [{ role: 'system', content: '写作' }],
    stream_options: { include_usage: true },
    tool_choice: 'auto',
    parallel_tool_calls: false,
    reasoning_effort: 'low',
    tools: [
      { function: { name: 'a', description: 'new' } },
      {
        function: {
          name: 'mcp__b',
          description: 'Edits.\n\nstart: line',
          parameters: { required: ['input'] },
        },
      },
    ],
  });
  expect(translate([])).toEqual({
    model: 'm',
    messages: [],
    stream: true,
    stream_options: { include_usage: true },
  });
});

test.each<[JsonRecord, string]>([
  [{ input: '写' }, 'Codex 请求必须使用流式 Responses input'],
  [{ input: [], stream: false }, 'Codex 请求必须使用流式 Responses input'],
  [{ input: [{ type: 'item_reference' }] }, '不支持的 Codex 输入类型：item_reference'],
  [{ input: [said('user', { type: 'input_file' })] }, '不支持的 Codex 内容类型：input_file'],
  [{ input: [], tools: [{ type: 'web_search' }] }, '不支持远程托管工具'],
])('refuses what it cannot say: %j', (request, message) => {
  expect(() => responsesToChat({ stream: true, ...request })).toThrow(message);
});
