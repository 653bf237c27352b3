import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { findOnPath } from '../host/desktop/chromium/findOnPath.mjs';
import { run } from './run.mjs';

const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
  'brave-browser',
];

/** @param {string} root */
const electronProgram = (root) => {
  const folder = join(root, 'node_modules', 'electron');
  const pathFile = join(folder, 'path.txt');
  const program =
    existsSync(pathFile) && join(folder, 'dist', readFileSync(pathFile, 'utf8').trim());
  return program && existsSync(program) ? program : undefined;
};

const NO_ELECTRON =
  'Electron 没有下载成功，请检查网络后重试。在中国大陆，可以先把环境变量 ELECTRON_MIRROR 设为 https://npmmirror.com/mirrors/electron/ 再启动。';

export const findBrowser = () =>
  process.env.INKLOOM_BROWSER || BROWSERS.map(findOnPath).find(Boolean);

/**
 * The program that shows the windows: Electron where there is one, else a browser.
 * @param {string} root
 * @param {string} [platform]
 * @returns {Promise<{ kind: 'electron' | 'browser', program: string }>}
 */
export async function findDesktopShell(root, platform = process.platform) {
  const installed = electronProgram(root);
  if (installed) return { kind: 'electron', program: installed };
  if (platform !== 'linux') {
    // Whatever went wrong, it has said so itself.
    await run(process.execPath, [join(root, 'node_modules', 'electron', 'install.js')]).catch(
      () => {},
    );
    const program = electronProgram(root);
    if (!program) throw new Error(NO_ELECTRON);
    return { kind: 'electron', program };
  }
  const browser = findBrowser() ?? (await installBrowser());
  return { kind: 'browser', program: browser };
}

async function installBrowser() {
  const isDebianRoot = process.getuid?.() === 0 && findOnPath('apt-get');
  if (!isDebianRoot) {
    throw new Error(
      '没有找到浏览器：请安装 chromium 和一种中文字体（如 fonts-noto-cjk），或用 INKLOOM_BROWSER 指定浏览器程序。',
    );
  }
  console.log('正在安装 chromium 和中文字体…');
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  /** @type {import('node:child_process').StdioOptions} */
  const stdio = ['ignore', 'ignore', 'inherit'];
  // Another installation may be at work, and the network may falter.
  const patience = ['-qq', '-o', 'DPkg::Lock::Timeout=600', '-o', 'Acquire::Retries=5'];
  const packages = ['--no-install-recommends', 'chromium', 'fonts-noto-cjk'];
  // Most systems look for new packages when they start, and apt-get doesn't wait for the end of that.
  for (let tries = 1; tries <= 12; tries++) {
    try {
      await run('apt-get', [...patience, 'update'], { env, stdio });
      break;
    } catch {
      await pause(5000);
    }
  }
  await run('apt-get', [...patience, 'install', '-y', ...packages], { env, stdio });
  const browser = findBrowser();
  if (!browser) throw new Error('chromium 没有安装成功。');
  return browser;
}
