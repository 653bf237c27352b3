// Runs on a machine that has nothing but Node and npm: no package may be imported here.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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
 * Installs the packages when they are missing or were installed for another lock file.
 * @param {string} root
 */
export async function ensurePackages(root) {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const stamp = join(root, 'node_modules', '.inkloom-lock');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  console.log('正在安装依赖…');
  // Without being told, npm leaves out what builds and tests need where NODE_ENV is "production".
  const options = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  const spare = hasDownloadFolder() ? undefined : mkdtempSync(join(tmpdir(), 'inkloom-npm-'));
  const env = spare ? { ...process.env, npm_config_cache: spare } : process.env;
  await run('npm', ['ci', '--fetch-retries=5', ...options], { cwd: root, env }).finally(() => {
    if (spare) rmSync(spare, { recursive: true, force: true });
  });
  writeFileSync(stamp, lock);
}
