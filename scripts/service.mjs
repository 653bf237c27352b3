import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { createServer } from 'node:net';
import { join } from 'node:path';

/**
 * Starts the web service in a process of its own, behind a door that is open at once: the address is
 * known before the service has loaded, and whoever knocks meanwhile waits.
 * @param {string} root
 * @param {string} folder where the service keeps its state
 * @param {NodeJS.ProcessEnv} [env]
 * @param {Promise<unknown>} [quiet] what must not be held up by starting another process
 */
export async function startService(root, folder, env = process.env, quiet = Promise.resolve()) {
  /** @type {import('node:net').Socket[]} */
  const early = [];
  const door = createServer({ pauseOnConnect: true }, (visitor) => early.push(visitor));
  await new Promise((done) => door.listen(0, '127.0.0.1', () => done(undefined)));
  const { port } = /** @type {import('node:net').AddressInfo} */ (door.address());
  const address = `http://127.0.0.1:${port}`;
  // Every account of this machine reaches the address: only who has the key begins a sign-in.
  const key = randomBytes(32).toString('base64url');

  let stop = () => {};
  process.once('exit', () => stop());
  void quiet.then(() => {
    const service = fork(join(root, 'out', 'service', 'main.mjs'), { detached: true, env });
    stop = () => void service.kill();
    service.send({ folder, address, key, styles: join(root, 'pages', 'styles') });
    service.once('message', () => {
      service.send('door', door, () => door.close());
      for (const visitor of early) service.send('visitor', visitor);
    });
  });
  return { address, key, stop: () => stop() };
}
