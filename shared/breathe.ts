import { setImmediate } from 'node:timers/promises';

/** Half a frame: longer than this nobody may keep the windows waiting. */
const LONGEST_HOLD_MS = 8;

/** Between two steps of some milliseconds each, the windows get their answers. */
export const letOthersIn = (): Promise<void> => setImmediate();

/** For long loops: awaited in each round, it lets the windows have their answers in time. */
export function createBreather(): () => Promise<void> {
  let due = performance.now() + LONGEST_HOLD_MS;
  return async () => {
    if (performance.now() < due) return;
    await setImmediate();
    due = performance.now() + LONGEST_HOLD_MS;
  };
}

const PIECE = 500;

/** Changes the items of a long list piece by piece, without keeping the windows waiting. */
export async function mapInPieces<T, R>(items: readonly T[], change: (item: T) => R): Promise<R[]> {
  const results: R[] = [];
  for (const [index, item] of items.entries()) {
    if (index % PIECE === PIECE - 1) await letOthersIn();
    results.push(change(item));
  }
  return results;
}
