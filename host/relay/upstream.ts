import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { Readable } from 'node:stream';

export interface UpstreamRequest {
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Buffer;
  readonly signal: AbortSignal;
}

export type UpstreamReply = Readable & Pick<IncomingMessage, 'statusCode' | 'headers'>;

export type FetchUpstream = (address: string, request: UpstreamRequest) => Promise<UpstreamReply>;

// Services close idle connections after five seconds or more. One that closes just as it is used
// again would cost a request that nobody repeats.
const idle = { keepAlive: true, timeout: 4_000 };
const plain = { request: http.request, agent: new http.Agent(idle) };
const secure = { request: https.request, agent: new https.Agent(idle) };

const isClosed = (error: NodeJS.ErrnoException) =>
  error.code === 'ECONNRESET' || error.code === 'EPIPE';

/** Later than that, also on a machine that slept, the service may have done the work, and would be paid twice. */
const AT_ONCE_MS = 3_000;

/**
 * One POST. Not `fetch`, which gives up a model that thinks for five minutes before it speaks.
 * Redirects are not followed.
 */
export const postUpstream: FetchUpstream = (address, { headers, body, signal }) =>
  new Promise((done, fail) => {
    const { request, agent } = address.startsWith('https:') ? secure : plain;
    const begin = Date.now();
    const send = (connections: http.Agent | false) => {
      const post = request(address, { method: 'POST', headers, signal, agent: connections }, done);
      post.on('error', (error) => {
        // On a busy machine an idle connection can be closed before we hear of it: a new one is not.
        const isAtOnce = Date.now() - begin < AT_ONCE_MS;
        if (post.reusedSocket && isAtOnce && isClosed(error)) send(false);
        else fail(error);
      });
      post.end(body);
    };
    send(agent);
  });
