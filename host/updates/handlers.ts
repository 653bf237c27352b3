import { join } from 'node:path';
import { updateChannels } from '../../bridge/channels/shell';
import type { Served } from '../../bridge/contract';
import { type Page, pushToAll } from '../channels';
import { desktop } from '../desktop/port';
import { isDev } from '../paths';
import { createAppUpdates } from './appUpdates';
import { readUpdatePolicy } from './policy';

/** macOS unpacks an update only after the click that installs it, however long that takes. */
const installerReady = () =>
  new Promise<void>((done) => {
    if (process.platform === 'darwin') desktop.autoUpdater?.once('update-downloaded', done);
    else done();
  });

export const appUpdates = createAppUpdates({
  platform: process.platform,
  currentVersion: desktop.app.getVersion(),
  isInstalled: !isDev,
  // Whoever reads this property outside Electron makes its package fetch the program.
  loadUpdater: async () => (await import('electron-updater')).default.autoUpdater,
  installerReady,
  readPolicy: () => readUpdatePolicy(process.platform, desktop.app.getVersion()),
  logFolder: join(desktop.app.getPath('userData'), 'logs', 'app-update'),
  tell: (status) => pushToAll(updateChannels.onAppUpdateEvent, status),
});

const { getAppUpdateStatus, checkAppUpdate, downloadAppUpdate, installAppUpdate } = appUpdates;

export const updateHandlers: Served<typeof updateChannels, Page> = {
  getAppUpdateStatus,
  checkAppUpdate,
  downloadAppUpdate,
  installAppUpdate,
};
