const tails = new Map<string, Promise<unknown>>();

/**
 * Those who change one file take turns, in the order in which they came; one that fails does not
 * stop the next. Inside a turn, asking for another one on the same file waits for ever.
 */
export function inTurn<T>(path: string, change: () => Promise<T>): Promise<T> {
  const result = (tails.get(path) ?? Promise.resolve()).then(change);
  const tail = result
    .catch(() => {})
    .then(() => {
      if (tails.get(path) === tail) tails.delete(path);
    });
  tails.set(path, tail);
  return result;
}
