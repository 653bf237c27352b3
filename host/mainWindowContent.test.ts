import { expect, test } from 'vitest';
import { desktopUiChannels } from '../bridge/channels/shell';
import { DEVELOPMENT_ORIGIN } from '../shared/addresses';
import { desktop, type PageCall, type Window } from './desktop/port';

const handlers = new Map<string, (call: PageCall) => Promise<unknown>>();
Object.assign(desktop, {
  ipcMain: {
    on: () => {},
    handle: (channel: string, handler: (call: PageCall) => Promise<unknown>) =>
      handlers.set(channel, handler),
  },
});
const { bindDesktopUiHost } = await import('./desktopUi');
const { loadReadyDesktopUi } = await import('./mainWindowContent');

const mainFrame = { url: `${DEVELOPMENT_ORIGIN}/` };
const webContents = { mainFrame };
let load: () => Promise<void>;
const window = {
  webContents,
  isDestroyed: () => false,
  loadURL: () => load(),
} as unknown as Window;
bindDesktopUiHost({ window, reload: async () => {} });

const say = async (senderFrame = mainFrame) =>
  handlers.get(desktopUiChannels.ready.channel)?.({ sender: window.webContents, senderFrame });
const never = () => new Promise<void>(() => {});

test.each<[string, () => Promise<void>, string | undefined]>([
  ['is ready before its load has ended', async () => void (await say()), undefined],
  ['is ready after its load has ended', async () => void setTimeout(say, 20), undefined],
  ['never says that it is ready', async () => {}, '网页启动超时'],
  ['says it, but never ends its load', () => say().then(never), '网页启动超时'],
  ['cannot be loaded', () => Promise.reject(new Error('ERR_FAILED')), 'ERR_FAILED'],
  [
    'has a frame that speaks for it',
    () => expect(say({ ...mainFrame })).rejects.toThrow('页面来源不受信'),
    '网页启动超时',
  ],
])('a page that %s', async (_what, loads, reason) => {
  load = loads;
  const started = loadReadyDesktopUi(window, 'https://a.cn/', 200);
  await (reason ? expect(started).rejects.toThrow(reason) : started);
});
