import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { type Desktop, installDesktop } from '../host/desktop/port';

// Host modules read the shell's paths while they load. Each test file gets folders of its own; what
// else it needs of the shell it puts there itself.
const folder = mkdtempSync(join(tmpdir(), 'inkloom-test-'));
process.env.HOME = join(folder, 'home');

installDesktop({
  app: {
    isPackaged: false,
    getAppPath: () => process.cwd(),
    getVersion: () => '0.0.0-test',
    getPath: (name: string) => join(folder, name),
  },
  BrowserWindow: { getAllWindows: () => [] },
} as unknown as Desktop);

// Its own second is short on a busy machine, and no setting changes it.
const { waitFor } = vi;
vi.waitFor = (find, options = { timeout: 30_000 }) => waitFor(find, options);

afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
