import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { withoutTrailingSlashes } from '../../shared/addresses';
import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import { wasHeard } from '../../shared/ownEndpoint/askEndpoint';
import { afterAwake } from '../afterAwake';
import { answeredCalls } from './answeredCalls';
import { chatToResponses, type ReasoningHooks } from './chatToResponses';
import { readBody } from './loopbackServer';
import { reduceImages } from './requestImages';
import { responsesToChat } from './responsesToChat';
import { toEvent } from './toEvent';
import type { FetchUpstream } from './upstream';

export interface BridgeRunRegistration {
  readonly runId: string;
  /** What proves the run to its AI service. */
  readonly upstreamToken: string;
  readonly upstreamBaseUrl: string;
  /** `run-token` for the maker's service, `custom` for an endpoint of the author's own. */
  readonly authMode?: 'run-token' | 'custom';
  /** Whether the account that the run was started for is still the signed-in one. */
  isCurrentSession(): boolean;
  /** Closes the run at its service. */
  onComplete(): Promise<void>;
}

export interface BridgeRunContext {
  /** Each turn of a run brings a new one. */
  registration: BridgeRunRegistration;
  /** All that the agent program and its tools know of the run's credentials. */
  readonly token: string;
  readonly requests: Set<AbortController>;
  readonly operations: Set<string>;
  reasoning?: ReasoningHooks;
}

const MIB = 1024 * 1024;
const MAX_BODY_BYTES = 20 * MIB;
/** The agent program sends every picture of its thread in full; the service gets them reduced. */
const MAX_THREAD_BYTES = 64 * MIB;
const MAX_UPSTREAM_MS = 30 * 60_000;

const JSON_TYPE = 'application/json';
const STREAM_OR_JSON = 'text/event-stream, application/json';
const RESPONSES_ROUTE = '/v1/responses';

const ROUTES = new Map([
  [RESPONSES_ROUTE, { path: '/chat/completions', accept: STREAM_OR_JSON }],
  ['/v1/chat/completions', { path: '/chat/completions', accept: STREAM_OR_JSON }],
  ['/v1/search', { path: '/search', accept: JSON_TYPE }],
  ['/v1/fetch', { path: '/fetch', accept: JSON_TYPE }],
  ['/v1/detect', { path: '/detect', accept: JSON_TYPE }],
  ['/v1/jev', { path: '/jev', accept: STREAM_OR_JSON }],
]);

/** An answer of the relay itself, for a request that goes no further. */
class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
  ) {
    super(code);
  }
}

function refuse(response: ServerResponse, { status, code, message }: Refusal): void {
  if (response.destroyed) return;
  response
    .writeHead(status, { 'Content-Type': JSON_TYPE, 'Cache-Control': 'no-store' })
    .end(JSON.stringify({ error: { code, type: code, message } }));
}

function runOf(
  { headers }: IncomingMessage,
  contexts: ReadonlyMap<string, BridgeRunContext>,
): BridgeRunContext {
  const token = /^bearer\s+(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? '';
  const run = contexts.get(token);
  if (!run?.registration.isCurrentSession()) throw new Refusal(401, 'local_run_expired');
  return run;
}

function checkOrigin({ headers }: IncomingMessage): void {
  const type = headers['content-type']?.split(';')[0]?.trim().toLowerCase() ?? '';
  // A web page always names its origin. Plain text is what some clients call their JSON.
  if (headers.origin !== undefined || ![JSON_TYPE, 'text/plain'].includes(type)) {
    throw new Refusal(403, 'invalid_local_request');
  }
}

function parse(body: Buffer): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body));
  } catch {
    throw new Refusal(400, 'invalid_json');
  }
}

function translate(request: unknown): string {
  try {
    return JSON.stringify(responsesToChat(isRecord(request) ? request : {}));
  } catch {
    throw new Refusal(400, 'unsupported_codex_request');
  }
}

/** An operation that may cost the author something is sent once, whatever became of it. */
function claimOperation(id: string | string[] | undefined, operations: Set<string>): void {
  if (id === undefined) return;
  if (typeof id !== 'string' || id.length < 1 || id.length > 256) {
    throw new Refusal(400, 'invalid_operation_id');
  }
  if (operations.has(id)) throw new Refusal(409, 'duplicate_ai_operation');
  operations.add(id);
}

const upstreamHeaders = (run: BridgeRunRegistration, accept: string, requestId: string) => ({
  Authorization: `Bearer ${run.upstreamToken}`,
  'Content-Type': JSON_TYPE,
  Accept: accept,
  'X-Inkloom-Request-Id': requestId,
  ...(run.authMode !== 'custom' && {
    'X-Inkloom-Auth': run.authMode ?? 'desktop-session',
    'X-Inkloom-Run-Id': run.runId,
  }),
});

function answerHeaders(upstream: IncomingHttpHeaders, requestId: string) {
  const imageRequestId = upstream['x-inkloom-image-request-id'];
  return {
    'Content-Type': upstream['content-type'] ?? JSON_TYPE,
    'Cache-Control': 'no-store',
    'X-Inkloom-Request-Id': requestId,
    ...(upstream['x-should-retry'] === 'false' && { 'x-should-retry': 'false' }),
    ...(imageRequestId && { 'X-Inkloom-Image-Request-Id': imageRequestId }),
  };
}

/** Some services quote the credential that they refuse, and the agent program keeps what it reads. */
const withoutCredential = (text: string, { registration }: BridgeRunContext) =>
  text.replaceAll(registration.upstreamToken, '[REDACTED]');

/** Ends a stream that broke with the reason, so that its reader need not guess. */
function streamFailed(response: ServerResponse, route: string, reason: string): void {
  if (response.writableEnded || response.destroyed) return;
  if (!`${response.getHeader('Content-Type')}`.startsWith('text/event-stream')) {
    response.destroy();
    return;
  }
  const error = { code: 'stream_error', type: 'stream_error', message: reason };
  const failed = { id: `resp_${randomUUID()}`, object: 'response', status: 'failed', output: [] };
  response.end(
    route === RESPONSES_ROUTE
      ? toEvent('response.failed', { response: { ...failed, error } })
      : `data: ${JSON.stringify({ error })}\n\n`,
  );
}

async function forwardOnce(
  request: IncomingMessage,
  response: ServerResponse,
  run: BridgeRunContext,
  abort: AbortController,
  fetchUpstream: FetchUpstream,
): Promise<void> {
  const route = request.url as string;
  const { path, accept } = ROUTES.get(route) as { path: string; accept: string };
  const isTranslated = route === RESPONSES_ROUTE;
  const received = await readBody(request, isTranslated ? MAX_THREAD_BYTES : MAX_BODY_BYTES);
  if (!received) throw new Refusal(413, 'request_too_large');
  const { registration } = run;
  if (abort.signal.aborted || !registration.isCurrentSession()) {
    throw new Refusal(401, 'local_run_expired');
  }

  const parsed = parse(received);
  if (isTranslated && isRecord(parsed)) await reduceImages(listOf(parsed.input).filter(isRecord));
  const body = isTranslated ? translate(parsed) : received;
  claimOperation(request.headers['x-inkloom-operation-id'], run.operations);
  if (isTranslated) {
    await run.reasoning?.onAsked?.();
    for (const call of answeredCalls(parsed as JsonRecord)) await run.reasoning?.onAnswered?.(call);
  }

  const requestId = randomUUID();
  const address = withoutTrailingSlashes(registration.upstreamBaseUrl) + path;
  const upstream = await fetchUpstream(address, {
    headers: upstreamHeaders(registration, accept, requestId),
    body,
    signal: abort.signal,
  });
  const status = upstream.statusCode ?? 502;
  if (status >= 300 && status < 400) {
    upstream.destroy();
    throw new Refusal(502, 'ai_redirect_not_allowed');
  }
  for (const [name, value] of Object.entries(answerHeaders(upstream.headers, requestId))) {
    response.setHeader(name, value);
  }
  response.writeHead(status);
  if (status >= 400) {
    response.end(withoutCredential(await text(upstream), run));
    return;
  }
  const answer = isTranslated
    ? chatToResponses(upstream, parsed as JsonRecord, run.reasoning)
    : upstream;
  for await (const chunk of answer) {
    if (!response.write(chunk)) await once(response, 'drain', { signal: abort.signal });
  }
  response.end();
}

/** Takes one request of the agent program or its tools to the run's AI service. */
export async function forward(
  request: IncomingMessage,
  response: ServerResponse,
  contexts: ReadonlyMap<string, BridgeRunContext>,
  fetchUpstream: FetchUpstream,
): Promise<void> {
  const abort = new AbortController();
  const giveUp = () => abort.abort();
  let run: BridgeRunContext | undefined;
  let forgetLimit = () => {};
  try {
    if (request.method !== 'POST' || !ROUTES.has(request.url ?? '')) {
      throw new Refusal(404, 'unsupported_ai_route');
    }
    checkOrigin(request);
    run = runOf(request, contexts);
    run.requests.add(abort);
    response.once('close', giveUp);
    forgetLimit = afterAwake(MAX_UPSTREAM_MS, giveUp);
    await forwardOnce(request, response, run, abort, fetchUpstream);
  } catch (error) {
    if (run && response.headersSent) {
      streamFailed(response, request.url ?? '', withoutCredential(messageOf(error), run));
    } else {
      const failure = new Refusal(502, 'ai_forward_failed');
      if (!wasHeard(error as Error)) failure.message += ': no connection';
      refuse(response, error instanceof Refusal ? error : failure);
    }
  } finally {
    forgetLimit();
    response.off('close', giveUp);
    run?.requests.delete(abort);
  }
}
