import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** So that a service that cannot start does not keep the machine busy. */
const PAUSE_MS = 1000;

/**
 * Opens a door at which everyone waits until the service has come.
 * @param {number} [port]
 */
async function openDoor(port = 0) {
  /** @type {import('node:net').Socket[]} */
  const early = [];
  const door = createServer({ pauseOnConnect: true }, (visitor) => early.push(visitor));
  await new Promise((done, fail) => {
    door.once('error', fail).listen(port, '127.0.0.1', () => done(undefined));
  });
  return { door, early };
}

/**
 * The same door again, once nobody else holds it.
 * @param {number} port
 * @returns {ReturnType<typeof openDoor>}
 */
const reopenDoor = (port) =>
  openDoor(port).catch(() => pause(PAUSE_MS).then(() => reopenDoor(port)));

/**
 * Starts the web service in a process of its own, behind a door that is open at once: the address is
 * known before the service has loaded, and whoever knocks meanwhile waits. A service that dies is
 * started again at the same address, which the pages hold.
 * @param {string} root
 * @param {string} folder where the service keeps its state
 * @param {NodeJS.ProcessEnv} [env]
 * @param {Promise<unknown>} [quiet] what must not be held up by starting another process
 * @param {(link: string) => void} [openLink] takes the author back into the workbench, where the system
 *   does not follow its links
 */
export async function startService(
  root,
  folder,
  env = process.env,
  quiet = Promise.resolve(),
  openLink = undefined,
) {
  let entrance = await openDoor();
  const { port } = /** @type {import('node:net').AddressInfo} */ (entrance.door.address());
  const address = `http://127.0.0.1:${port}`;
  // Every account of this machine reaches the address: only who has the key begins a sign-in.
  const key = randomBytes(32).toString('base64url');

  let isWanted = true;
  let stop = () => {
    isWanted = false;
  };
  process.once('exit', () => stop());

  const start = () => {
    if (!isWanted) return;
    const { door, early } = entrance;
    const service = fork(join(root, 'out', 'service', 'main.mjs'), { detached: true, env });
    stop = () => {
      isWanted = false;
      service.kill();
    };
    service.send({
      folder,
      address,
      key,
      styles: join(root, 'pages', 'styles'),
      packages: join(root, 'service', 'packages'),
      givesLinks: openLink !== undefined,
    });
    service.once('message', () => {
      /** @param {import('node:net').Socket} visitor */
      const lead = (visitor) => void service.send('visitor', visitor);
      door.on('connection', lead);
      early.forEach(lead);
      service.send('door', door, () => door.close());
      service.on('message', (link) => openLink?.(String(link)));
    });
    service.once('exit', async () => {
      if (!isWanted) return;
      if (!door.listening) entrance = await reopenDoor(port);
      await pause(PAUSE_MS);
      start();
    });
  };
  void quiet.then(start);
  return { address, key, stop: () => stop() };
}
