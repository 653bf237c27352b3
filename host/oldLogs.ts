import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { desktop } from './desktop/port';

const KEPT_MS = 30 * 24 * 3_600_000;

/** The logs have a file for every day, and would grow for as long as the program is used. */
export async function removeOldLogs(now = Date.now()): Promise<void> {
  const oldest = new Date(now - KEPT_MS).toISOString().slice(0, 10);
  for (const log of ['dev-debug', 'app-update']) {
    const folder = join(desktop.app.getPath('userData'), 'logs', log);
    const names = await readdir(folder).catch(() => []);
    const isOld = (name: string) => /^\d{4}-\d\d-\d\d\.jsonl$/.test(name) && name < oldest;
    await Promise.all(names.filter(isOld).map((name) => rm(join(folder, name), { force: true })));
  }
}
