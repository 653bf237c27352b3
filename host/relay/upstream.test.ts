import { createServer } from 'node:http';
import { type AddressInfo, Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { postUpstream } from './upstream';

test('a request is sent once, however soon its connection breaks, and never over an old one', async () => {
  const connections: Socket[] = [];
  const looks = vi.spyOn(Socket.prototype, 'setKeepAlive');
  const server = createServer(({ socket }, response) => {
    connections.push(socket);
    if (connections.length === 2) socket.resetAndDestroy();
    else response.end('好');
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const post = async () => {
    const { signal } = new AbortController();
    return text(await postUpstream(address, { headers: {}, body: '{}', signal }));
  };
  expect(await post()).toBe('好');
  await expect(post()).rejects.toMatchObject({ code: 'ECONNRESET' });
  expect(await post()).toBe('好');
  expect(new Set(connections).size).toBe(3);
  // A connection that is lost in silence is noticed, and one that a tunnel holds up is mostly kept.
  expect(looks.mock.calls).toEqual(Array(3).fill([true, 120_000]));
});
