import { join } from 'node:path';
import type { AppUpdater, UpdateInfo } from 'electron-updater';
import { messageOf } from '../../shared/messageOf';
import type { AppUpdateStatus, DevLogLevel, UpdateEnforcement } from '../../shared/records/shell';
import { appendJsonLine } from '../disk/jsonFiles';
import { explainUpdateFailure } from './failures';

export interface Surroundings {
  readonly platform: string;
  readonly currentVersion: string;
  /** Only an installed program can be replaced. */
  readonly isInstalled: boolean;
  readonly loadUpdater: () => Promise<AppUpdater>;
  /** Settles once the installer can take over at once. Asked for before anything is fetched. */
  readonly installerReady?: () => Promise<unknown>;
  readonly readPolicy: () => Promise<UpdateEnforcement>;
  readonly logFolder: string;
  /** Hears every change of the status. */
  readonly tell: (status: AppUpdateStatus) => void;
}

const STARTUP_DELAY_MS = 5000;
const INTERVAL_MS = 3 * 60 * 60 * 1000;
const INSTALL_WATCHDOG_MS = 15_000;

const idle = {
  checking: false,
  downloading: false,
  installing: false,
  preparingInstall: false,
};

const nothingThere = {
  ...idle,
  updateAvailable: false,
  downloaded: false,
  canInstall: false,
  progress: undefined,
  downloadedFile: undefined,
  error: undefined,
};

function notesOf(notes: UpdateInfo['releaseNotes']): string | undefined {
  if (!Array.isArray(notes)) return notes ?? undefined;
  return notes.map(({ version, note }) => [version, note].filter(Boolean).join('\n')).join('\n\n');
}

const releaseOf = (info: UpdateInfo) => ({
  version: info.version,
  releaseName: info.releaseName ?? undefined,
  releaseDate: info.releaseDate,
  releaseNotes: notesOf(info.releaseNotes),
});

const detailsOf = (error: unknown) => ({
  error: (error instanceof Error && error.stack) || messageOf(error),
});

/** Looks for new versions of the program, fetches them, and installs them when the author asks. */
export function createAppUpdates(surroundings: Surroundings) {
  const { platform, currentVersion, isInstalled, loadUpdater, readPolicy, tell } = surroundings;
  const { installerReady = async () => {} } = surroundings;
  const supported = isInstalled && (platform === 'darwin' || platform === 'win32');

  const todaysLog = () =>
    join(surroundings.logFolder, `${new Date().toISOString().slice(0, 10)}.jsonl`);
  const log = (message: string, data?: unknown, level: DevLogLevel = 'info') => {
    const entry = { at: new Date().toISOString(), level, message, data };
    appendJsonLine(todaysLog(), entry).catch(() => {});
  };

  let status: AppUpdateStatus = {
    currentVersion,
    supported,
    ...nothingThere,
    ...(supported
      ? { logPath: todaysLog() }
      : { error: '当前环境不支持自动更新；请使用已打包的 macOS 或 Windows 桌面版。' }),
  };
  const change = (part: Partial<AppUpdateStatus>) => {
    status = { ...status, ...part };
    tell(status);
  };
  const isBusy = () =>
    status.checking || status.downloading || status.preparingInstall || status.installing;

  const follow = (updater: AppUpdater): AppUpdater => {
    updater.autoDownload = true;
    updater.autoInstallOnAppQuit = false;
    updater.autoRunAppAfterInstall = true;
    updater.allowPrerelease = false;
    updater.allowDowngrade = true;
    updater.disableDifferentialDownload = true;
    updater.disableWebInstaller = true;
    const line = (level: DevLogLevel) => (message: unknown) =>
      log(messageOf(message), undefined, level);
    updater.logger = {
      debug: line('debug'),
      info: line('info'),
      warn: line('warn'),
      error: line('error'),
    };
    updater.on('checking-for-update', () => {
      log('checking-for-update');
      change({ checking: true, error: undefined });
    });
    updater.on('update-available', (info) => {
      log('update-available', { version: info.version, files: info.files.map(({ url }) => url) });
      change({ ...nothingThere, ...releaseOf(info), updateAvailable: true, downloading: true });
    });
    updater.on('update-not-available', (info) => {
      log('update-not-available', { version: info.version });
      change({ ...nothingThere, ...releaseOf(info) });
    });
    updater.on('download-progress', ({ percent, transferred, total, bytesPerSecond }) => {
      const progress = { percent, transferred, total, bytesPerSecond };
      change({ progress, downloading: true, preparingInstall: false, error: undefined });
    });
    updater.on('update-downloaded', (info) => {
      const { version, downloadedFile } = info;
      log('update-downloaded', { version, downloadedFile });
      change({
        ...releaseOf(info),
        ...idle,
        downloaded: true,
        canInstall: true,
        updateAvailable: true,
        downloadedFile,
        error: undefined,
      });
    });
    updater.on('error', (error) => {
      log('updater-error', detailsOf(error), 'error');
      change({ ...idle, error: explainUpdateFailure(error) });
    });
    return updater;
  };

  let followed: Promise<AppUpdater> | undefined;
  let isInstallerReady: Promise<unknown> = Promise.resolve();
  const reachUpdater = (): Promise<AppUpdater> => {
    if (!supported) throw new Error(status.error ?? '当前环境不支持自动更新。');
    followed ??= loadUpdater().then((updater) => {
      isInstallerReady = installerReady();
      return follow(updater);
    });
    return followed;
  };

  function watchInstall(): void {
    setTimeout(() => {
      if (!status.installing) return;
      const error = `已触发安装器但应用未退出。请查看更新日志：${todaysLog()}`;
      change({ installing: false, error });
    }, INSTALL_WATCHDOG_MS).unref();
  }

  async function checkAppUpdate(): Promise<AppUpdateStatus> {
    const updater = await reachUpdater();
    change({ checking: true, error: undefined });
    try {
      const found = await updater.checkForUpdates();
      // What becomes of the download is told by events, its failure too.
      found?.downloadPromise?.catch(() => {});
      if (!found) change({ checking: false });
    } catch (error) {
      change({ checking: false, error: explainUpdateFailure(error) });
    }
    return status;
  }

  async function downloadAppUpdate(): Promise<AppUpdateStatus> {
    const updater = await reachUpdater();
    if (status.downloading || status.canInstall || status.downloaded) return status;
    if (!status.updateAvailable) {
      await checkAppUpdate();
      if (!status.updateAvailable) return status;
    }
    change({ downloading: true, error: undefined });
    try {
      await updater.downloadUpdate();
    } catch (error) {
      log('download-failed', detailsOf(error), 'error');
      change({ downloading: false, error: explainUpdateFailure(error) });
    }
    return status;
  }

  let beforeInstall: () => Promise<unknown> = async () => {};

  async function installAppUpdate(): Promise<AppUpdateStatus> {
    const updater = await reachUpdater();
    if (!status.canInstall) throw new Error('更新尚未下载完成。');
    change({ installing: true, error: undefined });
    log('auto-install-start', { platform });
    try {
      await beforeInstall();
      log('before-install-hook-done');
    } catch (error) {
      log('before-install-hook-failed', detailsOf(error), 'error');
    }
    void isInstallerReady.then(watchInstall);
    updater.quitAndInstall(platform === 'win32', true);
    return status;
  }

  async function refreshAppUpdatePolicy(): Promise<AppUpdateStatus> {
    const enforcement = supported ? await readPolicy() : { required: false };
    const { required, minimumSupportedVersion } = enforcement;
    log('update-policy-refreshed', { required, minimumSupportedVersion });
    change({ enforcement });
    if (required && !isBusy()) void checkAppUpdate();
    return status;
  }

  function checkByItself(reason: 'startup' | 'periodic'): void {
    if (isBusy()) {
      const { checking, downloading, preparingInstall, canInstall, installing } = status;
      const data = { reason, checking, downloading, preparingInstall, canInstall, installing };
      log('auto-check-skipped', data, 'debug');
      return;
    }
    log('auto-check-start', { reason });
    void checkAppUpdate();
    void refreshAppUpdatePolicy();
  }

  let isScheduled = false;

  /** Looks for a new version soon after the start, and then every few hours. */
  async function startAppUpdateAutoCheck(): Promise<void> {
    if (isScheduled || !supported) return;
    isScheduled = true;
    await reachUpdater();
    const times = { startupDelayMs: STARTUP_DELAY_MS, periodicIntervalMs: INTERVAL_MS };
    log('auto-check-scheduled', times);
    setTimeout(checkByItself, STARTUP_DELAY_MS, 'startup').unref();
    setInterval(checkByItself, INTERVAL_MS, 'periodic').unref();
  }

  return {
    getAppUpdateStatus: () => status,
    checkAppUpdate,
    downloadAppUpdate,
    installAppUpdate,
    refreshAppUpdatePolicy,
    startAppUpdateAutoCheck,
    /** What has to be over before the program is replaced. */
    configureAppUpdateBeforeInstall: (hook: typeof beforeInstall) => {
      beforeInstall = hook;
    },
  };
}
