import { createHash, randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { type ClientRequest, createServer, type RequestOptions, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { urlToHttpOptions } from 'node:url';
import { type DownloadOptions, HttpExecutor } from 'builder-util-runtime';
import electronUpdater from 'electron-updater';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createListener } from '../../service';
import { allTurns } from '../../shared/inTurn';
import type { AppUpdateStatus, UpdateEnforcement } from '../../shared/records/shell';
import { createAppUpdates } from './appUpdates';

/** What Electron's network client does for the updater. */
class PlainExecutor extends HttpExecutor<ClientRequest> {
  createRequest(options: RequestOptions, callback: (response: unknown) => void): ClientRequest {
    return request(options, callback);
  }

  download(url: URL, destination: string, options: DownloadOptions): Promise<string> {
    return options.cancellationToken.createPromise((resolve, reject, onCancel) => {
      const callback = (error: Error | null) => (error ? reject(error) : resolve(destination));
      const call = { destination, options, onCancel, callback, responseHandler: null };
      this.doDownload(urlToHttpOptions(url), call, 0);
    });
  }
}

const installer = randomBytes(400_000);
let folder: string;
let feed: string;
let server: ReturnType<typeof createServer>;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-updates-'));
  feed = join(folder, 'service', 'updates', 'win32-x64');
  mkdirSync(feed, { recursive: true });
  server = createServer(
    createListener({
      folder: join(folder, 'service'),
      address: 'http://127.0.0.1',
      styles: folder,
      packages: folder,
      isControllable: false,
    }),
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  server.close().closeAllConnections();
  // Nobody waits for the lines of the log, and the next one would make the folder anew.
  await allTurns();
  rmSync(folder, { recursive: true, force: true });
});

function offer(version: string, promised = installer): void {
  const sha512 = createHash('sha512').update(promised).digest('base64');
  const file = `Inkloom-${version}.exe`;
  writeFileSync(join(feed, file), installer);
  writeFileSync(
    join(feed, 'latest.yml'),
    `version: ${version}
files:
  - url: ${file}
    sha512: ${sha512}
    size: ${installer.length}
path: ${file}
sha512: ${sha512}
releaseDate: '2026-12-01T08:00:00.000Z'
releaseNotes: 更快，更稳。
`,
  );
}

/** An installed program of version 1.0.0 on Windows, with the real updater but for its last step. */
function installed(policy: UpdateEnforcement = { required: false }) {
  const updater = new electronUpdater.NsisUpdater(null, {
    version: '1.0.0',
    name: 'Inkloom',
    isPackaged: true,
    appUpdateConfigPath: join(folder, 'app-update.yml'),
    userDataPath: folder,
    baseCachePath: folder,
    whenReady: async () => {},
    relaunch: () => {},
    quit: () => {},
    onQuit: () => {},
  });
  Object.assign(updater, {
    httpExecutor: new PlainExecutor(),
    _testOnlyOptions: { platform: 'win32' },
  });
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/updates/win32-x64/`;
  updater.setFeedURL({ provider: 'generic', url });
  writeFileSync(join(folder, 'app-update.yml'), `provider: generic\nurl: ${url}\n`);
  const quitAndInstall = vi.spyOn(updater, 'quitAndInstall').mockReturnValue();
  const told: AppUpdateStatus[] = [];
  const updates = createAppUpdates({
    platform: 'win32',
    currentVersion: '1.0.0',
    isInstalled: true,
    loadUpdater: async () => updater,
    readPolicy: async () => policy,
    logFolder: join(folder, 'logs'),
    tell: (status) => void told.push(status),
  });
  return { updates, told, quitAndInstall };
}

test('a new version is found, fetched and installed once the agents have ended', async () => {
  offer('1.1.0');
  const { updates, told, quitAndInstall } = installed();
  await expect(updates.installAppUpdate()).rejects.toThrow('更新尚未下载完成。');
  await updates.downloadAppUpdate();
  await vi.waitFor(() => expect(updates.getAppUpdateStatus().canInstall).toBe(true));
  const status = updates.getAppUpdateStatus();
  expect(status).toMatchObject({
    version: '1.1.0',
    releaseNotes: '更快，更稳。',
    downloading: false,
    downloaded: true,
  });
  expect(readFileSync(status.downloadedFile ?? '')).toEqual(installer);
  expect(told.some(({ downloading, progress }) => downloading && progress?.total)).toBe(true);

  const steps: string[] = [];
  quitAndInstall.mockImplementation(() => void steps.push('install'));
  updates.configureAppUpdateBeforeInstall(async () => {
    steps.push('agents');
    throw new Error('one would not end');
  });
  expect(await updates.installAppUpdate()).toMatchObject({ installing: true });
  expect(steps).toEqual(['agents', 'install']);
  expect(quitAndInstall).toHaveBeenCalledWith(true, true);
});

test('nothing newer, a file with other bytes, and a dead network end in words for the author', async () => {
  offer('1.0.0');
  const { updates } = installed();
  expect(await updates.checkAppUpdate()).toMatchObject({ updateAvailable: false, checking: false });

  offer('1.2.0', Buffer.from('what the maker had built'));
  await updates.downloadAppUpdate();
  await vi.waitFor(() =>
    expect(updates.getAppUpdateStatus()).toMatchObject({
      canInstall: false,
      downloading: false,
      error: expect.stringContaining('改动'),
    }),
  );

  await new Promise((resolve) => server.close(resolve).closeAllConnections());
  expect(await updates.checkAppUpdate()).toMatchObject({
    checking: false,
    error: expect.stringContaining('网络'),
  });
});

test('a system that unpacks for long before it installs has not failed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  try {
    const updater = Object.assign(new EventEmitter(), {
      checkForUpdates: async () => null,
      quitAndInstall: () => {},
    });
    let unpacked = () => {};
    const updates = createAppUpdates({
      platform: 'darwin',
      currentVersion: '1.0.0',
      isInstalled: true,
      loadUpdater: async () => updater as never,
      installerReady: () =>
        new Promise<void>((done) => {
          unpacked = done;
        }),
      readPolicy: async () => ({ required: false }),
      logFolder: join(folder, 'logs'),
      tell: () => {},
    });
    await updates.checkAppUpdate();
    updater.emit('update-downloaded', { version: '1.1.0', downloadedFile: 'update.zip' });
    await updates.installAppUpdate();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(updates.getAppUpdateStatus().installing).toBe(true);
    unpacked();
    await vi.advanceTimersByTimeAsync(14_000);
    expect(updates.getAppUpdateStatus().installing).toBe(true);
    await vi.advanceTimersByTimeAsync(1000);
    expect(updates.getAppUpdateStatus().error).toContain('应用未退出');
    updater.emit('error', new Error('Could not get code signature for running application'));
    expect(updates.getAppUpdateStatus().error).toContain('没有有效的签名');
    updater.emit('error', new Error('Cannot update while running on a read-only volume.'));
    expect(updates.getAppUpdateStatus().error).toContain('拖进「应用程序」');
  } finally {
    vi.useRealTimers();
  }
});

test('a version that is too old looks for a newer one at once', async () => {
  offer('2.0.0');
  const { updates } = installed({ required: true, minimumSupportedVersion: '2.0.0' });
  await updates.refreshAppUpdatePolicy();
  await vi.waitFor(() => expect(updates.getAppUpdateStatus().canInstall).toBe(true));
  expect(updates.getAppUpdateStatus().enforcement?.required).toBe(true);
});

test('a program that cannot be replaced says so and never asks', async () => {
  const loadUpdater = vi.fn();
  const updates = createAppUpdates({
    platform: 'linux',
    currentVersion: '1.0.0',
    isInstalled: true,
    loadUpdater,
    readPolicy: async () => ({ required: true }),
    logFolder: join(folder, 'logs'),
    tell: () => {},
  });
  await updates.startAppUpdateAutoCheck();
  expect((await updates.refreshAppUpdatePolicy()).enforcement).toEqual({ required: false });
  await expect(updates.checkAppUpdate()).rejects.toThrow('当前环境不支持自动更新');
  expect(loadUpdater).not.toHaveBeenCalled();
});
