import { diff3MergeRegions } from 'node-diff3';

/** What comes first where the author writes a spot otherwise and something was typed beside it. */
type Order = 'inserted first' | 'inserted last';

/**
 * Lays what changed from `before` to `after` over `source`, which says the same as `before` in the
 * author's own way: line by line, and letter by letter where a line differs on both sides.
 */
export function overlay(source: string, before: string, after: string, order: Order): string {
  if (before === after) return source;
  const letters = (lines: string[]) => Array.from(lines.join('\n'));
  return merge(source.split('\n'), before.split('\n'), after.split('\n'), (own, old, now) => [
    merge(letters(own), letters(old), letters(now), (a, o, b) => [
      besideOwn(a.join(''), o.join(''), b.join(''), order),
    ]).join(''),
  ]).join('\n');
}

/** What is typed or deleted right beside a spot that the author writes otherwise leaves that spot alone. */
function besideOwn(own: string, before: string, after: string, order: Order): string {
  const [isFirst, isLast] = [after.endsWith(before), after.startsWith(before)];
  if (isFirst && (order === 'inserted first' || !isLast)) {
    return after.slice(0, after.length - before.length) + own;
  }
  if (isLast) return own + after.slice(before.length);
  const gone = before.length - after.length;
  if (before.startsWith(after) && own.endsWith(before.slice(after.length)))
    return own.slice(0, -gone);
  if (before.endsWith(after) && own.startsWith(before.slice(0, gone))) return own.slice(gone);
  return after;
}

function merge(
  own: string[],
  before: string[],
  after: string[],
  settle: (own: string[], before: string[], after: string[]) => string[],
): string[] {
  return diff3MergeRegions(own, before, after).flatMap((region) =>
    region.stable
      ? region.bufferContent
      : settle(region.aContent, region.oContent, region.bContent),
  );
}
