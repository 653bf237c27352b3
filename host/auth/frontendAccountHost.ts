import { accountHostChannels } from '../../bridge/channels/account';
import { desktop, type Page, type PageCall } from '../desktop/port';
import { isTrustedPage, resolveRemoteDirectory } from '../pageDirectory';
import { pushTo } from '../pages';

/** The main window's page: no other may act for the account. */
let mainPage: Page | undefined;
/** The same page, from the moment it says that it is ready until it reloads or goes. */
let accountPage: Page | undefined;
/** The latest sign-in link, kept until the page has handled it. */
let pendingCallback: string | undefined;

function trusted({ sender, senderFrame }: PageCall): Page {
  if (sender !== mainPage || senderFrame !== sender.mainFrame) {
    throw new Error('账号操作仅允许主窗口');
  }
  if (!isTrustedPage(senderFrame.url, resolveRemoteDirectory())) {
    throw new Error('不受信的账号来源');
  }
  return sender;
}

export function bindAccountWindow(page: Page): void {
  mainPage = page;
  const unbind = () => {
    if (accountPage === page) accountPage = undefined;
  };
  page.on('destroyed', unbind);
  page.on(
    'did-start-navigation',
    (details: { readonly isMainFrame: boolean; readonly isSameDocument: boolean }) => {
      if (details.isMainFrame && !details.isSameDocument) unbind();
    },
  );
}

/** Takes a link of our scheme; only the way back from signing in is one for the account page. */
export function publishFrontendAccountCallback(link: string): void {
  if (!/^inkloom:\/\/auth\/callback(?:[?#]|$)/.test(link)) return;
  pendingCallback = link;
  pushTo(accountPage, accountHostChannels.onCallback, link);
}

export function registerAccountHost(): void {
  const { accountReady, callbackHandled, ...later } = accountHostChannels;
  desktop.ipcMain.handle(accountReady.channel, (call) => {
    accountPage = trusted(call);
    if (pendingCallback) pushTo(accountPage, accountHostChannels.onCallback, pendingCallback);
  });
  desktop.ipcMain.handle(callbackHandled.channel, (call, link: string) => {
    trusted(call);
    if (pendingCallback === link) pendingCallback = undefined;
  });
  for (const row of Object.values(later)) {
    if (row.kind !== 'request') continue;
    desktop.ipcMain.handle(row.channel, (call) => {
      trusted(call);
      throw new Error('当前版本还没有账号功能。');
    });
  }
}
