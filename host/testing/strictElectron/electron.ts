import { EventEmitter } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type {
  BrowserWindowConstructorOptions,
  MenuItemConstructorOptions,
  MessageBoxSyncOptions,
  Rectangle,
  VisibleOnAllWorkspacesOptions,
  WebPreferences,
} from 'electron';
import type { Frame } from '../../desktop/port';
import { runPreload } from './preload';
import { readTypings } from './typings';

// A module in the place of Electron's. It shows nothing, and tells what Electron refuses or passes over
// without a word. What the host needs an answer from is written here; all else does nothing.

const root = process.cwd();
const { platform } = process;
const typings = readTypings(join(root, 'node_modules', 'electron', 'electron.d.ts'));

/** Kept here as well, since whoever called may catch the error. */
export const refusals = new Set<string>();

function refuse(text: string): never {
  refusals.add(text);
  throw new Error(text);
}

/** Between processes values go by the structured clone algorithm, which takes no functions. */
export function cross<T>(value: T, where: string): T {
  try {
    return structuredClone(value);
  } catch (error) {
    return refuse(`${where}: ${error}`);
  }
}

/** An object of Electron's, under the name of its type. */
const strict = <T extends object>(type: string, own: T): T =>
  new Proxy(own, {
    get(target, name, self) {
      if (name in target || typeof name === 'symbol' || name === 'then') {
        return Reflect.get(target, name, self);
      }
      if (!typings.hasMember(type, name)) refusals.add(`${type}.${name} does not exist`);
      else if (typings.isOn(platform, type, name)) return () => {};
      return undefined;
    },
  });

/** An event that Electron does not know never comes. */
class Emitter extends EventEmitter {
  constructor(private readonly type: string) {
    super();
  }

  override on(event: string, listener: (...args: unknown[]) => void): this {
    if (!typings.hasEvent(this.type, event)) refusals.add(`${this.type} has no event '${event}'`);
    return super.on(event, listener);
  }
}

/** Options that it does not know it ignores: with a misspelt `sandbox` a page would have none. */
function checkOptions(type: string, options: object = {}): void {
  for (const name of Object.keys(options)) {
    if (!typings.hasMember(type, name)) refusals.add(`${type} has no option '${name}'`);
  }
}

/** A page that asks without end locks its window, unless it can be told to stop. */
export function checkDialogs({ safeDialogs, safeDialogsMessage }: WebPreferences = {}): void {
  if (!safeDialogs || !safeDialogsMessage) refusals.add('An endless alert() locks the window');
}

function checkWhole(numbers: object): void {
  for (const [name, number] of Object.entries(numbers)) {
    if (!Number.isInteger(number)) refuse(`${name} has to be a whole number, not ${number}`);
  }
}

export const question = (fields: object = {}) => ({
  defaultPrevented: false,
  preventDefault() {
    this.defaultPrevented = true;
  },
  ...fields,
});

let isReady = false;

const afterReady = <T extends object>(type: string, own: T): T =>
  new Proxy(strict(type, own), {
    get(target, name, self) {
      if (!isReady) refuse(`${type} cannot be used before the app is ready`);
      return Reflect.get(target, name, self);
    },
  });

// The application

const userData =
  process.argv.find((arg) => arg.startsWith('--user-data-dir='))?.split('=')[1] ?? '';
const places = new Map([
  ['home', userData],
  ['userData', userData],
  ['documents', join(userData, 'documents')],
  ['temp', userData],
  ['exe', process.execPath],
]);
const life = new Emitter('App');

export const app = strict(
  'App',
  Object.assign(life, {
    isPackaged: false,
    dock: platform === 'darwin' ? strict('Dock', {}) : undefined,
    getAppPath: () => root,
    getVersion: () => '0.0.0',
    getPath: (name: string) => places.get(name) ?? refuse(`Failed to get '${name}' path`),
    setPath: (name: string, path: string) => void places.set(name, path),
    isReady: () => isReady,
    whenReady: () => new Promise<void>((done) => (isReady ? done() : life.once('ready', done))),
    requestSingleInstanceLock: () => true,
    quit() {
      life.emit('before-quit', question());
      for (const window of windows) window.close();
      const event = question();
      life.emit('will-quit', event);
      if (!event.defaultPrevented) app.exit();
    },
    exit: () => life.emit('quit', question(), 0),
  }),
);

export function becomeReady(): void {
  isReady = true;
  life.emit('ready');
}

// Windows and what their pages ask

type Handler = (call: object, ...args: unknown[]) => unknown;
const handlers = new Map<string, Handler>();
const questions = new EventEmitter();
const ipcMain = strict(
  'IpcMain',
  Object.assign(questions, {
    handle(channel: string, handler: Handler) {
      if (handlers.has(channel)) refuse(`A second handler for '${channel}'`);
      handlers.set(channel, handler);
    },
  }),
);

/** Tells of each window's `page` that has got its bridge. */
export const news = new EventEmitter();
interface Window {
  readonly webContents: EventEmitter;
  isDestroyed(): boolean;
  isVisible(): boolean;
  close(): void;
}
const windows = new Set<Window>();

export function openPage(preload = '') {
  const mainFrame: Frame = { url: '' };
  const life = new Emitter('WebContents');
  const ears = new EventEmitter();
  const page = strict(
    'WebContents',
    Object.assign(life, {
      id: windows.size + 1,
      mainFrame,
      session: strict('Session', {}),
      isDestroyed: () => false,
      getURL: () => mainFrame.url,
      getTitle: () => '',
      send: (channel: string, ...args: unknown[]) =>
        ears.emit(channel, {}, ...cross(args, `What is sent on ${channel}`)),
    }),
  );
  const call = () => ({ sender: page, senderFrame: mainFrame, returnValue: undefined });
  const ipcRenderer = {
    async invoke(channel: string, ...args: unknown[]) {
      const handler = handlers.get(channel) ?? refuse(`Nobody handles '${channel}'`);
      const answer = await handler(call(), ...cross(args, `What is asked on ${channel}`));
      return cross(answer, `What is answered on ${channel}`);
    },
    sendSync(channel: string) {
      const asked = call();
      questions.emit(channel, asked);
      return cross(asked.returnValue, `What is answered on ${channel}`);
    },
    on: ears.on.bind(ears),
    removeListener: ears.off.bind(ears),
  };
  async function load(address: string): Promise<void> {
    Object.assign(mainFrame, { url: address });
    life.emit('did-start-navigation', question({ url: address, isMainFrame: true }));
    news.emit('page', runPreload(preload, address, ipcRenderer));
    life.emit('did-finish-load');
  }
  return { page, load };
}

function openWindow(options: BrowserWindowConstructorOptions = {}) {
  if (!isReady) refuse('BrowserWindow cannot be used before the app is ready');
  checkOptions('BrowserWindowConstructorOptions', options);
  checkOptions('WebPreferences', options.webPreferences);
  checkDialogs(options.webPreferences);
  const { width = 800, height = 600, minHeight = 0, icon, webPreferences } = options;
  if (minHeight > workArea.height) refusals.add('The window reaches below the taskbar');
  const { preload = '' } = webPreferences ?? {};
  for (const path of [icon, preload]) {
    if (typeof path === 'string' && !existsSync(path)) refusals.add(`${path} is missing`);
  }
  const { page, load } = openPage(preload);
  const life = new Emitter('BrowserWindow');
  let bounds = { x: 0, y: 0, width, height };
  let isVisible = true;
  const window: Window = strict(
    'BrowserWindow',
    Object.assign(life, {
      webContents: page,
      isDestroyed: () => !windows.has(window),
      getBounds: () => bounds,
      setBounds(next: Rectangle) {
        checkWhole(next);
        bounds = { ...bounds, ...next };
      },
      setMaximumSize: (...size: number[]) => checkWhole(size),
      setVisibleOnAllWorkspaces(_isVisible: boolean, how: VisibleOnAllWorkspacesOptions = {}) {
        checkOptions('VisibleOnAllWorkspacesOptions', how);
        if (platform === 'darwin' && how.visibleOnFullScreen && !how.skipTransformProcessType) {
          refusals.add('The program leaves the dock');
        }
      },
      loadURL: load,
      loadFile: (path: string) => load(pathToFileURL(path).href),
      isVisible: () => isVisible,
      hide() {
        isVisible = false;
      },
      show() {
        isVisible = true;
      },
      close() {
        const closing = question();
        life.emit('close', closing);
        if (closing.defaultPrevented) return;
        // A document that is shown in it may have a say.
        const event = question();
        page.emit('will-prevent-unload', event);
        if (!event.defaultPrevented) refusals.add('A document keeps the window open');
        windows.delete(window);
        life.emit('closed');
      },
    }),
  );
  windows.add(window);
  return window;
}

function BrowserWindow(options: BrowserWindowConstructorOptions) {
  return openWindow(options);
}

// Menus and the rest

function createItem(item: MenuItemConstructorOptions): object {
  checkOptions('MenuItemConstructorOptions', item);
  if (item.role && !item.label) refusals.add(`The menu says '${item.role}' in English`);
  const items = Array.isArray(item.submenu) ? item.submenu : [];
  return { ...item, submenu: items.map(createItem) };
}

/** As on a laptop whose system draws everything at 150 %. */
const workArea = { x: 0, y: 0, width: 1280, height: 672 };

export const electron = {
  app,
  BrowserWindow: Object.assign(BrowserWindow, {
    getAllWindows: () => [...windows],
    getFocusedWindow: () => [...windows][0] ?? null,
    fromWebContents: (page: unknown) =>
      [...windows].find(({ webContents }) => webContents === page) ?? null,
  }),
  ipcMain,
  session: afterReady('Session', { fromPartition: () => strict('Session', {}) }),
  Menu: strict('Menu', {
    buildFromTemplate: (template: MenuItemConstructorOptions[]) => ({
      items: template.map(createItem),
    }),
  }),
  protocol: afterReady('Protocol', {}),
  net: afterReady('Net', {}),
  screen: afterReady('Screen', {
    getAllDisplays: () => [{ workArea }],
    getCursorScreenPoint: () => ({ x: 0, y: 0 }),
    getDisplayNearestPoint: () => ({ workArea }),
  }),
  safeStorage: afterReady('SafeStorage', { isEncryptionAvailable: () => false }),
  nativeImage: { createFromPath: (path: string) => ({ isEmpty: () => !existsSync(path) }) },
  nativeTheme: strict('NativeTheme', { shouldUseDarkColors: false, themeSource: 'system' }),
  dialog: afterReady('Dialog', {
    /** Whoever is asked presses the last button. */
    showMessageBoxSync(window: Window, options: MessageBoxSyncOptions) {
      if (!windows.has(window)) refuse('A box needs the window that it belongs to');
      checkOptions('MessageBoxSyncOptions', options);
      return (options.buttons?.length ?? 0) - 1;
    },
  }),
  powerMonitor: afterReady('PowerMonitor', { getSystemIdleTime: () => 0 }),
  shell: strict('Shell', {}),
  clipboard: strict('Clipboard', {}),
};
