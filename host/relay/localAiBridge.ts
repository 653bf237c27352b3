import { randomBytes } from 'node:crypto';
import { note } from '../devLog';
import type { ReasoningHooks } from './chatToResponses';
import { type BridgeRunContext, type BridgeRunRegistration, forward } from './forward';
import { type LoopbackServer, openLoopbackServer } from './loopbackServer';
import { type FetchUpstream, postUpstream } from './upstream';

export type { ReasoningHooks } from './chatToResponses';
export type { BridgeRunRegistration } from './forward';

const LOCAL_TOKEN_PREFIX = 'ilt_';
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]'];

function checkUpstreamAddress(address: string): void {
  const url = new URL(address);
  const isSafe =
    url.protocol === 'https:' ||
    (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSafe || url.username || url.password || url.search || url.hash) {
    throw new Error('AI 服务地址必须使用 HTTPS 或本机回环地址');
  }
}

/** One run keeps one service; only a grant of the maker's service may bring a new credential. */
function checkRenewal(known: BridgeRunRegistration, next: BridgeRunRegistration): void {
  const mayRenew =
    known.upstreamToken === next.upstreamToken ||
    (known.authMode === 'run-token' && next.authMode === 'run-token');
  if (known.upstreamBaseUrl !== next.upstreamBaseUrl || !known.isCurrentSession() || !mayRenew) {
    throw new Error('任务鉴权上下文不一致');
  }
}

/**
 * Every model and tool request of a run leaves the machine through here. The agent program and its
 * tools hold only a token for this relay, which ends with the run; the run's real credential stays
 * in the host.
 */
export class LocalAiBridge {
  private server?: Promise<LoopbackServer>;
  private readonly contexts = new Map<string, BridgeRunContext>();
  private readonly runs = new Map<string, BridgeRunContext>();

  constructor(private readonly fetchUpstream: FetchUpstream = postUpstream) {}

  /** Answers the relay's address, the same for everyone until it is closed. */
  async start(): Promise<string> {
    this.server ??= openLoopbackServer(
      (request, response) => void forward(request, response, this.contexts, this.fetchUpstream),
      { requestTimeout: 60_000 },
    );
    try {
      return `${(await this.server).address}/v1`;
    } catch (cause) {
      this.server = undefined;
      throw new Error('无法启动本机 AI 转发', { cause });
    }
  }

  /** A run that comes again, with a new grant for its next turn, keeps its local token. */
  async registerRun(
    registration: BridgeRunRegistration,
  ): Promise<{ readonly baseUrl: string; readonly token: string }> {
    checkUpstreamAddress(registration.upstreamBaseUrl);
    const baseUrl = await this.start();
    if (!registration.isCurrentSession()) throw new Error('登录状态已变更，请重新发送任务');
    const known = this.runs.get(registration.runId);
    if (known) {
      checkRenewal(known.registration, registration);
      known.registration = registration;
      return { baseUrl, token: known.token };
    }
    const token = LOCAL_TOKEN_PREFIX + randomBytes(32).toString('hex');
    const context = {
      registration,
      token,
      requests: new Set<AbortController>(),
      operations: new Set<string>(),
    };
    this.runs.set(registration.runId, context);
    this.contexts.set(token, context);
    return { baseUrl, token };
  }

  /** Answers whether the run is known here, and so whether the hooks will hear anything. */
  setReasoningListener(runId: string, hooks: ReasoningHooks): boolean {
    const run = this.runs.get(runId);
    if (run) run.reasoning = hooks;
    return Boolean(run);
  }

  /** The run's local token stops working at once, and what it still asks upstream is given up. */
  finishRun(runId: string): void {
    const run = this.runs.get(runId);
    if (!run) return;
    this.runs.delete(runId);
    this.contexts.delete(run.token);
    for (const request of run.requests) request.abort();
    run.registration.onComplete().catch((error) =>
      note({
        scope: 'agent.relay',
        level: 'warn',
        message: 'Failed to close remote AI run; its lease will expire.',
        runId,
        data: { reason: String(error) },
      }),
    );
  }

  revokeAll(): void {
    for (const runId of [...this.runs.keys()]) this.finishRun(runId);
  }

  async close(): Promise<void> {
    this.revokeAll();
    const server = this.server;
    this.server = undefined;
    await (await server)?.close();
  }
}

/** Serves every run on the maker's AI service, as long as the host lives. */
export const localAiBridge = new LocalAiBridge();
