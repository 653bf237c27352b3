import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { BrowserWindowConstructorOptions, Menu, NativeImage } from 'electron';
import { DEVELOPMENT_ORIGIN } from '../../../shared/addresses';
import type { Desktop, Page, PageStorage, Window } from '../port';
import { Application } from './application';
import { Browser } from './browser';
import { dialog } from './dialog';
import { IpcMain } from './ipcMain';
import type { PageSecrets } from './page';
import type { PageScriptSettings } from './pageScript';
import { PageSite } from './pageSite';
import { safeStorage } from './safeStorage';
import { holdInstance, userDataFolder } from './singleInstance.mjs';
import { systemShell } from './systemShell';
import { ChromiumWindow, WORK_AREA } from './window';

const codeFolder = dirname(fileURLToPath(import.meta.url));
const root = join(codeFolder, '..', '..');
const args = process.argv.slice(2);
const userData = userDataFolder(args, process.env);
const isPackaged = process.env.INKLOOM_PACKAGED === '1';
const startCommand = join(root, 'scripts', 'start.mjs');
/** Without its source, this is the gathered program. */
const isGathered = !existsSync(startCommand);

/** The browser keeps permissions per profile; what it grants is settled once, below. */
const storage: PageStorage = {
  setPermissionCheckHandler: () => {},
  setPermissionRequestHandler: () => {},
  // This browser writes by itself when the last page of a site closes, and cannot be asked to.
  flushStorageData: () => {},
};

const site = new PageSite(process.env);

function startBrowser(): Browser {
  const program = process.env.INKLOOM_BROWSER;
  if (!program) throw new Error('没有指定浏览器程序，请用 npm start 启动工作台。');
  const browser = new Browser({
    program,
    profile: join(userData, 'browser'),
    headless: process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY,
    background: '#15100e',
    args: [
      ...args.filter((arg) => arg.startsWith('--') && !arg.startsWith('--user-data-dir=')),
      // Pages on disk load their own scripts, as they may in Electron.
      ...(isPackaged ? ['--allow-file-access-from-files'] : []),
    ],
  });
  // Our own pages get a microphone for dictation, and may copy: whatever is not named is refused.
  for (const origin of [isPackaged ? 'file:///' : DEVELOPMENT_ORIGIN, site.origin]) {
    browser.connection.browser.tell('Browser.grantPermissions', {
      origin,
      permissions: ['audioCapture', 'clipboardSanitizedWrite'],
    });
  }
  return browser;
}

// The lock and the browser come first: the rest of the host loads while the browser starts.
let secondStart = (_args: string[]) => {};
const release = await holdInstance(userData, args, (given) => secondStart(given));
const browser = release ? startBrowser() : undefined;

const app = new Application({
  root,
  userData,
  version: JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version,
  isPackaged,
  command: [
    process.execPath,
    isGathered ? join(codeFolder, 'index.mjs') : startCommand,
    ...(args.some((arg) => arg.startsWith('--user-data-dir='))
      ? [`--user-data-dir=${userData}`]
      : []),
  ],
  browser,
});
secondStart = (given) => app.emit('second-instance', {}, given, process.cwd());
app.on('quit', () => release?.());
if (isPackaged) {
  const value = isGathered ? dirname(root) : join(root, 'out', 'resources');
  Object.defineProperty(process, 'resourcesPath', { value });
}

const ipcMain = new IpcMain();
const windows = new Set<ChromiumWindow>();
let focused: ChromiumWindow | undefined;

/** The bridge script as the browser takes it: one text, with its surroundings written into it. */
function pageScript(preloadPath: string) {
  const shim = readFileSync(join(codeFolder, '..', 'bridge', 'pageScript.js'), 'utf8');
  const preload = readFileSync(preloadPath, 'utf8');
  const env = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => name.startsWith('INKLOOM_')),
  );
  return (secrets: PageSecrets) => {
    const settings: PageScriptSettings = { ...secrets, env, platform: process.platform };
    return `(() => { ${shim}
      pageScript.startPageScript(${JSON.stringify(settings)}, (require, process) => { ${preload}
      });
    })()`;
  };
}

class BrowserWindow extends ChromiumWindow {
  constructor(options: BrowserWindowConstructorOptions = {}) {
    if (!browser) throw new Error('另一个工作台正在运行。');
    const preload = options.webPreferences?.preload;
    const script = preload ? { script: pageScript(preload) } : {};
    super(options, { browser, ipcMain, storage, site, ...script });
    windows.add(this);
    this.on('focus', () => {
      focused = this;
    });
    this.webContents.on('did-finish-load', async () => {
      // None from a window that closes meanwhile.
      const seen = await this.webContents.executeJavaScript(WORK_AREA).catch(() => undefined);
      if (seen) workArea = seen as typeof workArea;
    });
    this.on('closed', () => {
      windows.delete(this);
      if (focused === this) focused = undefined;
      if (windows.size === 0) app.emit('window-all-closed');
    });
  }

  static getAllWindows = (): Window[] => [...windows];
  static getFocusedWindow = (): Window | null => focused ?? [...windows][0] ?? null;
  static fromWebContents = (page: Page): Window | null =>
    [...windows].find(({ webContents }) => webContents === page) ?? null;
}

/** The screen of the first window stands for all: only a page knows how large it is. */
let workArea = { x: 0, y: 0, width: 1360, height: 900 };

let themeSource: Desktop['nativeTheme']['themeSource'] = 'system';

export const chromiumDesktop: Desktop = {
  app,
  BrowserWindow,
  ipcMain,
  dialog,
  shell: browser
    ? systemShell(browser, (url) => app.emit('second-instance', {}, [url], process.cwd()))
    : ({} as Desktop['shell']),
  safeStorage: safeStorage(userData),
  session: { fromPartition: () => storage },
  net: { fetch: site.fetch },
  protocol: { handle: site.handle },
  clipboard: {
    writeText: async (text) => {
      const page = (focused ?? [...windows][0])?.webContents;
      await page?.executeJavaScript(`navigator.clipboard.writeText(${JSON.stringify(text)})`, true);
    },
  },
  nativeTheme: {
    get shouldUseDarkColors() {
      return themeSource === 'dark';
    },
    get themeSource() {
      return themeSource;
    },
    set themeSource(mode) {
      themeSource = mode;
      const value = mode === 'system' ? '' : mode;
      for (const { webContents } of windows) {
        webContents.command('Emulation.setEmulatedMedia', {
          features: [{ name: 'prefers-color-scheme', value }],
        });
      }
    },
  },
  screen: {
    getAllDisplays: () => [{ workArea }],
    getCursorScreenPoint: () => ({ x: 0, y: 0 }),
    getDisplayNearestPoint: () => ({ workArea }),
  },
  // The browser draws its own frame: there is no native menu and no icon to set.
  Menu: {
    buildFromTemplate: () => ({}) as Menu,
    setApplicationMenu: () => {},
  },
  nativeImage: { createFromPath: () => ({ isEmpty: () => true }) as NativeImage },
};
