import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { codexBinaryPath } from '../host/agent/codex/binaryPath';
import type { ThreadEvent } from '../host/agent/codex/codexProgram';
import { type CodexTurnResult, executeCodex } from '../host/agent/codex/executeCodex';
import { createBusinessCodexTools } from '../host/agent/tools/codexBusinessTools';
import { startCodexTools, toolServer } from '../host/agent/tools/codexTools';
import type { RunToolHandlers } from '../host/agent/tools/runTools';
import { localAiBridge, type ReasoningHooks } from '../host/relay/localAiBridge';
import type { DesktopAiAccess } from '../shared/records/aiAccess';
import { workIn } from './sampleWorks';

export interface AgentTurn {
  /** The work that the agent works on. */
  readonly folder: string;
  /** The agent program's own folder. */
  readonly home: string;
  readonly prompt: string;
  readonly threadId?: string;
  readonly handlers?: RunToolHandlers;
  readonly signal?: AbortSignal;
  onEvent?(event: ThreadEvent): unknown;
  readonly onAnswered?: ReasoningHooks['onAnswered'];
}

async function post(address: string, body: unknown, token = '', more: HeadersInit = {}) {
  const response = await fetch(address, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json', ...more },
    body: JSON.stringify(body),
  });
  const reply = response.status === 204 ? undefined : await response.json();
  if (!response.ok) throw new Error(`${address}: ${JSON.stringify(reply)}`);
  return reply;
}

/** Signs in at a service that tests may steer, and answers the session. */
async function signIn(service: string, key: string): Promise<string> {
  const [state, codeVerifier] = [randomBytes(32), randomBytes(32)].map((bytes) =>
    bytes.toString('base64url'),
  );
  const codeChallenge = createHash('sha256').update(`${codeVerifier}`).digest('base64url');
  const start = { state, codeChallenge };
  await post(`${service}/api/desktop-auth/start`, start, '', { 'X-Inkloom-Key': key });
  const { url } = await post(`${service}/__control/approve`, { state });
  const code = new URL(url).searchParams.get('code');
  const session = await post(`${service}/api/desktop-auth/exchange`, { state, code, codeVerifier });
  return session.token;
}

/** Lets the real agent program work on the models of a service, without a window or a project. */
export async function openAgent({ address: service, key }: Record<'address' | 'key', string>) {
  const session = await signIn(service, key);

  /** The leave to use the models, the relay and the tools of one turn. */
  const openTurn = async ({ folder, prompt, handlers, signal, onAnswered }: AgentTurn) => {
    const runId = randomUUID();
    const message = { userMessage: prompt, userMessageTruncated: false, messageSource: 'manual' };
    const grant: DesktopAiAccess = await post(
      `${service}/api/ai/runs`,
      { runId, ...message },
      session,
    );
    const local = await localAiBridge.registerRun({
      runId,
      upstreamToken: grant.token,
      upstreamBaseUrl: `${service}/v1`,
      authMode: 'run-token',
      isCurrentSession: () => true,
      onComplete: () => post(`${service}/api/ai/runs/complete`, { runId }, grant.token),
    });
    const hear = async () => {};
    localAiBridge.setReasoningListener(runId, { onDelta: hear, onDone: hear, onAnswered });
    const over = new AbortController();
    const ending = AbortSignal.any([over.signal, ...(signal ? [signal] : [])]);
    const tools = createBusinessCodexTools({
      access: { ...grant, ...local },
      input: { imageGenerationEnabled: true, references: [] },
      project: workIn(folder),
      signal: ending,
      onImages: () => {},
      ...handlers,
    });
    const endpoint = await startCodexTools(tools, ending);
    const close = async () => {
      over.abort();
      await endpoint.stop();
      localAiBridge.finishRun(runId);
    };
    return { grant, local, endpoint, signal: ending, close };
  };

  const runTurn = async (turn: AgentTurn): Promise<CodexTurnResult> => {
    const { grant, local, endpoint, signal, close } = await openTurn(turn);
    try {
      return await executeCodex({
        home: turn.home,
        binaryPath: codexBinaryPath(),
        workingDirectory: turn.folder,
        ...local,
        model: grant.model,
        modelConfig: grant.modelConfig,
        prompt: [{ type: 'text', text: turn.prompt }],
        threadId: turn.threadId,
        signal,
        config: { mcp_servers: toolServer(endpoint) },
        additionalEnv: { INKLOOM_MCP_TOKEN: endpoint.capability },
        onEvent: async (event) => void (await turn.onEvent?.(event)),
      });
    } finally {
      await close();
    }
  };
  return { openTurn, runTurn };
}
