import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { desktop } from './desktop/port';
import { limitData, originAndPath } from './devLog';
import { removeOldLogs } from './oldLogs';

test('data for the log is cut to a safe size', () => {
  const shared = { x: 1 };
  const deep = { a: { b: { c: { d: { e: { f: { g: {} } } } } } } };
  expect(
    limitData([shared, shared, 'a'.repeat(5000), new Error('x'), 5n, { gone: undefined }]),
  ).toEqual([{ x: 1 }, '[Circular]', `${'a'.repeat(4000)}...(truncated)`, {}, '5', {}]);
  expect(JSON.stringify(limitData(deep))).toContain('"g":"[MaxDepth]"');
  expect(limitData(Array(200).fill(0))).toHaveLength(100);
});

test.each([
  ['https://a.cn/b?token=1#c', 'https://a.cn/b'],
  ['file:///a/b.html#x', 'file:///a/b.html'],
  ['no address', '[invalid-url]'],
])('the log shows %j as %j', (address, expected) => {
  expect(originAndPath(address)).toBe(expected);
});

test('logs stay for a month, and what is none stays for good', async () => {
  const folder = join(desktop.app.getPath('userData'), 'logs', 'app-update');
  mkdirSync(folder, { recursive: true });
  const names = ['2026-11-30.jsonl', '2026-12-01.jsonl', '2026-12-31.jsonl', '1.txt'];
  for (const name of names) writeFileSync(join(folder, name), '');
  await removeOldLogs(Date.parse('2026-12-31T12:00:00Z'));
  expect(readdirSync(folder).sort()).toEqual([...names.slice(1)].sort());
});
