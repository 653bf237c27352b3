import type { IpcRenderer, WebUtils } from 'electron';
import { DEVELOPMENT_ORIGIN, MAKER_ACCOUNT_URL, withoutTrailingSlashes } from '../shared/addresses';
import { quendaTable } from './channels';
import { accountHostChannels } from './channels/account';
import { type BootstrapAnswer, bootstrapChannel, desktopUiChannels } from './channels/shell';
import { fillDefaults, type PageObject, type Table } from './contract';

/** What the bridge needs of the shell, and of the process that started it. */
export interface BridgeSurroundings {
  readonly ipc: Pick<IpcRenderer, 'invoke' | 'on' | 'removeListener' | 'sendSync'>;
  readonly webUtils: Pick<WebUtils, 'getPathForFile'>;
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

/** What pages ask of the host. */
export interface Quenda extends PageObject<typeof quendaTable> {
  readonly apiVersion: 1;
  readonly platform: string;
  readonly siteBaseUrl: string;
  readonly analyticsSendInDev: boolean;
  getDroppedFilePath(file: File): string;
}

/** Lets the page of the main window say that it has started, and be loaded anew. */
export interface InkloomShell extends PageObject<typeof desktopUiChannels> {
  readonly info: BootstrapAnswer;
}

type AccountCalls = Omit<
  PageObject<typeof accountHostChannels>,
  'reply' | 'callbackHandled' | 'onRequest' | 'onCallback'
>;

/** For the account client, which lives in the main window's pages and serves the host as well. */
export interface InkloomAccountHost extends AccountCalls {
  readonly siteBaseUrl: string;
  readonly authorizationBaseUrl: string;
  /** What the service that runs beside the workbench wants to see at the beginning of a sign-in. */
  readonly localServiceKey: string | undefined;
  onAccountCallback(callback: (url: string) => unknown): () => void;
  onAccountRequest(callback: (name: string, args: readonly unknown[]) => unknown): () => void;
}

/** The globals of a page, by name. */
export interface BridgeObjects {
  readonly quenda: Quenda;
  /** The same under its former name. */
  readonly dorvane: Quenda;
  readonly inkloomShell: InkloomShell;
  readonly inkloomAccountHost: InkloomAccountHost;
}

/** One method for each row of a table, bound to its channel. */
function bindTable<T extends Table>(table: T, ipc: BridgeSurroundings['ipc']): PageObject<T> {
  const bind = (row: T[string]) =>
    row.kind === 'request'
      ? (...args: unknown[]) => ipc.invoke(row.channel, ...fillDefaults(row, args))
      : (callback: (payload: unknown) => void) => {
          const listener = (_event: unknown, payload: unknown) => callback(payload);
          ipc.on(row.channel, listener);
          return () => void ipc.removeListener(row.channel, listener);
        };
  return Object.fromEntries(
    Object.entries(table).map(([method, row]) => [method, bind(row as T[string])]),
  ) as PageObject<T>;
}

/** The address of the maker's service for the pages. An empty setting counts as set. */
export function siteAddress(env: BridgeSurroundings['env']): string {
  const forPages =
    env.INKLOOM_DESKTOP_DEV === '1' ? env.INKLOOM_RENDERER_ACCOUNT_BASE_URL : undefined;
  return withoutTrailingSlashes(forPages ?? env.INKLOOM_ACCOUNT_BASE_URL ?? MAKER_ACCOUNT_URL);
}

function accountHost(surroundings: BridgeSurroundings): InkloomAccountHost {
  const { reply, callbackHandled, onRequest, onCallback, ...calls } = bindTable(
    accountHostChannels,
    surroundings.ipc,
  );
  const siteBaseUrl = siteAddress(surroundings.env);
  const authorization = surroundings.env.INKLOOM_AUTHORIZATION_BASE_URL;
  return {
    ...calls,
    siteBaseUrl,
    authorizationBaseUrl:
      authorization === undefined ? siteBaseUrl : withoutTrailingSlashes(authorization),
    localServiceKey: surroundings.env.INKLOOM_SERVICE_KEY,
    // A link that could not be handled stays with the host, which sends it again later.
    onAccountCallback: (callback) =>
      onCallback(async (url) => {
        try {
          await callback(url);
          await callbackHandled(url);
        } catch {}
      }),
    onAccountRequest: (callback) =>
      onRequest(async ({ id, name, args }) => {
        try {
          await reply({ id, value: await callback(name, args) });
        } catch (error) {
          const message = error instanceof Error ? error.message : '账号请求失败';
          await reply({ id, error: message }).catch(() => {});
        }
      }),
  };
}

function createBridgeObjects(
  surroundings: BridgeSurroundings,
  info: BootstrapAnswer,
): BridgeObjects {
  const quenda: Quenda = {
    ...bindTable(quendaTable, surroundings.ipc),
    apiVersion: 1,
    platform: surroundings.platform,
    siteBaseUrl: siteAddress(surroundings.env),
    analyticsSendInDev: false,
    getDroppedFilePath: (file) => surroundings.webUtils.getPathForFile(file),
  };
  return {
    quenda,
    dorvane: { ...quenda },
    inkloomShell: { ...bindTable(desktopUiChannels, surroundings.ipc), info },
    inkloomAccountHost: accountHost(surroundings),
  };
}

/**
 * The objects for the page that is loading, or none: only a top frame gets them, and only when it
 * is a local file, a page that the host trusts, or the pet's page on the development server.
 */
export function objectsForPage(
  surroundings: BridgeSurroundings,
  page: { readonly isTopFrame: boolean; readonly address: string },
): BridgeObjects | undefined {
  if (!page.isTopFrame) return undefined;
  const info: BootstrapAnswer = surroundings.ipc.sendSync(bootstrapChannel);
  const { protocol, origin, pathname } = new URL(page.address);
  const isDevelopmentPet = origin === DEVELOPMENT_ORIGIN && pathname === '/pet.html';
  if (protocol !== 'file:' && info === null && !isDevelopmentPet) return undefined;
  return createBridgeObjects(surroundings, info);
}
