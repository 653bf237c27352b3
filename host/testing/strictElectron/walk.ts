import './runtime';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { BridgeObjects } from '../../../bridge/objects';
import {
  app,
  becomeReady,
  checkDialogs,
  electron,
  news,
  openPage,
  question,
  refusals,
} from './electron';

// Starts the built host, speaks for its pages from the start to the end, and tells whoever started it what
// Electron would have refused.

const LINK = 'inkloom://auth/callback?code=a&state=b';

Object.assign(globalThis, { strictElectron: electron });

/** The next steps are taken even where one fails. */
async function step(name: string, take: () => Promise<unknown>): Promise<void> {
  const late = pause(60_000).then(() => Promise.reject(new Error('nothing came of it')));
  await Promise.race([take(), late]).catch((error) => refusals.add(`${name}: ${error.message}`));
}

const nextPage = async (): Promise<BridgeObjects> => (await once(news, 'page'))[0];

const opened = nextPage();
await import(pathToFileURL(join(process.cwd(), 'out', 'host', 'index.mjs')).href);
becomeReady();
const { quenda, inkloomShell, inkloomAccountHost } = await opened;

if (process.listenerCount('uncaughtException') === 0) {
  refusals.add('An uncaught error opens a box in English');
}

await step('the bridge', async () => {
  await inkloomShell.ready();
  const { id } = await quenda.createProject({ name: '雾渡' });
  const works = await quenda.listProjects();
  if (!works.some((work) => work.id === id)) throw new Error('the new work is missing');
});

await step('the sign-in link', async () => {
  const heard = new Promise((done) => inkloomAccountHost.onAccountCallback(done));
  await inkloomAccountHost.accountReady();
  // macOS tells of a link; Windows starts the program a second time with it.
  if (process.platform === 'darwin') app.emit('open-url', question(), LINK);
  else app.emit('second-instance', question(), [process.execPath, LINK]);
  if ((await heard) !== LINK) throw new Error('another link came');
});

await step('the title bar', () => quenda.setWindowTitleBarTheme('dark'));

await step('a site in its tab', async () => {
  const [window] = electron.BrowserWindow.getAllWindows();
  const preferences = {};
  window?.webContents.emit('will-attach-webview', question(), preferences, { src: 'about:blank' });
  checkDialogs(preferences);
  const { page: view } = openPage();
  window?.webContents.emit('did-attach-webview', {}, view);
  const leaving = question();
  view.emit('will-prevent-unload', leaving);
  if (!leaving.defaultPrevented) throw new Error('it cannot be left');
});

await step('a site that asks who the author is', async () => {
  const event = question();
  const certificate = { subjectName: '周浔' };
  const given = new Promise((answer) =>
    app.emit('select-client-certificate', event, {}, 'https://a.example', [certificate], answer),
  );
  if (!event.defaultPrevented || (await given)) throw new Error('it gets the first certificate');
});

await step('the pet', async () => {
  const pet = nextPage();
  await quenda.setPetEnabled(true);
  const { quenda: own } = await pet;
  await own.movePetWindow({ x: 3.4, y: -2.2 });
  await own.resizePetWindow({ scale: 1.37 });
  await own.setPetPanelOpen(true);
  await own.setPetPanelOpen(false);
  // Closed beside the pet, the window keeps its pages until somebody starts the program again.
  const [window] = electron.BrowserWindow.getAllWindows();
  window?.close();
  if (window?.isDestroyed() || window?.isVisible()) throw new Error('the window is not hidden');
  app.emit('second-instance', question(), [process.execPath]);
  if (!window?.isVisible()) throw new Error('the window does not come back');
  await quenda.setPetEnabled(false);
});

await step('the end', async () => {
  const ended = new Promise((done) => app.once('quit', done));
  const [window] = electron.BrowserWindow.getAllWindows();
  await quenda.setPetEnabled(true);
  window?.close();
  // Elsewhere than on macOS, nothing is to be seen any more.
  await quenda.setPetEnabled(false);
  if (process.platform === 'darwin') app.quit();
  await ended;
});

process.send?.([...refusals], () => process.exit());
