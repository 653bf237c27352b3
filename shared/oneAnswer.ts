const underWay = new Map<unknown, Promise<unknown>>();

/** Whoever asks for a thing while its answer is on the way waits for the same one. Nothing is kept of it. */
export function oneAnswer<T>(thing: unknown, ask: () => Promise<T>): Promise<T> {
  const answer = underWay.get(thing) ?? ask().finally(() => underWay.delete(thing));
  underWay.set(thing, answer);
  return answer as Promise<T>;
}
