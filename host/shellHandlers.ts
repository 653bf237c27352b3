import type { shellChannels } from '../bridge/channels/shell';
import type { Served } from '../bridge/contract';
import { ACCOUNT_BASE_URL } from './addresses';
import { getAppConfig, openFeedback, openTutorial } from './appConfig';
import { executeApplicationMenuAction } from './applicationMenu';
import type { Page } from './channels';
import { desktop } from './desktop/port';
import { getDevLogStatus, logDevEvent, markLatency } from './devLog';
import { awaitDamagedRecords } from './disk/damagedFiles';
import { setWindowsTitleBarTheme } from './mainWindow';

const APPEARANCE_MODES: readonly unknown[] = ['system', 'light', 'dark'];

export const shellHandlers: Served<typeof shellChannels, Page> = {
  getAppConfig,
  executeAppMenuAction: executeApplicationMenuAction,
  setWindowTitleBarTheme: (mode, page) => {
    if (!APPEARANCE_MODES.includes(mode)) {
      throw new TypeError('Window appearance mode is invalid.');
    }
    const window = desktop.BrowserWindow.fromWebContents(page);
    if (window) setWindowsTitleBarTheme(window, mode);
  },
  writeClipboardText: (text) => desktop.clipboard.writeText(text),
  openAccountManagement: () => desktop.shell.openExternal(`${ACCOUNT_BASE_URL}/profile`),
  openSigningClaim: () => desktop.shell.openExternal(`${ACCOUNT_BASE_URL}/claim/signing`),
  openFeedback,
  openTutorial,
  logDevEvent: (input) => logDevEvent(input, 'renderer'),
  markLatency: (input) => markLatency(input, 'renderer'),
  getDevLogStatus,
  awaitDamagedRecords,
};
