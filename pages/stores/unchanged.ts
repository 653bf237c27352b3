/** What was read again; the records that say the same as before are the same objects, so that nothing is drawn anew for them. */
export function keepUnchanged<T extends { readonly id: string }>(
  before: readonly T[] | undefined,
  after: readonly T[],
): readonly T[] {
  if (!before) return after;
  const known = new Map(before.map((record) => [record.id, record]));
  const kept = after.map((record) => {
    const old = known.get(record.id);
    return old && JSON.stringify(old) === JSON.stringify(record) ? old : record;
  });
  const isSame = kept.length === before.length && kept.every((record, i) => record === before[i]);
  return isSame ? before : kept;
}
