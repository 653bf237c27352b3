const tails = new Map<unknown, Promise<unknown>>();

/**
 * Those who change one thing, such as the file of a path, take turns in the order in which they
 * came; one that fails does not stop the next. Asking for the same thing inside a turn waits for ever.
 */
export function inTurn<T>(thing: unknown, change: () => Promise<T>): Promise<T> {
  const result = (tails.get(thing) ?? Promise.resolve()).then(change);
  const tail = result
    .catch(() => {})
    .then(() => {
      if (tails.get(thing) === tail) tails.delete(thing);
    });
  tails.set(thing, tail);
  return result;
}

/** Whether a turn of this thing has not ended yet. */
export const isInTurn = (thing: unknown): boolean => tails.has(thing);

/** Once those have ended for which somebody has asked so far; nothing, where none is left. */
export const turnsLeft = (thing: unknown): Promise<unknown> | undefined => tails.get(thing);

/** Once everything has ended for which somebody has asked so far. */
export const allTurns = (): Promise<unknown> => Promise.all(tails.values());
