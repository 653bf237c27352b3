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

// No connection is used again: when one breaks that was idle before, nobody can tell whether the service has heard
// the request, and what goes out once more may be paid twice.
const plain = { request: http.request, agent: new http.Agent() };
const secure = { request: https.request, agent: new https.Agent() };

/**
 * Networks drop a connection that is silent while a model thinks, and tell neither end of it: without a look now and then
 * its run would wait for an answer that cannot come any more. But a look also gives up a connection that is away for ten
 * seconds only, and with it an answer that is paid for: there are as few as keep a network from forgetting it.
 */
const LOOK_MS = 120_000;

/**
 * One POST, sent once. Not `fetch`, which gives up a model that thinks for five minutes before it speaks.
 * Redirects are not followed.
 */
export const postUpstream: FetchUpstream = (address, { headers, body, signal }) =>
  new Promise((done, fail) => {
    const { request, agent } = address.startsWith('https:') ? secure : plain;
    const post = request(address, { method: 'POST', headers, signal, agent }, done);
    post.setSocketKeepAlive(true, LOOK_MS);
    post.on('error', fail).end(body);
  });
