import { accountWorkChannels } from '../../bridge/channels/account';
import { type PageAccountClient, provideAccountClient } from '../bridge/targets';
import { provideRequestForAuthor } from '../cloud/cloudRequests';
import { accountOperations } from './accountOperations';
import { onDesktopAuthStateChange, restoreSession } from './session';
import { requestForAuthor } from './sessionRequest';
import { handleAccountCallback } from './signIn';

/** The same operations under the names by which the pages know them. */
const pageClient = {
  ...Object.fromEntries(
    Object.entries(accountWorkChannels).map(([method, row]) => [
      method,
      accountOperations[row.clientName],
    ]),
  ),
  onDesktopAuthStateChange,
  getDesktopAuthState: accountOperations.getDesktopAuthState,
  getFeatureUpdates: accountOperations.getDesktopFeatureUpdates,
} as PageAccountClient;

/** Does one of the operations for the host, by its exact name. */
export async function serveHost(name: string, args: readonly unknown[]): Promise<unknown> {
  if (!Object.hasOwn(accountOperations, name)) throw new Error('不支持的账号请求');
  const operation = accountOperations[name as keyof typeof accountOperations];
  return (operation as (...args: readonly unknown[]) => unknown)(...args);
}

/** Takes the account over: from here on pages and host reach the service through this client. */
export async function initializeAccountClient(): Promise<void> {
  provideAccountClient(pageClient);
  provideRequestForAuthor(requestForAuthor, accountOperations.getDesktopAuthState);
  await restoreSession();
  const host = window.inkloomAccountHost;
  host?.onAccountCallback(handleAccountCallback);
  host?.onAccountRequest(serveHost);
  await host?.accountReady();
}
