import '../scripts/unitSetup';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { localAiBridge } from '../host/relay/localAiBridge';
import { startService } from '../scripts/service.mjs';
import type { JsonRecord } from '../shared/jsonValues';
import { openAgent } from './agentTurn';

// Models that are not ours call tools by halves, by the wrong name and all at once. What the agent
// program makes of that, only the program itself can show.

const call = (index: number, name: string, args: object | string) => ({
  index,
  id: `call-${name}-${index}`,
  function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
});
const run = (index: number, cmd: string) => call(index, 'exec_command', { cmd });
const steps = [
  { tool_calls: [call(0, 'exec_command', '{"cmd": "ls')] },
  { tool_calls: [call(0, 'web_search', { query: '雾' })] },
  { tool_calls: [call(0, 'rename_chapter', { from: 1 })] },
  { tool_calls: [call(0, 'apply_patch', { input: '*** Begin Patch\n*** End' })] },
  { tool_calls: [call(0, 'detect', '{"text": "雾')] },
  { tool_calls: [call(0, 'view_image', { path: '雾.png' })] },
  { tool_calls: [call(0, 'exec_command', { cmd: 'ls', workdir: '/none' })] },
  { tool_calls: [call(0, 'write_stdin', { session_id: 1 })] },
  { tool_calls: [run(0, 'exit 3')] },
  { tool_calls: [run(0, 'sleep 0.3 && mkdir 卷一'), run(1, 'echo 雾 > 卷一/第一章.md')] },
  { tool_calls: [run(0, 'echo 雾 > 卷一/第一章.md')] },
  { content: '写好了。' },
];

interface Message {
  readonly role: string;
  readonly content: unknown;
  readonly tool_calls?: readonly { readonly function: { readonly arguments: string } }[];
}

const asked: { readonly messages: readonly Message[] }[] = [];
const endpoint = createServer(async (request, response) => {
  const delta: JsonRecord | undefined = steps[asked.length];
  asked.push((await json(request)) as (typeof asked)[number]);
  const choices = [{ delta, finish_reason: delta?.content ? 'stop' : 'tool_calls' }];
  response.end(`data: ${JSON.stringify({ choices })}\n\n`);
});

let data: string;
let service: Awaited<ReturnType<typeof startService>>;
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'inkloom-model-'));
  await new Promise<void>((ready) => endpoint.listen(0, '127.0.0.1', ready));
  service = await startService(process.cwd(), join(data, 'service'), {
    ...process.env,
    INKLOOM_SERVICE_CONTROL: '1',
    INKLOOM_MODEL_URL: `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}/v1`,
    INKLOOM_MODEL_NAME: 'any',
  });
});
afterAll(async () => {
  await localAiBridge.close();
  service.stop();
  endpoint.close();
  await rm(data, { recursive: true, force: true, maxRetries: 10 });
});

test('a model that calls tools badly is told so, and finishes its work', async () => {
  const folder = await mkdtemp(join(data, 'work-'));
  const agent = await openAgent(service);
  const refused: string[] = [];
  const turn = await agent.runTurn({
    folder,
    home: join(data, 'agent'),
    prompt: '写',
    onAnswered: async ({ name, isRefused }) => void (isRefused && refused.push(name)),
  });
  expect(turn.content).toBe('写好了。');
  expect(await readdir(join(folder, '卷一'))).toEqual(['第一章.md']);

  const { messages = [] } = asked.at(-1) ?? {};
  const answers = messages.filter(({ role }) => role === 'tool').map(({ content }) => `${content}`);
  expect(answers).toHaveLength(11);
  expect(answers[0]).toMatch(/failed to parse/);
  expect(answers[1]).toMatch(/联网/);
  expect(answers[2]).toMatch(/unsupported call/);
  // The program tells of none of these, and a model may repeat them all night.
  expect(refused).toEqual([
    'exec_command',
    'rename_chapter',
    'apply_patch',
    'mcp__inkloom__detect',
    'view_image',
    'exec_command',
    'write_stdin',
  ]);
  for (const { function: called } of messages.flatMap(({ tool_calls }) => tool_calls ?? [])) {
    expect(JSON.parse(called.arguments)).toBeTypeOf('object');
  }
});
