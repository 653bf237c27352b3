import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { typingPause } from './typing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('who types is heard after a pause, and without one every two seconds', () => {
  const heard = vi.fn();
  const { wait } = typingPause(heard);
  const type = (letters: number) => {
    for (let i = 0; i < letters; i++) {
      wait();
      vi.advanceTimersByTime(100);
    }
  };
  type(5);
  expect(heard).toHaveBeenCalledTimes(0);
  vi.advanceTimersByTime(100);
  expect(heard).toHaveBeenCalledTimes(1);
  type(45);
  expect(heard).toHaveBeenCalledTimes(3);
});
