const tails = new Map<string, Promise<unknown>>();

/**
 * Those who change one thing take turns, in the order in which they came; one that fails does not
 * stop the next. A file is named by its path. Asking for a turn inside one of the same thing waits
 * for ever.
 */
export function inTurn<T>(thing: string, change: () => Promise<T>): Promise<T> {
  const result = (tails.get(thing) ?? Promise.resolve()).then(change);
  const tail = result
    .catch(() => {})
    .then(() => {
      if (tails.get(thing) === tail) tails.delete(thing);
    });
  tails.set(thing, tail);
  return result;
}
