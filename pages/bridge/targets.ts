import type { accountWorkChannels, authChannels } from '../../bridge/channels/account';
import type { PageObject } from '../../bridge/contract';
import type { Quenda } from '../../bridge/objects';
import { isCloudId } from '../../shared/isCloudId';
import { cloudProjectBridge } from '../cloud/cloudProjects';

/** The account's operations under the bridge's names, as the client in these pages serves them. */
export interface PageAccountClient
  extends PageObject<typeof authChannels & typeof accountWorkChannels> {
  /** The host has no such operation. */
  getFeatureUpdates(): Promise<readonly unknown[]>;
}

/** Whoever answers a call. Older hosts and the cloud lack some operations. */
export type BridgeTarget = Partial<Quenda & Pick<PageAccountClient, 'getFeatureUpdates'>>;

let accountClient: PageAccountClient | undefined;

/** Only the main window has an account client: it hands it over before its pages draw. */
export function provideAccountClient(client: PageAccountClient): void {
  accountClient = client;
}

/** The client, in a page whose host lets it hold the account. */
export const pageAccountClient = (): PageAccountClient | undefined =>
  window.inkloomAccountHost && accountClient;

/** The host, with the account's operations served by the pages themselves; none in a plain browser. */
export function resolveDesktopBridge(): BridgeTarget | undefined {
  const bridge = window.quenda ?? window.dorvane;
  const client = pageAccountClient();
  return bridge && client ? { ...bridge, ...client } : bridge;
}

/** Who serves a call about the thing with this id. */
export const bridgeFor = (id = ''): BridgeTarget | undefined =>
  isCloudId(id) ? cloudProjectBridge : resolveDesktopBridge();
