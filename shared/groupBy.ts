/** The rows of each key, in their order. */
export function groupBy<T>(
  rows: readonly T[],
  keyOf: (row: T) => unknown,
): ReadonlyMap<unknown, T[]> {
  const groups = new Map<unknown, T[]>();
  for (const row of rows) {
    const key = keyOf(row);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}
