import { expect, test } from 'vitest';
import { answeredCalls } from './answeredCalls';

const called = (name: string, args = '{}', more = {}) => ({
  type: 'function_call',
  call_id: 'call_0',
  name,
  arguments: args,
  ...more,
});
const answered = (output: unknown) => ({
  type: 'function_call_output',
  call_id: 'call_0',
  output,
});
const parts = (...texts: string[]) => texts.map((text) => ({ type: 'input_text', text }));
const patch = '*** Begin Patch';
const unknown = [
  called('rename_chapter', '{"to":2}'),
  answered('unsupported call: rename_chapter'),
];

test.each<[string, readonly object[], readonly object[]]>([
  [
    'a tool that nobody has',
    unknown,
    [
      {
        name: 'rename_chapter',
        input: '{"to":2}',
        answer: 'unsupported call: rename_chapter',
      },
    ],
  ],
  [
    'a patch that does not fit',
    [
      { type: 'custom_tool_call', call_id: 'p', name: 'apply_patch', input: patch },
      {
        type: 'custom_tool_call_output',
        call_id: 'p',
        output: 'apply_patch verification failed: no such lines',
      },
    ],
    [{ name: 'apply_patch', input: patch }],
  ],
  [
    'a tool of the workbench, which is answered for in parts',
    [
      called('detect', '{"text":', { namespace: 'mcp__inkloom' }),
      answered(parts('Wall time: 0.0 seconds', 'err: EOF while parsing a value')),
    ],
    [{ name: 'mcp__inkloom__detect', input: '{"text":' }],
  ],
  [
    'a look at a picture that is not there',
    [called('view_image'), answered('unable to locate image at `无.png`')],
    [{ name: 'view_image' }],
  ],
  [
    'no look at one that is',
    [called('view_image'), answered([{ type: 'input_image', image_url: 'data:' }])],
    [],
  ],
  [
    'each of several, by a model that gives them one id',
    [...unknown, called('exec_command', '{"cmd'), answered('failed to parse function arguments: ')],
    [{ name: 'exec_command' }],
  ],
  ['none that were told before', [...unknown, { role: 'user', content: '继续' }], []],
  ['no look at a running command', [called('write_stdin'), answered('Chunk ID: 8f2a\n')], []],
  [
    'no text that speaks of one',
    [called('exec_command'), answered('Chunk ID: 1\nunsupported call: x')],
    [],
  ],
])('refused is %s', (_what, input, expected) => {
  const refused = answeredCalls({ input }).filter(({ isRefused }) => isRefused);
  expect(refused).toHaveLength(expected.length);
  expect(refused).toMatchObject(expected);
});
