import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isOnPath } from './programs';

/** Makes the system hand links of the scheme to this checkout: a desktop entry tells it how. */
export function registerScheme(scheme: string, root: string): boolean {
  if (process.platform !== 'linux' || !process.env.DISPLAY || !isOnPath('xdg-mime')) return false;
  const folder = join(
    process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'),
    'applications',
  );
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Inkloom',
    `Exec="${process.execPath}" "${join(root, 'scripts', 'start.mjs')}" %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    '',
  ].join('\n');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'inkloom.desktop'), entry);
  const type = `x-scheme-handler/${scheme}`;
  return spawnSync('xdg-mime', ['default', 'inkloom.desktop', type]).status === 0;
}
