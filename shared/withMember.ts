/** The set with this member, or without it; the very same set where that changes nothing. */
export function withMember<T>(
  set: ReadonlySet<T>,
  member: T,
  isIn = !set.has(member),
): ReadonlySet<T> {
  if (set.has(member) === isIn) return set;
  const changed = new Set(set);
  if (isIn) changed.add(member);
  else changed.delete(member);
  return changed;
}
