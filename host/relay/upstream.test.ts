import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { postUpstream } from './upstream';

/** Asks twice over one connection, which the service closes in place of its second answer. */
async function askTwice(workedMs: number) {
  let asked = 0;
  // Else a machine that is busy for so long would have worked on it, too.
  const now = vi.spyOn(Date, 'now').mockReturnValue(0);
  const server = createServer((request, response) => {
    asked += 1;
    if (asked !== 2) return response.end('好');
    now.mockReturnValue(workedMs);
    request.socket.resetAndDestroy();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    vi.restoreAllMocks();
    server.close();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const post = async () => {
    const { signal } = new AbortController();
    return text(await postUpstream(address, { headers: {}, body: '{}', signal }));
  };
  expect(await post()).toBe('好');
  return { answer: await post().catch(({ code }) => code), asked };
}

test('a connection that the service closed while it was idle costs no request', async () => {
  expect(await askTwice(0)).toEqual({ answer: '好', asked: 3 });
});

test('what the service has worked on is never asked again', async () => {
  expect(await askTwice(60_000)).toEqual({ answer: 'ECONNRESET', asked: 2 });
});
