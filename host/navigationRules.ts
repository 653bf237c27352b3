import type { Event, WebContents, WebPreferences } from 'electron';
import { desktop, type Window } from './desktop/port';
import { isTrustedPage } from './pageDirectory';

const isWebAddress = (address: string) => /^https?:\/\//i.test(address);
const mayEmbed = (address: string) => address === 'about:blank' || isWebAddress(address);

const openOutside = (address: string) => {
  if (!isWebAddress(address)) return;
  desktop.shell
    .openExternal(address)
    .catch((error) => console.error('Failed to open a link in the system browser.', error));
};

/** A page that asks without end must not lock the window: its author can tell it to stop. */
export const dialogRules = { safeDialogs: true, safeDialogsMessage: '不再显示这个网页的提示' };

/** A document of the author's folder could fill the system's browser with pages that nobody asked for. */
const BETWEEN_WINDOWS_MS = 1000;

/**
 * The window shows our own pages only: those that came with the program, and those of a release that
 * the host has checked. Any other web page opens in the system browser.
 */
export function installNavigationRules({ webContents }: Window): void {
  let openedAt = Number.NEGATIVE_INFINITY;
  webContents.setWindowOpenHandler(({ url }) => {
    const now = performance.now();
    if (now - openedAt >= BETWEEN_WINDOWS_MS) {
      openedAt = now;
      openOutside(url);
    }
    return { action: 'deny' };
  });
  // Our own pages ask nobody before they go; a previewed document would keep the window open in silence.
  webContents.on('will-prevent-unload', (event: Event) => event.preventDefault());
  webContents.on('will-redirect', (event: Event<{ url: string; isMainFrame: boolean }>) => {
    if (event.isMainFrame && !isTrustedPage(event.url)) event.preventDefault();
  });
  // Pages on disk may show each other in frames, and so any file of this machine.
  webContents.on('will-frame-navigate', (event: Event<{ url: string; isMainFrame: boolean }>) => {
    if (!event.isMainFrame && /^file:/i.test(event.url)) event.preventDefault();
  });
  webContents.on('will-navigate', (event: Event<{ url: string }>) => {
    if (isTrustedPage(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  });
}

/** Whoever has just left a site has touched the keyboard or the mouse since. */
const PRESENT_SECONDS = 30;

/**
 * Asks before a site goes that may hold unsaved words: the shell lets it stay in silence. While the question
 * stands, the whole host waits. So nobody is asked who is away, as when a site ends its session at night.
 */
function mayLeave(window: Window, view: WebContents): boolean {
  const idle = desktop.powerMonitor?.getSystemIdleTime() ?? 0;
  if (idle > PRESENT_SECONDS) return false;
  const answer = desktop.dialog.showMessageBoxSync?.(window, {
    type: 'question',
    message: `离开「${view.getTitle()}」吗？`,
    detail: '在这个网页里写的内容可能还没有保存。',
    buttons: ['留下', '离开'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
  return answer === 1;
}

/** Web pages shown inside our own get neither the bridge nor the system. */
export function installWebviewRules(window: Window): void {
  const { webContents } = window;
  webContents.on(
    'will-attach-webview',
    (event: Event, preferences: WebPreferences, params: Record<string, string>) => {
      delete preferences.preload;
      preferences.contextIsolation = true;
      preferences.sandbox = true;
      preferences.nodeIntegration = false;
      Object.assign(preferences, dialogRules);
      if (!mayEmbed(params.src ?? '')) event.preventDefault();
    },
  );
  webContents.on('did-attach-webview', (_event: Event, view: WebContents) => {
    view.setWindowOpenHandler(({ url }) => {
      // An empty window would take the place of the page that opens it, with all that was typed there.
      if (isWebAddress(url)) void view.loadURL(url).catch(() => {});
      return { action: 'deny' };
    });
    view.on('will-navigate', (event) => {
      if (!mayEmbed(event.url)) event.preventDefault();
    });
    view.on('will-prevent-unload', (event) => {
      if (mayLeave(window, view)) event.preventDefault();
    });
  });
}
