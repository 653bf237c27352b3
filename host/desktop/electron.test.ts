import { fork } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';

let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-electron-'));
  await build({
    entryPoints: ['host/testing/strictElectron/walk.ts'],
    outfile: join(folder, 'walk.mjs'),
    bundle: true,
    format: 'esm',
    platform: 'node',
    target: 'node20',
  });
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));

test.each(['darwin', 'win32'])(
  'on %s Electron refuses nothing that the host asks of it',
  async (platform) => {
    const host = fork(join(folder, 'walk.mjs'), [platform, join(folder, platform)], {
      silent: true,
    });
    let output = '';
    host.stderr?.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
    const refusals = await new Promise((done) => {
      host.once('message', done);
      host.once('exit', () => done(output));
    });
    expect(refusals).toEqual([]);
  },
);
