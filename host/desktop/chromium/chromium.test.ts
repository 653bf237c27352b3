import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { safeStorage } from './safeStorage';
import { handOver, holdInstance } from './singleInstance.mjs';
import { decode, encode } from './wire';

const folder = mkdtempSync(join(tmpdir(), 'inkloom-shell-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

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

test('a second start hands its arguments to the first', async () => {
  const given: string[][] = [];
  expect(await handOver(folder, ['x'])).toBe(false);
  const release = await holdInstance(folder, [], (args) => given.push(args));
  expect(await holdInstance(folder, ['inkloom://a'], () => {})).toBeUndefined();
  expect(await handOver(folder, ['雾'])).toBe(true);
  expect(given).toEqual([['inkloom://a'], ['雾']]);
  release?.();
  expect(await handOver(folder, ['x'])).toBe(false);
});

test('secrets read back after a restart, and a changed one does not', () => {
  const secret = safeStorage(folder).encryptString('令牌');
  expect(safeStorage(folder).decryptString(secret)).toBe('令牌');
  secret[secret.length - 1] = (secret.at(-1) ?? 0) ^ 1;
  expect(() => safeStorage(folder).decryptString(secret)).toThrow();
});
