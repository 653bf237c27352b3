import { afterEach, expect, test, vi } from 'vitest';
import { formatLibraryCount, readBooks } from './rankedBooks';

afterEach(() => vi.unstubAllGlobals());

test.each([
  [0, '—'],
  [Number.NaN, '—'],
  [9999, '9999'],
  [12_345, '1.2万'],
  [2_500_000, '250.0万'],
])('%d is shown as %s', (value, text) => {
  expect(formatLibraryCount(value)).toBe(text);
});

test.each([
  [
    'the site gives a reason',
    Response.json({ error: '排行榜在更新' }, { status: 503 }),
    '排行榜在更新',
  ],
  ['it gives none', new Response('<html>', { status: 502 }), '读取失败（502）'],
  ['a hotel asks for a room number', new Response('<html>'), '读取书架失败'],
  ['something else answers', Response.json({ ok: true }), '读取书架失败'],
  ['there is no network', new TypeError('Failed to fetch'), '读取书架失败'],
])('the author reads why the shelf stays empty when %s', async (_when, answer, reason) => {
  vi.stubGlobal('window', {});
  vi.stubGlobal('fetch', async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  await expect(readBooks({}, 1)).rejects.toThrow(reason);
});
