import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { postUpstream } from './upstream';

test('a connection that the service closed while it was idle costs no request', async () => {
  const sockets = new Set<Socket>();
  const server = createServer((request, response) => {
    // The second request comes over the connection of the first, which is gone.
    if (sockets.has(request.socket)) request.socket.resetAndDestroy();
    else response.end('好');
    sockets.add(request.socket);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const post = async () => {
    const { signal } = new AbortController();
    return text(await postUpstream(address, { headers: {}, body: '{}', signal }));
  };
  expect(await post()).toBe('好');
  expect(await post()).toBe('好');
  expect(sockets.size).toBe(2);
});
