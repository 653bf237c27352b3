// Plain JavaScript: `npm start` asks for a running workbench before anything is built.
import { createHash } from 'node:crypto';
import { chmodSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

/**
 * The folder that holds all data of one user, as Electron chooses it.
 * @param {readonly string[]} args
 * @param {NodeJS.ProcessEnv} env
 */
export function userDataFolder(args, env) {
  const option = '--user-data-dir=';
  const chosen = args.find((arg) => arg.startsWith(option));
  if (chosen) return resolve(chosen.slice(option.length));
  if (process.platform === 'darwin') {
    return join(homedir(), 'Library', 'Application Support', 'inkloom');
  }
  if (process.platform === 'win32') return join(env.APPDATA ?? homedir(), 'inkloom');
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'inkloom');
}

/** @param {string} folder */
function socketPath(folder) {
  const short = `inkloom-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${short}`;
  const own = join(folder, 'instance.sock');
  // The system cuts longer names of sockets. It counts bytes, and a Chinese character has three.
  return Buffer.byteLength(own) < 100 ? own : join(tmpdir(), `${short}.sock`);
}

/**
 * Gives start arguments to whoever listens at the path; false when nobody does.
 * @param {string} path
 * @param {readonly string[]} args
 * @returns {Promise<boolean>}
 */
const tell = (path, args) =>
  new Promise((done) => {
    const socket = connect(path, () => socket.end(`${JSON.stringify(args)}\n`));
    socket.once('data', () => done(true));
    socket.once('error', () => done(false));
    socket.once('close', () => done(false));
  });

/**
 * Hands start arguments to the workbench that already runs on this folder, if there is one.
 * @param {string} folder
 * @param {readonly string[]} args
 */
export const handOver = (folder, args) => tell(socketPath(folder), args);

/**
 * Becomes the one workbench on this folder, unless another one runs: then that one gets the
 * arguments. What a killed process left behind is taken over.
 * @param {string} folder
 * @param {readonly string[]} args
 * @param {(args: string[]) => void} onSecondStart
 * @returns {Promise<(() => void) | undefined>} gives the place back; absent when another has it
 */
export async function holdInstance(folder, args, onSecondStart) {
  const path = socketPath(folder);
  // The author's conversations lie in it. A folder of the author's choice keeps the rights it has.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (folder === userDataFolder([], process.env)) chmodSync(folder, 0o700);
  for (let attempt = 0; attempt < 5; attempt++) {
    const server = await listen(path, onSecondStart);
    if (server) {
      server.unref();
      return () => server.close();
    }
    if ((await tell(path, args)) || (await clearAway(path, args))) return undefined;
  }
  throw new Error(`无法确认工作台是否已在运行：${path}`);
}

/**
 * Moves a dead socket aside, so that only one of several starts takes its place. Another one may
 * have done so just before: then what was moved is alive, gets the arguments and goes back.
 * @param {string} path
 * @param {readonly string[]} args
 */
async function clearAway(path, args) {
  const aside = `${path}.${process.pid}`;
  try {
    renameSync(path, aside);
  } catch {
    return false;
  }
  const alive = await tell(aside, args);
  if (alive) renameSync(aside, path);
  else rmSync(aside, { force: true });
  return alive;
}

/**
 * @param {string} path
 * @param {(args: string[]) => void} onSecondStart
 * @returns {Promise<import('node:net').Server | undefined>}
 */
const listen = (path, onSecondStart) =>
  new Promise((done, fail) => {
    const server = createServer((socket) => {
      let text = '';
      socket.on('error', () => {});
      socket.setEncoding('utf8').on('data', (chunk) => {
        text += chunk;
        if (!text.endsWith('\n')) return;
        socket.end('ok');
        onSecondStart(JSON.parse(text));
      });
    });
    server.once('listening', () => done(server));
    server.once('error', (/** @type {NodeJS.ErrnoException} */ error) =>
      error.code === 'EADDRINUSE' ? done(undefined) : fail(error),
    );
    server.listen(path);
  });
