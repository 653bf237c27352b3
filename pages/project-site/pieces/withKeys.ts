export interface Keyed<T> {
  readonly key: string;
  readonly entry: T;
}

/**
 * Names entries so that each is found again after an update of the archive, wherever it then stands:
 * by its name, and where several share one, by its turn among them.
 */
export function withKeys<T>(
  entries: readonly T[] | undefined,
  nameOf: (entry: T) => string,
): readonly Keyed<T>[] {
  const turns = new Map<string, number>();
  return (entries ?? []).map((entry) => {
    const name = nameOf(entry);
    const turn = (turns.get(name) ?? 0) + 1;
    turns.set(name, turn);
    return { key: turn === 1 ? name : `${name}\n${turn}`, entry };
  });
}
