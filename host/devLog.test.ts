import { expect, test } from 'vitest';
import { limitData, originAndPath } from './devLog';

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
