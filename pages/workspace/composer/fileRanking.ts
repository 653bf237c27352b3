import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { inNameOrder } from '../../../shared/sorting';

type Entry = Pick<ProjectFileEntry, 'name' | 'path' | 'kind'>;

/** A name without the signs that people leave out when they search. */
const normalizeMatchKey = (text: string): string => text.toLowerCase().replace(/[\s/_\\.-]+/g, '');

/** How far the query's characters lie apart in the text; nothing when they are not all there. */
export function subsequenceSpan(query: string, text: string): number | undefined {
  if (!query) return 0;
  const wanted = [...query];
  let matched = 0;
  let first = 0;
  let last = 0;
  [...text].forEach((character, index) => {
    if (character !== wanted[matched]) return;
    if (matched === 0) first = index;
    last = index;
    matched += 1;
  });
  return matched < wanted.length ? undefined : Math.max(0, last - first - wanted.length + 1);
}

/** How well an entry answers a query; lower is better, nothing is no match. */
export function scoreFileMention(entry: Entry, query: string): number | undefined {
  const q = query.trim().toLowerCase();
  const name = entry.name.toLowerCase();
  const path = entry.path.toLowerCase();
  const folder = entry.kind === 'directory' ? 16 : 0;
  const depth = folder + entry.path.split('/').length;
  if (!q) return depth;
  if (name === q) return folder;
  if (name.startsWith(q)) return 10 + depth;
  if (name.includes(q)) return 25 + depth;
  if (path.includes(q)) return 45 + depth;
  const key = normalizeMatchKey(q);
  const nameKey = normalizeMatchKey(name);
  const pathKey = normalizeMatchKey(path);
  if (nameKey.includes(key)) return 60 + depth;
  if (pathKey.includes(key)) return 75 + depth;
  const inName = subsequenceSpan(key, nameKey);
  if (inName !== undefined) return 90 + inName + depth;
  const inPath = subsequenceSpan(key, pathKey);
  return inPath === undefined ? undefined : 120 + inPath + depth;
}

export function rankFiles<E extends Entry>(
  entries: readonly E[],
  query: string,
  limit: number,
): readonly E[] {
  const found = entries.flatMap((entry) => {
    const score = scoreFileMention(entry, query);
    return score === undefined ? [] : [{ entry, score }];
  });
  return inNameOrder(found, ({ entry }) => entry.path)
    .sort((a, b) => a.score - b.score)
    .slice(0, limit)
    .map(({ entry }) => entry);
}

/** Where an entry lies, unless its name already says so. */
export function entryDirectoryHint({ kind, name, path }: Entry): string {
  if (kind === 'directory') return path === name ? '' : path;
  return parentPath(path);
}
