import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { askToEnd } from './askToEnd.mjs';
import { findDesktopShell } from './desktopShell.mjs';
import { contractOf } from './gather.mjs';
import { installedAddresses } from './serviceAddresses.mjs';

test.each([
  ['win32', [['taskkill', ['/PID', '42']]], []],
  ['darwin', [], [['SIGTERM']]],
])('on %s the window is asked to close, and not killed', (platform, commands, signals) => {
  const kill = vi.fn();
  const start = vi.fn();
  askToEnd({ pid: 42, kill }, platform, start);
  expect(start.mock.calls.map(([command, args]) => [command, args])).toEqual(commands);
  expect(kill.mock.calls).toEqual(signals);
});

test('where Electron does not come down, the last words say what helps', async () => {
  const root = mkdtempSync(join(tmpdir(), 'inkloom-shell-'));
  const folder = join(root, 'node_modules', 'electron');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'install.js'), 'process.exit(1)');
  await expect(findDesktopShell(root, 'win32')).rejects.toThrow(/网络.*ELECTRON_MIRROR/);
  rmSync(root, { recursive: true });
});

test.each([
  ['https://inkloom.cn/', 'https://inkloom.cn'],
  ['http://127.0.0.1:4000', undefined],
  ['inkloom.cn', undefined],
  [undefined, undefined],
])('packaged for the service at %s, a program asks %s', (address, expected) => {
  const found = installedAddresses(address);
  expect(found?.INKLOOM_ACCOUNT_BASE_URL).toBe(expected);
  const own = Object.values(found ?? {}).filter(Boolean);
  expect(own.every((place) => place.startsWith(`${expected}`))).toBe(true);
});

test('no program is made that looks for its new versions over http', async () => {
  vi.stubEnv('INKLOOM_UPDATE_FEED_URL', 'http://inkloom.cn/updates');
  const { wrap } = await import('./wrap.mjs');
  await expect(wrap('', join(tmpdir(), 'nowhere'), ['win32', 'x64'])).rejects.toThrow('https');
  vi.unstubAllEnvs();
});

test('pages from another system fit the host of the same source, and of no other', () => {
  const root = mkdtempSync(join(tmpdir(), 'inkloom-contract-'));
  mkdirSync(join(root, 'bridge'));
  mkdirSync(join(root, 'shared', 'records'), { recursive: true });
  const contract = (record: string) => {
    writeFileSync(join(root, 'shared', 'records', 'file.ts'), record);
    return contractOf(root);
  };
  const ours = contract('/** As it was read. */\ntext: string;\n');
  expect(contract('/** As it was read. */\r\ntext: string;\r\n')).toBe(ours);
  expect(contract('/** As it was written. */\ntext: string;\n')).not.toBe(ours);
  rmSync(root, { recursive: true });
});
