import { bootstrapChannel, desktopUiChannels } from '../bridge/channels/shell';
import { BRIDGE_CAPABILITIES, BRIDGE_VERSION } from '../shared/bridgeVersion';
import type { DesktopUiBootstrapInfo } from '../shared/records/shell';
import { serve } from './channels';
import { desktop, type PageCall, type Window } from './desktop/port';
import { note } from './devLog';
import { isTrustedPage } from './pageDirectory';

interface Binding {
  readonly window: Window;
  readonly reload: () => Promise<void>;
}

let binding: Binding | undefined;
let isRegistered = false;
let pageIsReady = () => {};

/** Ends when the page that is loaded next says that it has started. */
export const nextReadyPage = (): Promise<true> =>
  new Promise((resolve) => {
    pageIsReady = () => resolve(true);
  });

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
