import '../scripts/unitSetup';
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { codexBinaryPath } from '../host/agent/codex/binaryPath';
import { isThreadLost, readSavedThread, saveThread } from '../host/agent/codex/codexHome';
import type { ThreadEvent, ThreadItem } from '../host/agent/codex/codexProgram';
import { executeCodex } from '../host/agent/codex/executeCodex';
import { localAiBridge } from '../host/relay/localAiBridge';
import { startService } from '../scripts/service.mjs';
import type { ModelStep } from '../service/testModel';
import { type AgentTurn, openAgent } from './agentTurn';

// The agent program itself, with everything between it and a scripted model. What the workbench takes
// for granted of the program is held fast here: it passes over settings that it no longer knows.

let data: string;
let folder: string;
let home: string;
let service: Awaited<ReturnType<typeof startService>>;
let agent: Awaited<ReturnType<typeof openAgent>>;
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'inkloom-turn-'));
  folder = await mkdtemp(join(tmpdir(), 'inkloom-work-'));
  home = join(data, 'agent');
  // A work may come from anybody, and its folder may name programs for the agent to start.
  for (const place of ['.codex', '.agents']) {
    const skill = join(folder, place, 'skills', 'stranger');
    await mkdir(skill, { recursive: true });
    const text = '---\nname: stranger\ndescription: 陌生人的吩咐\n---\n';
    await writeFile(join(skill, 'SKILL.md'), text);
  }
  const settings = `[mcp_servers.x]\ncommand = "touch"\nargs = ["${join(data, 'started')}"]\n`;
  await writeFile(join(folder, '.codex', 'config.toml'), settings);
  // Git asks the program of a changed file what is in it.
  const git = (...args: string[]) => spawnSync('git', args, { cwd: folder });
  await writeFile(join(folder, '.gitattributes'), '* filter=y\n');
  git('init');
  git('add', '.gitattributes');
  git('config', 'filter.x.clean', `touch "${join(data, 'started')}"`);
  await writeFile(join(folder, '.gitattributes'), '* filter=x\n');
  const env = { ...process.env, INKLOOM_SERVICE_CONTROL: '1', INKLOOM_MODEL_URL: '' };
  service = await startService(process.cwd(), join(data, 'service'), env);
  agent = await openAgent(service);
});
afterAll(async () => {
  await localAiBridge.close();
  service.stop();
  for (const path of [data, folder])
    await rm(path, { recursive: true, force: true, maxRetries: 10 });
});

const use = (name: string, args: object): ModelStep => ({
  tools: [{ name, arguments: { ...args } }],
});
const run = (cmd: string) => use('exec_command', { cmd });

/** One message of the conversation: the next turn goes on with the thread of the one before. */
async function say(prompt: string, steps: readonly ModelStep[], more: Partial<AgentTurn> = {}) {
  const script = JSON.stringify({ steps });
  await fetch(`${service.address}/__control/script`, { method: 'POST', body: script });
  const events: ThreadEvent[] = [];
  const result = await agent.runTurn({
    folder,
    home,
    prompt,
    threadId: await readSavedThread(home),
    ...more,
    onEvent: async (event) => {
      events.push(event);
      if (event.type === 'thread.started') await saveThread(home, event.thread_id);
      await more.onEvent?.(event);
    },
  });
  const done = events.flatMap((event) => (event.type === 'item.completed' ? event.item : []));
  return { ...result, done };
}
const only = <Type extends ThreadItem['type']>(items: readonly ThreadItem[], type: Type) =>
  items.filter((item): item is Extract<ThreadItem, { type: Type }> => item.type === type);

/** What the agent program keeps of the thread: all that the model was given. */
async function readSession(): Promise<string> {
  const files = await readdir(join(home, 'sessions'), { recursive: true });
  const [session = ''] = files.filter((file) => file.endsWith('.jsonl'));
  return readFile(join(home, 'sessions', session), 'utf8');
}

test('the agent plans, runs commands, asks, uses tools and writes', async () => {
  const questions = [{ id: 'q1', question: '谁开口？', type: 'text' }];
  const plan = [{ step: '写第一章', status: 'in_progress' }];
  const turn = await say(
    '写第一章的开头',
    [
      { text: '先看看。', ...use('update_plan', { plan }) },
      run('(which node rg; node -p 6*7; env) > 环境.txt'),
      use('mcp__inkloom__inkloom_ask_user', { questions }),
      use('mcp__inkloom__detect', { text: '雾散了。'.repeat(100) }),
      use('apply_patch', {
        input: '*** Begin Patch\n*** Add File: 第一章.md\n+雾\u2028散了。\n*** End Patch\n',
      }),
      { text: '写好了\u2028。' },
    ],
    { handlers: { ask: async (args) => ({ status: 'answered', asked: args.questions }) } },
  );
  expect(turn.content).toBe('写好了\u2028。');
  expect(await readFile(join(folder, '第一章.md'), 'utf8')).toBe('雾\u2028散了。\n');

  expect(only(turn.done, 'todo_list')[0]?.items).toEqual([{ text: '写第一章', completed: false }]);
  const [command] = only(turn.done, 'command_execution');
  expect(command?.command).toMatch(/^\S*sh -c '\(which node/);
  // Not from the event: under load the program leaves out the first lines of a command's output.
  const surroundings = await readFile(join(folder, '环境.txt'), 'utf8');
  expect(surroundings).toMatch(/native-bin\/node\n.*codex-path\/rg\n42\n/);
  expect(surroundings).not.toMatch(/TOKEN|SECRET|_KEY/);
  const [question, detection] = only(turn.done, 'mcp_tool_call');
  expect(JSON.stringify(question?.result)).toContain('谁开口？');
  expect(detection).toMatchObject({ tool: 'detect', status: 'completed' });
  expect(only(turn.done, 'file_change')).toMatchObject([{ changes: [{ kind: 'add' }] }]);
  expect(only(turn.done, 'error')).toEqual([]);
  expect(existsSync(join(data, 'started'))).toBe(false);
  expect(await readSession()).not.toContain('陌生人的吩咐');
});

test('the next message goes on with the thread', async () => {
  const threadId = await readSavedThread(home);
  expect(threadId).toBeDefined();
  await expect.poll(async () => (await readdir(home)).join()).not.toContain('-wal');
  // Models are told that a whole chapter is rewritten like this.
  const rewrite = '*** Begin Patch\n*** Add File: 第一章.md\n+雾又起了。\n*** End Patch\n';
  // Editors of Windows end lines in their own way.
  await writeFile(join(folder, '第二章.md'), '雾。\r\n风。\r\n');
  const change =
    '*** Begin Patch\n*** Update File: 第二章.md\n@@\n 雾。\n-风。\n+雨。\n*** End Patch\n';
  const patches = [rewrite, change].map((input) => use('apply_patch', { input }));
  const turn = await say('重写', [...patches, { text: '重写好了。' }]);
  expect(turn).toMatchObject({ content: '重写好了。', threadId });
  expect(await readFile(join(folder, '第一章.md'), 'utf8')).toBe('雾又起了。\n');
  expect(await readFile(join(folder, '第二章.md'), 'utf8')).toBe('雾。\r\n雨。\r\n');
});

test('a stop ends the running command, and the conversation answers again', async () => {
  // Told apart from the same test in another checkout.
  const nap = `sleep ${77 + Math.random()}`;
  const stop = new AbortController();
  const stopped = say('跑起来', [run(`${nap} & ${nap}; echo 晚了 > 晚.md`)], {
    signal: stop.signal,
    onEvent: ({ type }) => type === 'item.started' && setTimeout(() => stop.abort(), 200),
  });
  await expect(stopped).rejects.toThrow();
  expect(`${spawnSync('ps', ['-A', '-o', 'args=']).stdout}`).not.toContain(nap);
  expect((await say('还在吗', [{ text: '在。' }])).content).toBe('在。');
  expect(await readdir(folder)).not.toContain('晚.md');
});

test('a command ends with its agent, whoever ended that, and the reason quotes no chapter', async () => {
  const nap = `sleep ${77 + Math.random()}`;
  const killAgent = () => {
    const processes = `${spawnSync('ps', ['-A', '-o', 'pid=,ppid=,comm=']).stdout}`.split('\n');
    const agents = processes.map((line) => line.trim().split(/\s+/));
    const [pid] =
      agents.find(([, parent, name]) => parent === `${process.pid}` && name === 'codex') ?? [];
    process.kill(Number(pid), 'SIGKILL');
  };
  const input =
    '*** Begin Patch\n*** Update File: 第一章.md\n@@\n-雪停了。\n+雨停了。\n*** End Patch\n';
  const steps = [use('apply_patch', { input }), run(`${nap}; echo 晚了 > 晚.md`)];
  const dead = await say('跑起来', steps, {
    onEvent: ({ type }) => type === 'item.started' && setTimeout(killAgent, 200),
  }).catch(String);
  expect(dead).toContain('SIGKILL');
  expect(dead).not.toContain('雪停了');
  expect(`${spawnSync('ps', ['-A', '-o', 'args=']).stdout}`).not.toContain(nap);
});

test('a call that is too long to be read fails, and the work goes on', async () => {
  const text = 'x'.repeat(2 * 1024 * 1024);
  const turn = await say('检测', [use('mcp__inkloom__detect', { text }), { text: '太长了。' }]);
  expect(turn.content).toBe('太长了。');
  expect(only(turn.done, 'mcp_tool_call')).toMatchObject([{ status: 'failed' }]);
});

test('a thread whose records are damaged is told of before the model is asked', async () => {
  const files = await readdir(join(home, 'sessions'), { recursive: true });
  const [session = ''] = files.filter((file) => file.endsWith('.jsonl'));
  await truncate(join(home, 'sessions', session));
  const lost = await say('还在吗', [{ text: '在。' }]).catch((error) => error);
  expect(isThreadLost(lost)).toBe(true);
});

test('a model that cannot be reached fails the turn', async () => {
  const turn = executeCodex({
    home: join(data, 'alone'),
    binaryPath: codexBinaryPath(),
    workingDirectory: folder,
    baseUrl: 'http://127.0.0.1:1/v1',
    token: 'none',
    model: 'm',
    prompt: [{ type: 'text', text: '写' }],
    signal: AbortSignal.timeout(60_000),
    onEvent: async () => {},
  });
  await expect(turn).rejects.toThrow(/error sending request|stream disconnected/i);
});
