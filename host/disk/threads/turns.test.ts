import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTurns } from './turns';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Readings that end when they are told to. */
function readings() {
  const inTurns = createTurns({ all: 3, ofOneFolder: 2, lateMs: 100 });
  const begun: string[] = [];
  const ends = new Map<string, () => void>();
  const read = (folder: string, name: string) =>
    inTurns(folder, () => {
      begun.push(name);
      return new Promise<void>((end) => ends.set(name, end));
    });
  const end = async (name: string) => {
    ends.get(name)?.();
    await vi.advanceTimersByTimeAsync(0);
  };
  return { begun, read, end };
}

test('one folder never takes all turns, and the others go on in order', async () => {
  const { begun, read, end } = readings();
  for (const name of ['a1', 'a2', 'a3']) void read('a', name);
  for (const name of ['b1', 'b2']) void read('b', name);
  expect(begun).toEqual(['a1', 'a2', 'b1']);
  await end('b1');
  expect(begun.slice(3)).toEqual(['b2']);
  await end('a1');
  expect(begun.slice(4)).toEqual(['a3']);
});

test('who never answers makes room for the others, and is alone in its folder', async () => {
  const { begun, read, end } = readings();
  for (const name of ['a1', 'a2', 'a3']) void read('a', name);
  void read('b', 'b1');
  void read('c', 'c1');
  void read('d', 'd1');
  expect(begun).toEqual(['a1', 'a2', 'b1']);
  await vi.advanceTimersByTimeAsync(100);
  expect(begun.slice(3)).toEqual(['c1', 'd1']);
  await end('a1');
  expect(begun).not.toContain('a3');
  await end('a2');
  expect(begun).toContain('a3');
});
