import { quendaTable } from '../bridge/channels';
import type { Served } from '../bridge/contract';
import type { AppearanceMode } from '../shared/records/shell';
import { desktop } from './desktop/port';
import { setWindowsTitleBarTheme } from './mainWindow';
import { type Page, serve } from './pages';

const APPEARANCE_MODES: readonly unknown[] = ['system', 'light', 'dark'];

/** The few operations that need no area of their own. */
export const smallHandlers = {
  setWindowTitleBarTheme: (mode: AppearanceMode, page: Page): void => {
    if (!APPEARANCE_MODES.includes(mode)) {
      throw new TypeError('Window appearance mode is invalid.');
    }
    const window = desktop.BrowserWindow.fromWebContents(page);
    if (window) setWindowsTitleBarTheme(window, mode);
  },
  writeClipboardText: (text: string) => desktop.clipboard.writeText(text),
};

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
