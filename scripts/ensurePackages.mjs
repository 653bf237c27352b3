// Runs on a machine that has nothing but Node and npm: no package may be imported here.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { run } from './run.mjs';

/** Whether npm has a place for what it downloads. */
function hasDownloadFolder() {
  const folder = process.env.npm_config_cache ?? join(homedir(), '.npm');
  try {
    mkdirSync(folder, { recursive: true });
    rmSync(mkdtempSync(join(folder, 'inkloom-')), { recursive: true });
    return true;
  } catch {
    return false;
  }
}

/**
 * What a lock file says of each package, by the folder that it lies in.
 * @param {string} file
 * @returns {Record<string, { integrity?: string, optional?: boolean }>}
 */
const packagesIn = (file) =>
  existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).packages : {};

/**
 * Whether npm has installed what the lock file names. Its own record of that is written last, so an
 * installation that was broken off has none; what only other systems need is missing there.
 * @param {string} root
 */
function areInstalled(root) {
  const { '': _, ...wanted } = packagesIn(join(root, 'package-lock.json'));
  const installed = packagesIn(join(root, 'node_modules', '.package-lock.json'));
  return Object.entries(wanted).every(([folder, { integrity, optional }]) => {
    const found = installed[folder];
    return found ? found.integrity === integrity : optional;
  });
}

/**
 * Installs the packages when they are missing or were installed for another lock file.
 * @param {string} root
 */
export async function ensurePackages(root) {
  if (areInstalled(root)) return;
  console.log('正在安装依赖…');
  // Without being told, npm leaves out what builds and tests need where NODE_ENV is "production".
  const options = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  const spare = hasDownloadFolder() ? undefined : mkdtempSync(join(tmpdir(), 'inkloom-npm-'));
  const env = spare ? { ...process.env, npm_config_cache: spare } : process.env;
  await run('npm', ['ci', '--fetch-retries=5', ...options], { cwd: root, env }).finally(() => {
    if (spare) rmSync(spare, { recursive: true, force: true });
  });
}
