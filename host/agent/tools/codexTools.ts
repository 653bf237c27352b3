import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { isRecord, type JsonRecord, parseJson } from '../../../shared/jsonValues';
import { openLoopbackServer, readBody } from '../../relay/loopbackServer';
import { PATIENCE_S } from '../codex/codexConfig';
import { type BusinessTool, createCallDesk } from './toolCalls';

export interface McpToolEndpoint {
  readonly url: string;
  /** What a caller has to show. */
  readonly capability: string;
  /** Cuts the calls that are still waiting. */
  stop(): Promise<void>;
}

/** How the agent program is told of the endpoint. */
export const toolServer = ({ url }: McpToolEndpoint) => ({
  inkloom: {
    url,
    bearer_token_env_var: 'INKLOOM_MCP_TOKEN',
    default_tools_approval_mode: 'approve',
    required: true,
    tool_timeout_sec: PATIENCE_S,
  },
});

const PATH = '/mcp';
const MAX_BODY_BYTES = 2 * 1024 * 1024;
const DEFAULT_HINTS = { readOnlyHint: false, destructiveHint: false, openWorldHint: true };

const SERVER = {
  protocolVersion: '2025-03-26',
  capabilities: { tools: {} },
  serverInfo: { name: 'inkloom', version: '1' },
};
const INVALID_REQUEST = { error: { code: -32602, message: 'Invalid tool request' } };
const UNKNOWN_METHOD = { error: { code: -32601, message: 'Method not found' } };

const describe = ({ name, description, inputSchema, annotations }: BusinessTool) => ({
  name,
  description,
  inputSchema,
  annotations: annotations ?? DEFAULT_HINTS,
});

const reply = (response: ServerResponse, id: unknown, outcome: JsonRecord) =>
  response
    .writeHead(200, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' })
    .end(JSON.stringify({ jsonrpc: '2.0', id, ...outcome }));

/**
 * Opens the private tool server of one turn, which speaks the Model Context Protocol. It answers only
 * who holds its capability, and nobody once the turn is over.
 */
export async function startCodexTools(
  tools: readonly BusinessTool[],
  signal: AbortSignal,
): Promise<McpToolEndpoint> {
  const capability = randomBytes(32).toString('hex');
  const callTool = createCallDesk(tools);

  const answer = async ({ id, method, params }: JsonRecord) => {
    switch (method) {
      case 'initialize':
        return { result: SERVER };
      case 'ping':
        return { result: {} };
      case 'tools/list':
        return { result: { tools: tools.map(describe) } };
      case 'tools/call': {
        const result = await callTool(id, params);
        return result ? { result } : INVALID_REQUEST;
      }
      default:
        return UNKNOWN_METHOD;
    }
  };

  const isAllowed = ({ url, headers }: IncomingMessage) =>
    !signal.aborted &&
    headers.origin === undefined &&
    headers.authorization === `Bearer ${capability}` &&
    url === PATH;

  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    if (!isAllowed(request)) return response.writeHead(403).end();
    if (request.method !== 'POST') return response.writeHead(405).end();
    const body = await readBody(request, MAX_BODY_BYTES);
    // Its id is not known, and for an answer with another one the agent would wait an hour.
    if (!body) return response.writeHead(413, { Connection: 'close' }).end();
    const message = parseJson(`${body}`);
    if (message === undefined) return reply(response, null, INVALID_REQUEST);
    if (!isRecord(message) || !('id' in message)) return response.writeHead(202).end();
    return reply(response, message.id, await answer(message));
  };

  const server = await openLoopbackServer(
    // A caller who leaves in the middle of a request needs no answer.
    (request, response) => void serve(request, response).catch(() => response.destroy()),
    { requestTimeout: 6 * 60_000 },
  );
  return { url: server.address + PATH, capability, stop: server.close };
}
