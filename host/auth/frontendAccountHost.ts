import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { accountHostChannels } from '../../bridge/channels/account';
import type { Served } from '../../bridge/contract';
import type { AccountReply } from '../../shared/records/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import { pushTo, serve } from '../channels';
import type { Page, PageCall } from '../desktop/port';
import { isTrustedPage } from '../pageDirectory';
import { postOnce } from './paidRequest';
import { openAccountLogin } from './signInPage';

const TIMEOUT_MS = 45_000;

/** Nobody knows whether the page has done what it was asked. */
class AccountPageGone extends Error {}

interface PendingRequest {
  readonly page: Page;
  readonly settle: (reply: Omit<AccountReply, 'id'>) => void;
  readonly abandon: () => void;
}

/** The main window's page: no other may act for the account. */
let mainPage: Page | undefined;
/** The same page, from the moment it says that it is ready until it reloads or goes. */
let accountPage: Page | undefined;
const arrivals = new EventEmitter();
/** The latest sign-in link, kept until the page has handled it. */
let pendingCallback: string | undefined;
const pendingRequests = new Map<string, PendingRequest>();

export function requireAccountPage({ sender, senderFrame }: PageCall): void {
  if (sender !== mainPage || senderFrame !== sender.mainFrame) {
    throw new Error('账号操作仅允许主窗口');
  }
  if (!isTrustedPage(senderFrame.url)) {
    throw new Error('不受信的账号来源');
  }
}

/** Ends a request once: whoever comes later finds nothing to end. */
function settle(id: string, reply: Omit<AccountReply, 'id'>): void {
  const request = pendingRequests.get(id);
  pendingRequests.delete(id);
  request?.settle(reply);
}

/** Has the account client in the main window's pages do something, and answers what it answers. */
export function callFrontendAccount<Name extends keyof AccountOperations>(
  name: Name,
  ...args: Parameters<AccountOperations[Name]>
): ReturnType<AccountOperations[Name]> {
  const answer = new Promise((resolve, reject) => {
    const page = accountPage;
    if (!page || page.isDestroyed()) {
      throw new AccountPageGone('工作台尚未就绪，请打开客户端后重试');
    }
    const id = randomUUID();
    const timer = setTimeout(
      () => settle(id, { error: '前端账号请求超时，请重新打开工作台' }),
      TIMEOUT_MS,
    );
    pendingRequests.set(id, {
      page,
      settle: ({ value, error }) => {
        clearTimeout(timer);
        if (error) reject(new Error(error));
        else resolve(value);
      },
      abandon: () => {
        clearTimeout(timer);
        reject(new AccountPageGone('工作台已重新加载，业务请求结果未知，请勿自动重试'));
      },
    });
    pushTo(page, accountHostChannels.onRequest, { id, name, args });
  });
  return answer as ReturnType<AccountOperations[Name]>;
}

/**
 * Asks again when the page was loaded anew in the middle of it: for what may safely be done twice, and
 * must not end a work of many hours.
 */
export async function askAgainAfterReload<T>(ask: () => Promise<T>): Promise<T> {
  while (true) {
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof AccountPageGone)) throw error;
      const signal = AbortSignal.timeout(TIMEOUT_MS);
      const isBack = accountPage || (await once(arrivals, 'ready', { signal }).catch(() => false));
      if (!isBack) throw error;
    }
  }
}

export function bindAccountWindow(page: Page): void {
  mainPage = page;
  const unbind = () => {
    if (accountPage === page) accountPage = undefined;
    for (const [id, request] of pendingRequests) {
      if (request.page !== page) continue;
      pendingRequests.delete(id);
      request.abandon();
    }
  };
  page.on('destroyed', unbind);
  page.on('render-process-gone', unbind);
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

type AccountHostHandlers = Served<typeof accountHostChannels, Page>;

/** The calls that concern this module alone; the others are the caller's to serve. */
const ownHandlers = {
  openAccountLogin,
  postOnce,
  accountReady: (page) => {
    accountPage = page;
    arrivals.emit('ready');
    if (pendingCallback) pushTo(page, accountHostChannels.onCallback, pendingCallback);
  },
  reply: ({ id, ...reply }, page) => {
    if (pendingRequests.get(id)?.page === page) settle(id, reply);
  },
  callbackHandled: (link) => {
    if (pendingCallback === link) pendingCallback = undefined;
  },
} satisfies Partial<AccountHostHandlers>;

export function registerAccountHost(
  handlers: Omit<AccountHostHandlers, keyof typeof ownHandlers>,
): void {
  serve(accountHostChannels, { ...ownHandlers, ...handlers }, requireAccountPage);
}
