import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { findOnPath } from './findOnPath.mjs';
import { runProgram } from './runProgram';

/** Only what needs quotation marks gets them: some openers take them for a part of the argument. */
function asArgument(text: string): string {
  const whole = text.replaceAll('%', '%%');
  if (!/[\s"'\\><~|&;$*?#()`]/.test(whole)) return whole;
  return `"${whole.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\')}"`;
}

/** The entry by which the system starts a command for each link of a scheme. */
export const desktopEntry = (scheme: string, command: readonly string[]): string =>
  [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Inkloom',
    `Exec=${command.map(asArgument).join(' ')} %u`,
    `MimeType=x-scheme-handler/${scheme};`,
    'NoDisplay=true',
    '',
  ].join('\n');

/** Makes the system hand links of the scheme to the command. */
export async function registerScheme(scheme: string, command: readonly string[]): Promise<void> {
  if (process.platform !== 'linux' || !process.env.DISPLAY || !findOnPath('xdg-mime')) return;
  const dataFolder = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const folder = join(dataFolder, 'applications');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'inkloom.desktop'), desktopEntry(scheme, command));
  await runProgram('xdg-mime', ['default', 'inkloom.desktop', `x-scheme-handler/${scheme}`]);
}
