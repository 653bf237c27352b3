import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, test, vi } from 'vitest';
import type { Browser } from './browser';
import { safeStorage } from './safeStorage';
import { desktopEntry } from './scheme';
import { handOver, holdInstance } from './singleInstance.mjs';
import { systemShell } from './systemShell';
import { decode, encode } from './wire';

const root = mkdtempSync(join(tmpdir(), 'inkloom-shell-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

test('values cross the bridge as they are', () => {
  const value = {
    text: '雾渡"三十六夜"',
    bytes: new Uint8Array([0, 128, 255]),
    gone: undefined,
    list: [null, undefined, Number.NaN, 5n],
    when: new Date(0),
    $: 'a field of the same name as the mark',
  };
  expect(decode(encode(value))).toEqual(value);
  expect(() => encode({ call: () => {} })).toThrow('could not be cloned');
});

test.each(['', '雾'.repeat(40)])(
  'a second start hands its arguments to the first, in “%s”',
  async (name) => {
    const folder = join(root, name);
    const given: string[][] = [];
    expect(await handOver(folder, ['x'])).toBe(false);
    const release = await holdInstance(folder, [], (args) => given.push(args));
    expect(await holdInstance(folder, ['inkloom://a'], () => {})).toBeUndefined();
    expect(await handOver(folder, ['雾'])).toBe(true);
    expect(given).toEqual([['inkloom://a'], ['雾']]);
    release?.();
    expect(await handOver(folder, ['x'])).toBe(false);
  },
);

test.each([
  [['/usr/bin/node', '/home/作者/start.mjs'], '/usr/bin/node /home/作者/start.mjs'],
  [['/opt/my apps/node', '/a$b/100%'], '"/opt/my apps/node" "/a\\\\$b/100%%"'],
])('the system starts %j as %s', (command, expected) => {
  expect(desktopEntry('inkloom', command)).toContain(`\nExec=${expected} %u\n`);
});

describe('a link for the system', () => {
  const openOutside = vi.fn(() => Promise.reject(new Error('own window')));
  const shell = systemShell({ openOutside } as unknown as Browser, () => {});

  test.each([
    ['opens there', 0, false],
    ['opens in a window of ours when the system has no browser', 4, true],
  ])('%s', async (_what, code, isOurs) => {
    writeFileSync(join(root, 'xdg-open'), `#!/bin/sh\nexit ${code}\n`, { mode: 0o755 });
    vi.stubEnv('PATH', `${root}:${process.env.PATH}`);
    vi.stubEnv('DISPLAY', ':0');
    const opened = shell.openExternal('https://a.cn/');
    await (isOurs ? expect(opened).rejects.toThrow('own window') : opened);
    vi.unstubAllEnvs();
  });
});

test('secrets read back after a restart, and a changed one does not', () => {
  const secret = safeStorage(root).encryptString('令牌');
  expect(safeStorage(root).decryptString(secret)).toBe('令牌');
  secret[secret.length - 1] = (secret.at(-1) ?? 0) ^ 1;
  expect(() => safeStorage(root).decryptString(secret)).toThrow();
});
