import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { desktopUiChannels } from '../bridge/channels/shell';
import { oneAnswer } from '../shared/oneAnswer';
import type { AppearanceMode } from '../shared/records/shell';
import { activeAgentRuns } from './agent/activeRuns';
import { getAppIconPath, setDockIcon } from './appIcon';
import { bindAccountWindow } from './auth/frontendAccountHost';
import { pushTo } from './channels';
import { desktop, type Window } from './desktop/port';
import { bindDesktopUiHost } from './desktopUi';
import { note, originAndPath } from './devLog';
import { installEditingMenu } from './editingMenu';
import { loadMainWindowContent } from './mainWindowContent';
import { dialogRules, installNavigationRules, installWebviewRules } from './navigationRules';
import { pageMode, remoteDirectory } from './pageDirectory';
import { hostCodeFolder, isDev, localPageFile } from './paths';
import { installPermissionRules } from './permissionRules';
import { logWindowHistory } from './windowHistory';

/** Equal to the pages' own shell colours, so that the window's buttons show no seam. */
const OVERLAY = {
  dark: { color: '#1b1512', symbolColor: '#e7dbd0', height: 48 },
  light: { color: '#f7f2ec', symbolColor: '#2a211c', height: 48 },
};

let mainWindow: Window | undefined;
/** Whether its author has closed it, and its pages live on. */
let isHidden = false;
let mayClose = false;
let isEnding = false;

/** An installer closes the window before it ends the program. */
export const letWindowClose = (): void => {
  mayClose = true;
};

const frameOptions = (): Electron.BrowserWindowConstructorOptions => {
  if (process.platform === 'darwin') {
    return { titleBarStyle: 'hidden', trafficLightPosition: { x: 16, y: 16 } };
  }
  if (process.platform === 'win32') {
    return { autoHideMenuBar: true, titleBarStyle: 'hidden', titleBarOverlay: OVERLAY.dark };
  }
  return {};
};

const isReloadKey = ({ key, control, meta }: Electron.Input) =>
  key === 'F5' || ((control || meta) && key.toLowerCase() === 'r');

const isDevToolsKey = ({ key, code, control, shift, alt, meta }: Electron.Input) => {
  if (key === 'F12') return true;
  const isI = code === 'KeyI' || key.toLowerCase() === 'i';
  return isI && (process.platform === 'darwin' ? meta && alt : control && shift);
};

/** The keys that never reach the page: reloading is the page's to allow, the tools are ours. */
function installShellKeys({ webContents }: Window): void {
  webContents.on('before-input-event', (event: Electron.Event, input: Electron.Input) => {
    if (isReloadKey(input)) {
      event.preventDefault();
      if (input.type === 'keyDown' && !input.isAutoRepeat) {
        pushTo(webContents, desktopUiChannels.onReloadRequested, undefined);
      }
    } else if (isDev && input.type === 'keyDown' && !input.isAutoRepeat && isDevToolsKey(input)) {
      event.preventDefault();
      webContents.toggleDevTools();
    }
  });
}

const SHORTEST_LIFE_MS = 60_000;

/** Loads a page anew that has died; one that does so again and again must not flicker. */
function reviveDeadPage(window: Window, load: () => Promise<void>): void {
  let mayLoadAt = 0;
  window.webContents.on('render-process-gone', async () => {
    await pause(Math.max(0, mayLoadAt - performance.now()), undefined, { ref: false });
    if (window.isDestroyed()) return;
    mayLoadAt = performance.now() + SHORTEST_LIFE_MS;
    await load();
  });
}

const isMac = process.platform === 'darwin';

/** Whether the program goes on without this window: on macOS always, elsewhere beside the pet. */
function livesOnWithout(window: Window): boolean {
  const isSeen = (other: Window) => other !== window && other.isVisible?.() !== false;
  return !mayClose && !isEnding && (isMac || desktop.BrowserWindow.getAllWindows().some(isSeen));
}

/**
 * Goals and rules ask for the account again and again, and that lives in these pages: where the program goes
 * on, they stay out of sight until their author comes back.
 */
function hideInsteadOfClosing(window: Window): void {
  // Hidden in full screen, it would leave a black one behind.
  window.on('leave-full-screen', () => isHidden && window.hide?.());
  window.on('close', (event: { preventDefault(): void }) => {
    if (!livesOnWithout(window)) return;
    event.preventDefault();
    isHidden = true;
    if (window.isFullScreen()) window.setFullScreen(false);
    else window.hide?.();
  });
  window.on('closed', () => {
    if (mainWindow !== window) return;
    mainWindow = undefined;
    // Nobody asks the small shell on Linux before its window closes: the pages open anew, unseen.
    isHidden = livesOnWithout(window);
    if (isHidden) createWindow({ show: false });
  });
}

/** Elsewhere than on macOS, the program ends with the last window that is to be seen. */
export function endUnseen(): void {
  if (isHidden && !isMac) desktop.app.quit();
}

function requireNoRun(): void {
  if (activeAgentRuns.size > 0) throw new Error('任务运行中，不能刷新界面');
}

/** What our own pages get in every window: the bridge, and nothing else of the system. */
export const pagePreferences = {
  preload: join(hostCodeFolder, '..', 'bridge', 'preload.cjs'),
  contextIsolation: true,
  nodeIntegration: false,
  sandbox: true,
  devTools: isDev,
  ...dialogRules,
};

export function createWindow(options: { readonly show?: false } = {}): Window {
  // On a small screen whose system draws everything larger, the rest would lie below the taskbar. The window may
  // come to each of them.
  const areas = desktop.screen.getAllDisplays().map(({ workArea }) => workArea);
  const window = new desktop.BrowserWindow({
    ...options,
    width: 1360,
    height: 900,
    minWidth: Math.min(1120, ...areas.map(({ width }) => width)),
    minHeight: Math.min(720, ...areas.map(({ height }) => height)),
    title: 'Inkloom',
    icon: getAppIconPath(),
    backgroundColor: '#15100e',
    ...frameOptions(),
    webPreferences: { ...pagePreferences, webviewTag: true },
  });
  mainWindow = window;
  bindAccountWindow(window.webContents);
  const load = (mayReplace?: () => void) =>
    oneAnswer(window, () => loadMainWindowContent(window, mayReplace));
  bindDesktopUiHost({
    window,
    reload: async () => {
      requireNoRun();
      // New pages may take a while to come, and the author goes on working.
      await load(requireNoRun);
    },
  });
  installShellKeys(window);
  installEditingMenu(window);
  note({
    scope: 'app.window',
    message: 'create',
    level: 'info',
    data: {
      isDev,
      packaged: desktop.app.isPackaged,
      platform: process.platform,
      arch: process.arch,
      mode: pageMode,
      configuredUrl: originAndPath(process.env.INKLOOM_DESKTOP_UI_URL),
      remote: remoteDirectory,
      localPage: localPageFile(),
    },
  });
  installNavigationRules(window);
  installWebviewRules(window);
  installPermissionRules(window);
  logWindowHistory(window);
  const show = () =>
    load().catch((error) => {
      const data = { error: String(error), url: originAndPath(window.webContents.getURL()) };
      note({ scope: 'app.window', message: 'load.error', level: 'error', data });
      console.error('Failed to load main window content.', error);
    });
  reviveDeadPage(window, show);
  hideInsteadOfClosing(window);
  void show();
  setDockIcon();
  return window;
}

/** Where the pet is all that is left to be seen of the program, this opens the workbench again. */
export function showMainWindow(): void {
  const window = mainWindow;
  const canShow = !isHidden || window?.hide !== undefined;
  isHidden = false;
  if (!window || !canShow) {
    if (desktop.app.isReady() && !isEnding) createWindow();
    window?.destroy();
    return;
  }
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

/** Creates the main window once the shell is ready, and again when the dock asks for it. */
export async function registerWindowLifecycle(): Promise<void> {
  desktop.app.on('window-all-closed', () => {
    if (!isMac) desktop.app.quit();
  });
  desktop.app.on('before-quit', () => {
    isEnding = true;
  });
  await desktop.app.whenReady();
  if (!mainWindow) createWindow();
  desktop.app.on('activate', showMainWindow);
}

export function setWindowsTitleBarTheme(window: Window, mode: AppearanceMode): void {
  if (process.platform !== 'win32' || window.isDestroyed()) return;
  desktop.nativeTheme.themeSource = mode;
  const isDark = mode === 'dark' || (mode === 'system' && desktop.nativeTheme.shouldUseDarkColors);
  window.setTitleBarOverlay(isDark ? OVERLAY.dark : OVERLAY.light);
}
