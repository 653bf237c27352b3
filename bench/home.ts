import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Desktop, installDesktop } from '../host/desktop/port';

/** The host settles only once where its data lies, so all that a process measures shares one home. */
export const home = mkdtempSync(join(tmpdir(), 'inkloom-bench-'));
process.once('exit', () => rmSync(home, { recursive: true, force: true }));

installDesktop({
  app: { getAppPath: () => process.cwd(), getPath: (name: string) => join(home, name) },
  BrowserWindow: { getAllWindows: () => [] },
} as unknown as Desktop);
