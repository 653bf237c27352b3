// Runs on a machine that has nothing but Node and npm: no package may be imported here.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { run } from './run.mjs';

/** A folder for what npm downloads: its usual one, unless that cannot be written to. */
function downloadFolder() {
  const usual = process.env.npm_config_cache ?? join(homedir(), '.npm');
  try {
    mkdirSync(usual, { recursive: true });
    rmSync(mkdtempSync(join(usual, 'inkloom-')), { recursive: true });
    return usual;
  } catch {
    return join(tmpdir(), 'inkloom-npm');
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
  const options = ['--no-audit', '--no-fund', '--loglevel=error', '--fetch-retries=5'];
  const env = { ...process.env, npm_config_cache: downloadFolder() };
  await run('npm', ['ci', ...options], { cwd: root, env });
  writeFileSync(stamp, lock);
}
