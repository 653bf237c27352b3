import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run } from './run.mjs';
import { installedAddresses } from './serviceAddresses.mjs';

/** Called at this version and never installed: it would bring some 280 packages to every start. */
const BUILDER = 'electron-builder@26.18.1';

const { INKLOOM_ACCOUNT_BASE_URL: service = 'https://www.inkloom.example' } =
  installedAddresses(process.env.INKLOOM_ACCOUNT_BASE_URL) ?? {};
const FEED = (process.env.INKLOOM_UPDATE_FEED_URL || `${service}/updates`).replace(/\/+$/, '');

/** @type {Record<string, { option: string, targets: readonly string[] }>} */
const systems = {
  darwin: { option: '--mac', targets: ['dmg', 'zip'] },
  win32: { option: '--win', targets: ['nsis'] },
  linux: { option: '--linux', targets: ['dir'] },
};

/**
 * Makes the installer of a gathered program. With `INKLOOM_ELECTRON_DIST`, a folder that holds
 * Electron's program, nothing is fetched, and the result is the folder that the installer would write.
 * Who signs it, the environment says, under the names that electron-builder reads.
 * @param {string} root
 * @param {string} folder
 * @param {readonly [platform: string, arch: string]} target
 */
export async function wrap(root, folder, [platform, arch]) {
  const system = systems[platform];
  if (!system) throw new Error(`没有适用于 ${platform} 的安装包。`);
  // Over http, whoever is in its author's network could put any program in the place of a new version.
  if (!FEED.startsWith('https://')) throw new Error('INKLOOM_UPDATE_FEED_URL 必须是 https 地址。');
  const electron = join(root, 'node_modules', 'electron', 'package.json');
  const electronDist = process.env.INKLOOM_ELECTRON_DIST;
  // What is offered bears the same names for both kinds of Mac, and for both kinds of Windows.
  const url = `${FEED}/${platform}-${arch}/`;
  const feed = join(folder, 'app-update.yml');
  writeFileSync(feed, `provider: generic\nurl: ${url}\nupdaterCacheDirName: inkloom-updater\n`);
  const config = {
    appId: 'example.inkloom.workbench',
    productName: 'Inkloom',
    directories: { app: join(folder, 'app'), output: join(folder, 'installer') },
    electronVersion: JSON.parse(readFileSync(electron, 'utf8')).version,
    ...(electronDist && { electronDist }),
    npmRebuild: false,
    // No fuse is changed: the agent needs the program as its `node`, and without the privileges of
    // files our pages, which are files, could not load their own modules.
    asarUnpack: ['skills/**', 'node_modules/sharp/**', 'node_modules/@img/**'],
    extraResources: [
      { from: join(folder, 'codex'), to: 'codex' },
      { from: feed, to: 'app-update.yml' },
    ],
    protocols: [{ name: 'Inkloom', schemes: ['inkloom'] }],
    publish: [{ provider: 'generic', url }],
    // Where nothing can be fetched, the tool that edits Windows programs cannot either.
    win: { icon: join(root, 'public', 'icon.png'), signAndEditExecutable: !electronDist },
    mac: { icon: join(root, 'public', 'icon.png') },
    linux: { icon: join(root, 'public', 'icon.png'), category: 'Office' },
  };
  const file = join(folder, 'builder.json');
  writeFileSync(file, JSON.stringify(config, null, 2));
  const targets = electronDist ? ['dir'] : system.targets;
  const options = ['--projectDir', folder, '--config', file, '--publish', 'never', `--${arch}`];
  await run('npm', [
    'exec',
    '--yes',
    `--package=${BUILDER}`,
    '--',
    'electron-builder',
    system.option,
    ...targets,
    ...options,
  ]);
}
