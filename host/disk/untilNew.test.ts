import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { untilNew } from './untilNew';

vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number, _value: unknown, { signal }: { signal: AbortSignal }) =>
    new Promise<void>((resolve, reject) => {
      setTimeout(resolve, ms);
      signal.addEventListener('abort', reject);
    }),
}));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A question on a disk that says one thing after the other. */
function ask(known: string | undefined, ...said: readonly string[]) {
  const look = vi.fn(async () => said[look.mock.calls.length - 1] ?? said.at(-1) ?? '');
  const heard: string[] = [];
  void untilNew('雾渡', look, (word) => word !== known).then((word) => heard.push(word));
  return { look, heard };
}

test('who knows nothing hears at once, and who knows it all as soon as there is something new', async () => {
  const first = ask(undefined, '雾');
  await vi.advanceTimersByTimeAsync(0);
  expect(first.heard).toEqual(['雾']);

  const next = ask('雾', '雾', '雾', '船');
  await vi.advanceTimersByTimeAsync(3900);
  expect(next.heard).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(next.heard).toEqual(['船']);
});

test('nobody waits for ever, nor once somebody has asked anew', async () => {
  const left = ask('雾', '雾');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(left.heard).toEqual(['雾']);

  const before = ask('雾', '雾');
  await vi.advanceTimersByTimeAsync(2000);
  const after = ask('雾', '雾', '船');
  await vi.advanceTimersByTimeAsync(0);
  expect([before.heard, after.heard]).toEqual([['雾'], []]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(after.heard).toEqual(['船']);
  expect(before.look).toHaveBeenCalledTimes(2);
});
