import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface LoopbackServer {
  readonly address: string;
  /** Cuts every connection and waits until the server has closed. */
  close(): Promise<void>;
}

/**
 * A server that only this machine reaches, on a port that the system chooses. It does not keep the
 * host alive.
 */
export async function openLoopbackServer(
  listener: RequestListener,
  { requestTimeout }: { readonly requestTimeout: number },
): Promise<LoopbackServer> {
  const server = createServer(
    {
      headersTimeout: 10_000,
      requestTimeout,
      // Time limits are looked at only this often.
      connectionsCheckingInterval: 1_000,
      // The agent program keeps idle connections for 90 seconds. One that closes just as it is
      // used again would cost the turn.
      keepAliveTimeout: 120_000,
    },
    listener,
  );
  server.listen(0, '127.0.0.1').unref();
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    address: `http://127.0.0.1:${port}`,
    close: async () => {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

/** The whole body, or nothing when it is larger than allowed; the rest of it is thrown away. */
export function readBody(request: IncomingMessage, limit: number): Promise<Buffer | undefined> {
  return new Promise((done, fail) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > limit) {
        chunks.length = 0;
        done(undefined);
      } else {
        chunks.push(chunk);
      }
    });
    request.once('end', () => done(Buffer.concat(chunks)));
    request.once('error', fail);
  });
}
