import { spawn } from 'node:child_process';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  handOver,
  holdInstance,
  userDataFolder,
} from '../host/desktop/chromium/singleInstance.mjs';
import { askToEnd } from './askToEnd.mjs';
import { build } from './build.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { PAGES_HOST } from './pageServer.mjs';
import { startService } from './service.mjs';
import { addressesAt } from './serviceAddresses.mjs';

const root = dirname(import.meta.dirname);
const args = process.argv.slice(2);
const userData = userDataFolder(args, process.env);

/** @param {import('node:net').Server} server */
const portOf = (server) => /** @type {import('node:net').AddressInfo} */ (server.address()).port;

/**
 * macOS gives the links of a scheme to packaged programs alone. There the service gives its link to this
 * process, which hands it to the window as a second start would.
 */
const openLink =
  process.platform === 'darwin'
    ? (/** @type {string} */ link) => {
        // Behind a link Electron takes no switch.
        const data = args.filter((arg) => arg.startsWith('--user-data-dir='));
        void handOver(userData, [...data, link]);
      }
    : undefined;

/**
 * Starts the web service and tells the host where to find what it offers.
 * @param {Promise<unknown>} windowOpens
 */
async function startOwnService(windowOpens) {
  const { INKLOOM_MODEL_URL: modelUrl, INKLOOM_MODEL_NAME: modelName } = process.env;
  if (Boolean(modelUrl) !== Boolean(modelName)) {
    throw new Error('要连接语言模型，请同时设置 INKLOOM_MODEL_URL 和 INKLOOM_MODEL_NAME。');
  }
  const { address, key } = await startService(
    root,
    join(userData, 'service'),
    { ...process.env },
    windowOpens,
    openLink,
  );
  process.env.INKLOOM_SERVICE_KEY = key;
  for (const [name, place] of Object.entries(addressesAt(address))) process.env[name] ??= place;
  return address;
}

/**
 * @param {string} program
 * @returns {Promise<void>}
 */
async function runElectron(program) {
  const electron = spawn(program, [root, ...process.argv.slice(2)], { stdio: 'inherit' });
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
    process.on(signal, () => askToEnd(electron));
  }
  electron.once('exit', (code) => process.exit(code ?? 1));
  // Electron hands arguments over by itself; this only spares a second start the preparation.
  await holdInstance(userData, args, (given) => void spawn(program, [root, ...given]));
}

/**
 * Prepares what is missing, then starts the service and the host, and ends with them.
 * @param {{ parts?: string[], servePages: (root: string) => Promise<import('node:http').Server> }} options
 */
async function launch({ parts, servePages }) {
  if (await handOver(userData, args)) {
    console.log('工作台已在运行，已切换到它的窗口。');
    return;
  }
  await ensurePackages(root);
  const [shell] = await Promise.all([findDesktopShell(root), build(root, parts)]);

  let opened = () => {};
  /** @type {Promise<void>} */
  const windowOpens = new Promise((done) => {
    opened = done;
  });
  process.env.INKLOOM_ACCOUNT_BASE_URL ??= await startOwnService(windowOpens);
  // The key of the author's model is the service's alone: pages and agent inherit the environment.
  delete process.env.INKLOOM_MODEL_KEY;
  if (process.env.INKLOOM_PACKAGED !== '1') {
    process.env.INKLOOM_DESKTOP_DEV = '1';
    const port = portOf(await servePages(root));
    // A development launch trusts one origin: the window finds it at whatever port was free. Behind
    // a link Electron takes no switch, so this one comes first.
    process.argv.splice(2, 0, `--host-resolver-rules=MAP ${PAGES_HOST} 127.0.0.1:${port}`);
  }
  if (shell.kind === 'electron') {
    opened();
    return runElectron(shell.program);
  }
  tellHowToLook();
  process.env.INKLOOM_BROWSER = shell.program;
  // Our own shell needs no program of its own: the host runs right here.
  await import(pathToFileURL(join(root, 'out', 'host', 'index.mjs')).href);
  opened();
}

function tellHowToLook() {
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  const port = args.find((arg) => arg.startsWith('--remote-debugging-port='))?.split('=')[1];
  const address = `http://127.0.0.1:${port ?? 9333}`;
  console.log(
    port
      ? `没有显示器，窗口在后台运行。用浏览器调试工具连接 ${address} 即可查看。`
      : `没有显示器，窗口在后台运行。要查看它，请用 npm start -- --remote-debugging-port=9333 启动，再用浏览器调试工具连接 ${address}。凡是能连上这个端口的程序都能操纵工作台。`,
  );
}

/** @param {Parameters<typeof launch>[0]} options */
export const runWorkbench = (options) =>
  launch(options).catch((error) => {
    console.error(error.message);
    process.exit(1);
  });
