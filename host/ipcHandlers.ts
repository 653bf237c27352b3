import { quendaTable } from '../bridge/channels';
import type { Served } from '../bridge/contract';
import { type Page, serve } from './channels';
import { desktop } from './desktop/port';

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
