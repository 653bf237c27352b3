import { afterEach, expect, test, vi } from 'vitest';
import { afterAwake } from './afterAwake';

afterEach(() => void vi.useRealTimers());

test('only the time in which the machine is awake counts', async () => {
  vi.useFakeTimers();
  const end = vi.fn();
  const forgotten = vi.fn();
  afterAwake(300_000, end);
  afterAwake(300_000, forgotten)();
  await vi.advanceTimersByTimeAsync(200_000);
  // As when a machine wakes up: the clocks have gone on, and every timer that is due fires once.
  const { clock } = setTimeout as unknown as { readonly clock: { jump(ms: number): void } };
  clock.jump(8 * 60 * 60 * 1000);
  await vi.advanceTimersByTimeAsync(90_000);
  expect(end).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(end).toHaveBeenCalledTimes(1);
  expect(forgotten).not.toHaveBeenCalled();
});
