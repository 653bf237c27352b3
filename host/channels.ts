import { quendaTable } from '../bridge/channels';
import type { Push, Served, Table } from '../bridge/contract';
import { fillDefaults } from '../bridge/contract';
import { desktop, type Page, type PageCall } from './desktop/port';
import { explainRefusal } from './disk/refusals';

export type { Page } from './desktop/port';

type Handler = (...args: unknown[]) => unknown;

/** Answers every request of a table with the function of the same name. `admit` may refuse a call. */
export function serve<T extends Table>(
  table: T,
  handlers: Served<T, Page>,
  admit: (call: PageCall) => unknown = () => {},
): void {
  for (const [method, row] of Object.entries(table)) {
    if (row.kind !== 'request') continue;
    const handler = (handlers as Record<string, Handler>)[method] as Handler;
    const wantsPage = 'wantsPage' in row;
    desktop.ipcMain.handle(row.channel, async (call, ...args) => {
      admit(call);
      try {
        return await handler(...fillDefaults(row, args), ...(wantsPage ? [call.sender] : []));
      } catch (error) {
        throw explainRefusal(error);
      }
    });
  }
}

/** Binds the whole table. What pages may send carelessly is put right here, once for all services. */
export function registerIpcHandlers(handlers: Served<typeof quendaTable, Page>): void {
  serve(quendaTable, {
    ...handlers,
    startDesktopAuthLogin: (method) =>
      handlers.startDesktopAuthLogin(method === 'email' ? 'email' : 'phone'),
    getRunUsage: (runIds) => handlers.getRunUsage(Array.isArray(runIds) ? runIds : []),
    exportProjectLog: async (projectId) => {
      const result = await handlers.exportProjectLog(projectId);
      desktop.shell.showItemInFolder(result.filePath);
      return result;
    },
  });
}

/** Whoever is told things. */
export type Listener = Pick<Page, 'isDestroyed' | 'send'>;

/** Tells one page, unless it has gone. */
export function pushTo<P>(page: Listener | undefined, row: Push<P>, payload: P): void {
  if (page && !page.isDestroyed()) page.send(row.channel, payload);
}

export const everyPage: Listener = {
  isDestroyed: () => false,
  send: (channel, ...args) => {
    for (const window of desktop.BrowserWindow.getAllWindows()) {
      if (window.isDestroyed() || window.webContents.isDestroyed()) continue;
      window.webContents.send(channel, ...args);
    }
  },
};

export const pushToAll = <P>(row: Push<P>, payload: P): void => pushTo(everyPage, row, payload);
