import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type CodexTurnInput, executeCodex } from './executeCodex';
import { endProcessTree } from './processes';

/** Stands in for the agent program: says what its prompt tells it to, or does as its model is named. */
const PROGRAM = `#!${process.execPath}
const { spawn } = require('node:child_process');
const model = process.argv[process.argv.indexOf('--model') + 1];
const say = (event) => process.stdout.write(JSON.stringify(event) + '\\n');
if (model === 'deaf') {
  process.stderr.write('no tool server, api_key=abcdefghijkl');
  process.exit(3);
}
if (model === 'stubborn') {
  process.on('SIGINT', () => {});
  const command = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
  say({ type: 'item.completed', item: { type: 'agent_message', text: String(command.pid) } });
  setInterval(() => {}, 1000);
} else {
  let prompt = '';
  process.stdin.on('data', (chunk) => { prompt += chunk; });
  process.stdin.on('end', () => {
    const { events, exit = 0 } = JSON.parse(prompt);
    for (const event of events) {
      say(event === 'self' ? { type: 'self', argv: process.argv.slice(2), env: process.env } : event);
    }
    process.exitCode = exit;
  });
}
`;

let folder: string;
let binaryPath: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-agent-'));
  binaryPath = join(folder, 'bin', 'codex');
  await mkdir(join(folder, 'bin'));
  await writeFile(binaryPath, PROGRAM);
  await chmod(binaryPath, 0o755);
});
afterAll(() => rm(folder, { recursive: true, force: true }));

const turn = (script: unknown, more: Partial<CodexTurnInput> = {}) =>
  executeCodex({
    home: join(folder, '家'),
    binaryPath,
    workingDirectory: folder,
    baseUrl: 'http://127.0.0.1:1/v1',
    token: 'run-secret',
    model: 'm',
    prompt: [{ type: 'text', text: JSON.stringify(script) }],
    signal: new AbortController().signal,
    onEvent: async () => {},
    ...more,
  });

const said = (text: string) => ({
  type: 'item.completed',
  item: { id: 'item_0', type: 'agent_message', text },
});
const DONE = { type: 'turn.completed' };
const UNKNOWN_END = 'Codex 未返回完成事件，任务状态未知，请勿自动重试';

test('a turn answers the last thing said; its events come in order, one at a time', async () => {
  const heard: string[] = [];
  const result = await turn(
    {
      events: [
        { type: 'thread.started', thread_id: 't1' },
        { type: 'error', message: '一时断线' },
        said('先\u2028看'),
        said('写好了'),
        { type: 'item.completed', item: { type: 'reasoning', text: '想' } },
        DONE,
      ],
    },
    {
      onEvent: async ({ type }) => {
        heard.push(`${type} begins`);
        await new Promise((resolve) => setTimeout(resolve, 2));
        heard.push(`${type} ends`);
      },
    },
  );
  expect(result).toEqual({ content: '写好了', threadId: 't1' });
  expect(heard.slice(0, 4)).toEqual([
    'thread.started begins',
    'thread.started ends',
    'error begins',
    'error ends',
  ]);
  expect(heard).toHaveLength(12);
});

const worked = { type: 'item.completed', item: { type: 'command_execution', command: 'ls' } };
const reported = { type: 'item.completed', item: { type: 'mcp_tool_call', tool: 'report' } };
const passage = '雾漫过渡口，船没有来。';
const round = (action: string) => `\n\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;

test.each([
  [
    'a passage beside a report',
    [said(passage), reported, said('记下了。')],
    `${passage}\n\n记下了。`,
  ],
  ['a draft before the passage', [said(`${passage}完。`), reported, said(passage)], passage],
  [
    'one end of the round',
    [said(`${passage}${round('advance')}`), reported, said(`记下了。${round('confirm')}`)],
    `${passage}\n\n记下了。${round('confirm')}`,
  ],
  ['a plan before the work', [said(passage), worked, reported, said('好了。')], '好了。'],
])('%s: the author reads what was written for them', async (_what, events, content) => {
  expect(await turn({ events: [...events, DONE] })).toMatchObject({ content });
});

test.each<[string, unknown[], number]>([
  [UNKNOWN_END, [said('好')], 0],
  [UNKNOWN_END, [{ type: 'error', message: '断线' }], 0],
  ['断线', [{ type: 'error', message: '断线' }], 1],
  [
    '算力不足',
    [
      { type: 'error', message: '断线' },
      { type: 'turn.failed', error: { message: '算力不足' } },
    ],
    1,
  ],
  ['Codex exited with 7', [said('好')], 7],
])('fails with %s', async (message, events, exit) => {
  await expect(turn({ events, exit })).rejects.toThrow(message);
});

test('a program that ends before it reads its prompt fails the turn and nothing else', async () => {
  const prompt = [{ type: 'text' as const, text: '写'.repeat(1_000_000) }];
  await expect(turn(null, { model: 'deaf', prompt })).rejects.toThrow(
    'Codex exited with 3: no tool server, api_key=***',
  );
  await expect(turn(null, { binaryPath: join(folder, 'gone', 'codex') })).rejects.toThrow('ENOENT');
});

test('a failing listener ends the program, its cut-off commands too, and names the reason', async () => {
  let command = 0;
  const ending = turn(null, {
    model: 'stubborn',
    onEvent: async (event) => {
      if (event.type === 'item.completed' && 'text' in event.item)
        command = Number(event.item.text);
      throw new Error('磁盘已满');
    },
  });
  await expect(ending).rejects.toThrow('磁盘已满');
  // Gone, or waiting for the system to bury it.
  expect(spawnSync('ps', ['-o', 'stat=', '-p', `${command}`]).stdout.toString()).toMatch(/^(Z|$)/);
});

test('a program of Windows ends, though what should end it does not start', async () => {
  const { platform } = process;
  const program = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  const ended = once(program, 'exit');
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    await endProcessTree(program.pid ?? 0);
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
  expect(await ended).toEqual([null, 'SIGKILL']);
});

test('a turn that was stopped before it began starts nothing', async () => {
  await expect(
    turn({ events: [DONE] }, { signal: AbortSignal.abort(new Error('停')) }),
  ).rejects.toThrow('停');
});

test('the program gets its configuration, its thread and an environment of its own', async () => {
  process.env.AMBIENT_SECRET = 'x';
  let argv: string[] = [];
  let env: Record<string, string> = {};
  const home = join(folder, '家');
  await turn(
    { events: ['self', DONE] },
    {
      threadId: 't0',
      prompt: [
        { type: 'text', text: '{"events":["self",' },
        { type: 'text', text: '{"type":"turn.completed"}]}' },
        { type: 'local_image', path: '/图.png' },
      ],
      config: {
        features: { goals: true },
        mcp_servers: { inkloom: { url: 'http://x', required: true } },
      },
      additionalEnv: { INKLOOM_MCP_TOKEN: 'tool-secret', HOME: '/root' },
      thread: { sandboxMode: 'read-only', webSearchMode: 'live' },
      onEvent: async (event) => {
        if ('argv' in event) ({ argv, env } = event as never);
      },
    },
  );
  const settings = argv.filter((_, i) => argv[i - 1] === '--config');
  expect(settings).toEqual(
    expect.arrayContaining([
      'model_providers.inkloom.base_url="http://127.0.0.1:1/v1"',
      'model_providers.inkloom.stream_max_retries=0',
      'shell_environment_policy.exclude=["INKLOOM_RUN_TOKEN","INKLOOM_MCP_TOKEN"]',
      'mcp_servers.inkloom.required=true',
      'web_search="live"',
      'approval_policy="never"',
    ]),
  );
  expect(settings.filter((setting) => setting.startsWith('features'))).toEqual([
    'features.goals=true',
  ]);
  expect(argv.slice(-11)).toEqual([
    ...['--model', 'm', '--sandbox', 'danger-full-access', '--cd', folder],
    ...['--skip-git-repo-check', 'resume', 't0', '--image', '/图.png'],
  ]);
  expect(argv.join()).not.toContain('secret');
  expect(env).toMatchObject({
    HOME: home,
    CODEX_HOME: home,
    NO_PROXY: '127.0.0.1',
    INKLOOM_RUN_TOKEN: 'run-secret',
    INKLOOM_MCP_TOKEN: 'tool-secret',
  });
  expect(env).not.toHaveProperty('AMBIENT_SECRET');
  expect(env.PATH?.split(':').slice(0, 2)).toEqual([
    join(home, 'native-bin'),
    join(folder, 'codex-path'),
  ]);
  expect(await readFile(join(home, 'config.toml'), 'utf8')).toBe(
    'sandbox_mode = "danger-full-access"\n',
  );
  expect((await stat(join(home, 'models.json'))).mode & 0o777).toBe(0o600);
});
