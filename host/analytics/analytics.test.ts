import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { allTurns } from '../../shared/inTurn';
import { createAnalytics } from './analyticsService';
import { cleanProperties } from './cleanProperties';

vi.mock('../auth/frontendAccountHost', () => ({}));
vi.mock('../desktop/port', () => ({ desktop: {} }));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-analytics-'));
  // On a busy machine it would send by itself what a test is about to send.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

const idsIn = (batch: string): string[] =>
  JSON.parse(batch).events.map(({ eventId }: { eventId: string }) => eventId);
const queued = (): string[] => idsIn(`{"events":${readFileSync(join(folder, 'queue.json'))}}`);

const start = (submit: (batch: string) => Promise<object>, isPackaged = true) =>
  createAnalytics({ folder, appVersion: '1.0.0', isPackaged, submit });

test.each<[unknown, unknown]>([
  [
    { contentLength: 3, fileSize: 5, file_name: 'a', maxTokens: 1, nested: { token: 1 } },
    { fileSize: 5, nested: {} },
  ],
  [{ a: { b: { c: { d: { e: 1 } } } } }, { a: { b: { c: { d: { e: '[truncated]' } } } } }],
  [['a'], {}],
  [{ a: 'b'.repeat(2500) }, { a: 'b'.repeat(2000) }],
  [{ a: Array.from({ length: 20 }, () => 'b'.repeat(1000)) }, { _truncated: true }],
  [
    Object.fromEntries(Array.from({ length: 101 }, (_, i) => [i === 0 ? 'token' : `k${i}`, i])),
    Object.fromEntries(Array.from({ length: 99 }, (_, i) => [`k${i + 1}`, i + 1])),
  ],
])('cleans the properties of an event (%#)', (properties, cleaned) => {
  expect(cleanProperties(properties)).toEqual(cleaned);
});

test('keeps events over a crash and sends each once, fifty at a time', async () => {
  const before = start(async () => ({}), false);
  const ids = Array.from({ length: 51 }, (_, index) => `e${index}`);
  await Promise.all(ids.map((eventId) => before.track({ eventId, eventName: 'opened' })));
  expect(await before.track({ eventId: 'e0', eventName: 'opened' })).toMatchObject({
    queued: true,
  });
  expect(await before.track({ eventName: ' ' })).toMatchObject({ queued: false });
  expect(await before.flush()).toMatchObject({ attempted: 0, remaining: 51 });
  await allTurns();
  expect(queued()).toEqual(ids);
  writeFileSync(join(folder, 'queue.json.1.a.tmp'), '[');

  const batches: string[][] = [];
  const after = start(async (batch) => {
    batches.push(idsIn(batch));
    if (batches.length === 1) await after.track({ eventId: 'late', eventName: 'opened' });
    return {};
  });
  expect(await after.flush()).toMatchObject({ attempted: 50, accepted: 50, remaining: 2 });
  expect(await after.flush()).toMatchObject({ attempted: 2, remaining: 0 });
  expect(batches.flat()).toEqual([...ids, 'late']);
  await after.shutdown();
  await allTurns();
  expect(readdirSync(folder).sort()).toEqual(['device-id.txt', 'queue.json']);
  expect(queued()).toEqual([]);
});

test('sends as many as fit, and drops only what is too large alone', async () => {
  const batches: string[][] = [];
  const analytics = start(async (batch) => {
    expect(Buffer.byteLength(batch)).toBeLessThanOrEqual(256 * 1024);
    batches.push(idsIn(batch));
    return {};
  });
  const sessionId = 's'.repeat(100 * 1024);
  await analytics.track({ eventId: 'huge', eventName: 'a', sessionId: sessionId.repeat(3) });
  for (const eventId of ['a', 'b', 'c'])
    await analytics.track({ eventId, eventName: 'a', sessionId });
  expect(await analytics.flush()).toEqual({
    attempted: 1,
    accepted: 0,
    duplicated: 0,
    remaining: 3,
  });
  await analytics.flush();
  await analytics.flush();
  expect(batches).toEqual([['a', 'b'], ['c']]);
});

test('waits longer after each failure, whatever comes meanwhile', async () => {
  const submit = vi.fn(async () => {
    throw new Error('offline');
  });
  const analytics = start(submit);
  await analytics.track({ eventName: 'a' });
  const waits: number[] = [];
  for (let time = 0; time < 9; time += 1) {
    const calls = submit.mock.calls.length;
    let waited = 0;
    while (submit.mock.calls.length === calls) {
      await vi.advanceTimersByTimeAsync(5000);
      waited += 5;
    }
    waits.push(waited);
  }
  expect(waits).toEqual([5, 5, 10, 20, 40, 80, 160, 300, 300]);
});
