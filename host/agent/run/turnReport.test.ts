import { beforeEach, expect, test } from 'vitest';
import type { ReasoningHooks } from '../../relay/localAiBridge';
import type { ThreadItem } from '../codex/codexProgram';
import type { AgentRun } from './agentRun';
import { createTurnReport } from './turnReport';

type Told = { readonly type: string; readonly items?: readonly object[] };
let recorded: Told[];
let pushed: Told[];
let report: ReturnType<typeof createTurnReport>;

beforeEach(() => {
  recorded = [];
  pushed = [];
  const run = {
    project: { folderPath: process.cwd() },
    active: { streamedAssistantText: '' },
    record: async (event: Told) => void recorded.push(event),
    push: (event: Told) => void pushed.push(event),
  };
  report = createTurnReport(run as unknown as AgentRun, 't1-');
});

const tell = (phase: 'started' | 'updated' | 'completed', item: object) =>
  report.onEvent({ type: `item.${phase}`, item: { id: '0', ...item } as ThreadItem });

test('an answer grows, may be put differently, and is recorded once', async () => {
  const say = (text: string) => ({ type: 'agent_message', text });
  await tell('started', say('雾'));
  await tell('updated', say('雾很大'));
  await tell('completed', say('大雾'));
  expect(pushed).toEqual([
    { type: 'assistant-delta', messageId: 't1-0', sequence: 1, delta: '雾' },
    { type: 'assistant-delta', messageId: 't1-0', sequence: 2, delta: '很大' },
    { type: 'assistant-snapshot', messageId: 't1-0', content: '大雾' },
  ]);
  expect(recorded).toMatchObject([{ items: [{ id: 't1-0', kind: 'text', text: '大雾' }] }]);
});

test('a command shows as it was meant, with the files that it read', async () => {
  const item = {
    type: 'command_execution',
    command: "/bin/bash -c 'cat package.json'",
    aggregated_output: '',
  };
  await tell('started', { ...item, exit_code: null, status: 'in_progress' });
  await tell('completed', { ...item, exit_code: 0, status: 'completed' });
  await tell('completed', { ...item, exit_code: 2, status: 'failed' });
  expect(recorded.map(({ type }) => type)).toEqual([
    'tool',
    'model-trace',
    'tool',
    'read',
    'model-trace',
    'tool',
    'model-trace',
  ]);
  const call = { toolName: 'exec', toolCallId: 't1-0', input: 'cat package.json' };
  expect(recorded.flatMap(({ items = [] }) => items)).toMatchObject([
    { ...call, status: 'pending' },
    { ...call, status: 'success', output: '（无输出）' },
    { ...call, status: 'error' },
  ]);
});

test.each([
  [
    {
      type: 'mcp_tool_call',
      tool: 'detect',
      arguments: { text: 'a' },
      error: { message: '坏了' },
      status: 'failed',
    },
    { status: 'error', toolName: 'detect', input: '{"text":"a"}', output: '坏了' },
  ],
  [
    {
      type: 'mcp_tool_call',
      tool: 'detect',
      arguments: {},
      result: { content: [] },
      status: 'completed',
    },
    { status: 'success', output: '[]' },
  ],
  [
    { type: 'file_change', changes: [{ path: 'a.md', kind: 'add', more: 1 }], status: 'completed' },
    {
      status: 'success',
      toolName: 'apply_patch',
      input: '{"changes":[{"path":"a.md","kind":"add"}],"texts":[]}',
    },
  ],
])('%j is a step', async (item, expected) => {
  await tell('completed', item);
  expect(recorded.at(-1)?.items).toMatchObject([expected]);
});

test('a plan shows what is done; mere notices are no errors', async () => {
  await tell('updated', {
    type: 'todo_list',
    items: [{ text: '列纲', completed: true }, { text: '写' }],
  });
  await tell('completed', { type: 'error', message: 'Heads up: Long threads and compactions' });
  await tell('completed', { type: 'error', message: '坏了' });
  expect(recorded).toEqual([
    { type: 'plan', steps: ['✓ 列纲', '写'] },
    { type: 'error', message: '坏了' },
  ]);
});

test('thoughts come from the relay when it hears them, else from the agent', async () => {
  let hooks: ReasoningHooks | undefined;
  report.followModel((given) => {
    hooks = given;
    return true;
  });
  await tell('completed', { type: 'reasoning', text: '想' });
  expect(recorded).toEqual([]);
  await hooks?.onDelta('想', 'r');
  await hooks?.onDone('想好了', 'r');
  expect(pushed).toMatchObject([
    { type: 'thinking-delta', itemId: 't1-r', delta: '想' },
    { type: 'thinking-snapshot', content: '想好了' },
  ]);
  expect(recorded).toMatchObject([{ items: [{ id: 't1-r', kind: 'thinking', text: '想好了' }] }]);

  report.followModel(() => false);
  await tell('completed', { type: 'reasoning', text: '想' });
  expect(recorded).toHaveLength(2);
});

test('an answer that the relay hears is told as it comes, and recorded under the same id', async () => {
  let hooks: ReasoningHooks | undefined;
  report.followModel((given) => {
    hooks = given;
    return true;
  });
  await hooks?.onAnswer?.('灯灭', 'm');
  await hooks?.onAnswer?.('灯灭了。', 'm');
  await tell('completed', { type: 'agent_message', text: '灯灭了。' });
  await tell('completed', { type: 'agent_message', text: '没听见的' });
  expect(pushed).toMatchObject([
    { type: 'assistant-delta', messageId: 't1-m', delta: '灯灭' },
    { type: 'assistant-delta', messageId: 't1-m', delta: '了。' },
    { type: 'assistant-delta', messageId: 't1-0', delta: '没听见的' },
  ]);
  expect(recorded).toMatchObject([
    { items: [{ id: 't1-m', kind: 'text', text: '灯灭了。' }] },
    { items: [{ id: 't1-0' }] },
  ]);
});
