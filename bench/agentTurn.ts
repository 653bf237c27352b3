import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { openAgent } from '../e2e/agentTurn';
import { codexBinaryPath } from '../host/agent/codex/binaryPath';
import { codexConfig } from '../host/agent/codex/codexConfig';
import { codexArguments } from '../host/agent/codex/codexProgram';
import { toolServer } from '../host/agent/tools/codexTools';
import { LocalAiBridge, localAiBridge } from '../host/relay/localAiBridge';
import { startService } from '../scripts/service.mjs';
import type { Figure } from './index';
import { middleOf, timeOf } from './measure';

const RUNS = 11;
const CHUNKS = 300;

const PROMPT = '写第一章的开头';
const CLOSING = '写好了。';
const patchFor = (name: string) =>
  `*** Begin Patch\n*** Add File: ${name}.md\n+雾散了。\n*** End Patch\n`;

async function listen(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`, close };
}

/** Speaks to the agent program in its own language: one patch, then one closing text. */
const answerDirectly: RequestListener = async (request, response) => {
  const { input } = (await json(request)) as { input: { type: string }[] };
  const isPatched = input.some(({ type }) => type === 'custom_tool_call_output');
  const item = isPatched
    ? { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: CLOSING }] }
    : { type: 'custom_tool_call', call_id: 'c', name: 'apply_patch', input: patchFor('bare') };
  const usage = { input_tokens: 1, output_tokens: 1, total_tokens: 2 };
  const events = [
    { type: 'response.created', response: { id: 'r' } },
    { type: 'response.output_item.done', item },
    { type: 'response.completed', response: { id: 'r', usage } },
  ];
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  response.end(
    events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(''),
  );
};

type Turn = Awaited<ReturnType<Awaited<ReturnType<typeof openAgent>>['openTurn']>>;

/** The agent program with the same settings and tools, and nothing of the workbench around it. */
function bareProgram(home: string, folder: string, baseUrl: string, turn: Turn) {
  const commandEnv = { PATH: process.env.PATH ?? '', HOME: home, USERPROFILE: home };
  const modelCatalogPath = join(home, 'models.json');
  const args = codexArguments({
    config: {
      ...codexConfig({ baseUrl, modelCatalogPath, commandEnv }),
      mcp_servers: toolServer(turn.endpoint),
    },
    options: {
      model: turn.grant.model,
      workingDirectory: folder,
      skipGitRepoCheck: true,
      approvalPolicy: 'never',
      webSearchMode: 'disabled',
      sandboxMode: 'danger-full-access',
    },
    prompt: [],
  });
  const tokens = { INKLOOM_RUN_TOKEN: 'none', INKLOOM_MCP_TOKEN: turn.endpoint.capability };
  const env = { ...commandEnv, ...tokens, CODEX_HOME: home };
  return async () => {
    const program = spawn(codexBinaryPath(), args, { env, stdio: ['pipe', 'pipe', 'ignore'] });
    program.stdout.resume();
    program.stdin.end(PROMPT);
    const [code] = await once(program, 'exit');
    if (code !== 0) throw new Error(`The bare program ended with ${code}.`);
  };
}

async function measureTurns(data: string): Promise<number> {
  const [home, folder] = [join(data, 'home'), join(data, 'work')];
  await mkdir(folder);
  const service = await startService(process.cwd(), join(data, 'service'), {
    ...process.env,
    INKLOOM_SERVICE_CONTROL: '1',
    INKLOOM_MODEL_URL: '',
  });
  const patch = { name: 'apply_patch', arguments: { input: patchFor('whole') } };
  const steps = [{ tools: [patch] }, { text: CLOSING }];
  await fetch(`${service.address}/__control/script`, {
    method: 'POST',
    body: JSON.stringify({ steps }),
  });
  const agent = await openAgent(service);
  const turn = { folder, home, prompt: PROMPT };
  // The first turn of a home makes its files.
  await agent.runTurn(turn);

  const model = await listen(answerDirectly);
  const tools = await agent.openTurn(turn);
  const runBare = bareProgram(home, folder, model.url, tools);
  // Side by side, since the machine may be busier at one time than at another.
  const pairs: { readonly whole: number; readonly bare: number }[] = [];
  for (let i = 0; i < RUNS; i++) {
    const whole = await timeOf(() => agent.runTurn(turn));
    pairs.push({ whole, bare: await timeOf(runBare) });
  }
  await tools.close();
  model.close();
  await localAiBridge.close();
  service.stop();
  const [whole, bare] = (['whole', 'bare'] as const).map((kind) =>
    Math.round(middleOf(pairs.map((pair) => pair[kind]))),
  );
  console.error(`一次写作 ${whole} ms，写作程序本身 ${bare} ms`);
  return middleOf(pairs.map((pair) => pair.whole / pair.bare));
}

/** From the moment in which a service sends a piece of its answer until the agent program has it. */
async function measureRelay(): Promise<number> {
  const sent: number[] = [];
  const received: number[] = [];
  const service = await listen(async (_, response) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    for (let i = 0; i < CHUNKS; i++) {
      sent.push(performance.now());
      response.write(
        `data: ${JSON.stringify({ choices: [{ delta: { content: `雾${i}` } }] })}\n\n`,
      );
      await pause(2);
    }
    response.end();
  });
  const relay = new LocalAiBridge();
  const { baseUrl, token } = await relay.registerRun({
    runId: 'bench',
    upstreamToken: 'none',
    upstreamBaseUrl: service.url,
    isCurrentSession: () => true,
    onComplete: async () => {},
  });
  const response = await fetch(`${baseUrl}/responses`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ stream: true, input: [] }),
  });
  const decoder = new TextDecoder();
  for await (const bytes of response.body as unknown as AsyncIterable<Uint8Array>) {
    const now = performance.now();
    const deltas = decoder.decode(bytes, { stream: true }).match(/^event: .*text\.delta$/gm) ?? [];
    for (const _ of deltas) received.push(now);
  }
  await relay.close();
  service.close();
  return middleOf(received.map((time, i) => time - (sent[i] as number)));
}

export async function agentTurn(): Promise<readonly Figure[]> {
  const data = await mkdtemp(join(tmpdir(), 'inkloom-bench-'));
  try {
    return [
      { name: '一次写作，相对于单独运行写作程序', figure: await measureTurns(data), goal: 1.1 },
      { name: '模型的每段输出经过工作台的时间', figure: await measureRelay(), goal: 2, unit: 'ms' },
    ];
  } finally {
    await rm(data, { recursive: true, force: true, maxRetries: 10 });
  }
}
