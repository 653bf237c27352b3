import { accountWorkChannels } from '../../bridge/channels/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import { type PageAccountClient, provideAccountClient } from '../bridge/targets';
import { provideRequestForAuthor } from '../cloud/cloudRequests';
import { getDesktopAuthState, onDesktopAuthStateChange, restoreSession } from './session';
import { requestForAuthor } from './sessionRequest';

/**
 * Does one of the operations by its exact name. All of them wait for the service, so their code comes
 * with the first; who is signed in is known without it.
 */
export async function serveHost(name: string, args: readonly unknown[]): Promise<unknown> {
  const { accountOperations } = await import('./accountOperations');
  if (!Object.hasOwn(accountOperations, name)) throw new Error('不支持的账号请求');
  const operation = accountOperations[name as keyof typeof accountOperations];
  return (operation as (...args: readonly unknown[]) => unknown)(...args);
}

const served =
  (name: keyof AccountOperations) =>
  (...args: readonly unknown[]) =>
    serveHost(name, args);

/** The same operations under the names by which the pages know them. */
const pageClient = {
  ...Object.fromEntries(
    Object.entries(accountWorkChannels).map(([method, row]) => [method, served(row.clientName)]),
  ),
  onDesktopAuthStateChange,
  getDesktopAuthState,
  getFeatureUpdates: served('getDesktopFeatureUpdates'),
} as PageAccountClient;

/** Takes the account over: from here on pages and host reach the service through this client. */
export async function initializeAccountClient(): Promise<void> {
  provideAccountClient(pageClient);
  provideRequestForAuthor(requestForAuthor, getDesktopAuthState);
  await restoreSession();
  const host = window.inkloomAccountHost;
  host?.onAccountCallback(async (url) => (await import('./signIn')).handleAccountCallback(url));
  host?.onAccountRequest(serveHost);
  await host?.accountReady();
}
