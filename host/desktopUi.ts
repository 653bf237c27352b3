import { setTimeout as pause } from 'node:timers/promises';
import { bootstrapChannel, desktopUiChannels } from '../bridge/channels/shell';
import { DEVELOPMENT_ORIGIN, HOST_MARK } from '../shared/addresses';
import type { DesktopUiBootstrapInfo } from '../shared/records/shell';
import { serve } from './channels';
import { desktop, type PageCall, type Window } from './desktop/port';
import { note, originAndPath } from './devLog';
import { isTrustedPage, remoteDirectory } from './pageDirectory';
import { isDev, localPageFile } from './paths';

export const BRIDGE_VERSION = 1;
export const BRIDGE_CAPABILITIES = [
  'workspace',
  'codex',
  'frontend-account',
  'desktop-ui-ready',
] as const;

interface Binding {
  readonly window: Window;
  readonly reload: () => Promise<void>;
}

let binding: Binding | undefined;
let isRegistered = false;
let pageIsReady = () => {};

function isTrustedCall({ sender, senderFrame }: PageCall): boolean {
  return (
    binding !== undefined &&
    !binding.window.isDestroyed() &&
    sender === binding.window.webContents &&
    senderFrame === sender.mainFrame &&
    isTrustedPage(senderFrame.url)
  );
}

const bootstrapInfo = (): DesktopUiBootstrapInfo => ({
  bridgeVersion: BRIDGE_VERSION,
  capabilities: [...BRIDGE_CAPABILITIES],
  shellVersion: desktop.app.getVersion(),
});

/** Ties the page-shell channels to a new main window. They are registered with the first one. */
export function bindDesktopUiHost(next: Binding): void {
  binding = next;
  if (isRegistered) return;
  isRegistered = true;
  desktop.ipcMain.on(bootstrapChannel, (call) => {
    // The page waits: it must have an answer in every case.
    call.returnValue = isTrustedCall(call) ? bootstrapInfo() : null;
  });
  const handlers = {
    ready: () => {
      note({ scope: 'app.window', message: 'page.ready', level: 'info' });
      pageIsReady();
    },
    reload: () => binding?.reload(),
  };
  serve(desktopUiChannels, handlers, (call) => {
    if (!isTrustedCall(call)) throw new Error('页面来源不受信');
  });
}

/** Far longer than a page takes. */
const SILENT_AFTER_MS = 10_000;

/**
 * Loads the pages of the main window: from the development server, else from the local files. A page
 * that does not say that it is ready has no way to its host, and is loaded again.
 */
export async function loadMainWindowContent(window: Window, tries = 3): Promise<void> {
  const isReady = new Promise<true>((resolve) => {
    pageIsReady = () => resolve(true);
  });
  const mode = isDev ? 'dev-server' : 'local';
  const place = isDev ? { url: DEVELOPMENT_ORIGIN } : { path: localPageFile() };
  if (remoteDirectory) {
    const data = { url: remoteDirectory, error: '当前版本还不能载入远程页面。' };
    note({ scope: 'app.window', message: 'load.remote-error', level: 'warn', data });
    console.warn(
      `Failed to load remote desktop UI ${remoteDirectory}; falling back to bundled UI.`,
    );
  }
  note({ scope: 'app.window', message: 'load.request', data: { mode, ...place } });
  await (isDev
    ? window.loadURL(`${DEVELOPMENT_ORIGIN}/${HOST_MARK}`)
    : window.loadFile(localPageFile(), { search: HOST_MARK }));
  const finalUrl = originAndPath(window.webContents.getURL());
  note({ scope: 'app.window', message: 'load.complete', data: { mode, ...place, finalUrl } });
  const isSilent = !(await Promise.race([isReady, pause(SILENT_AFTER_MS, false, { ref: false })]));
  if (!isSilent || tries === 1 || window.isDestroyed()) return;
  note({ scope: 'app.window', message: 'page.silent', level: 'warn', data: { finalUrl } });
  await loadMainWindowContent(window, tries - 1);
}
