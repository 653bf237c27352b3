import { groupBy } from '../../shared/groupBy';
import { isRecord } from '../../shared/jsonValues';
import type { ArchiveSource } from '../../shared/records/archive';

/**
 * Finds again what has another name now. Where of all that share a key one row of the archive is gone
 * and one of the documents has come, they are the same. The likelier keys come first; what has none is
 * left to the others.
 */
export function pairRenamed<T, R>(
  came: readonly T[],
  gone: readonly R[],
  keys: readonly ((one: T | R) => string | undefined)[],
): ReadonlyMap<T, R> {
  const pairs = new Map<T, R>();
  for (const keyOf of keys) {
    const found = new Set(pairs.values());
    const newcomers = came.filter((one) => !pairs.has(one));
    const left = gone.filter((row) => !found.has(row));
    const rowsOf = groupBy(left, keyOf);
    for (const [key, [one, ...others]] of groupBy(newcomers, keyOf)) {
      const [row, ...rows] = rowsOf.get(key) ?? [];
      const isAlone = others.length + rows.length === 0;
      if (key !== undefined && one && row && isAlone) pairs.set(one, row);
    }
  }
  return pairs;
}

/** Keys that only those have of whom the test holds. */
export const keysOf = <T>(
  test: (one: T) => boolean,
  keys: readonly ((one: T) => string | undefined)[],
) => keys.map((keyOf) => (one: T) => (test(one) ? keyOf(one) : undefined));

/**
 * A row that its document no longer has. It stays until the author has the documents read anew, and is
 * known again by its name alone: whoever comes later is somebody else.
 */
export const asGone = <T extends { readonly source?: ArchiveSource }>(row: T): T =>
  row.source ? { ...row, source: { ...row.source, isGone: true } } : row;

export const isGone = ({ source }: { readonly source?: unknown }): boolean =>
  isRecord(source) && source.isGone === true;
