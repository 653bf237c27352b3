import { groupBy } from '../../../shared/groupBy';
import { parentPath } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';

/** The entries of each folder that has been listed; the top of the project is "". */
export type Listings = ReadonlyMap<string, readonly ProjectFileEntry[]>;

export interface EntryRow {
  readonly kind: 'entry';
  readonly depth: number;
  readonly entry: ProjectFileEntry;
}

/** Why a folder shows nothing. */
export interface ErrorRow {
  readonly kind: 'error';
  readonly depth: number;
  readonly path: string;
  readonly message: string;
}

export type TreeRow = EntryRow | ErrorRow;

export interface Tree {
  readonly listings: Listings;
  readonly expanded: ReadonlySet<string>;
  readonly errors: ReadonlyMap<string, string>;
}

/** What the folders hold that were never opened is known from the list of all files. */
export function withUnopened(listings: Listings, files: readonly ProjectFileEntry[]): Listings {
  const folders = files.filter(({ kind }) => kind === 'directory');
  const inOrder = [...folders, ...files.filter(({ kind }) => kind === 'file')];
  return new Map([...groupBy(inOrder, ({ path }) => parentPath(path)), ...listings]);
}

/** "第7章" also finds 第007章. */
const withoutZeros = (text: string) => text.replace(/(?<![0-9])0+(?=[0-9])/g, '');

/**
 * The rows as they stand below each other. A filter looks through all folders that have been listed,
 * opens them, and leaves out what has nothing to do with it.
 */
export function treeRows({ listings, expanded, errors }: Tree, filter: string): TreeRow[] {
  const query = filter.trim().toLowerCase();
  const matches = ({ path }: ProjectFileEntry) => {
    const text = path.toLowerCase();
    return text.includes(query) || withoutZeros(text).includes(query);
  };

  const rowsOf = (folder: string, depth: number): TreeRow[] =>
    (listings.get(folder) ?? []).flatMap((entry) => {
      const isOpen = entry.kind === 'directory' && (expanded.has(entry.path) || query !== '');
      const children = isOpen ? rowsOf(entry.path, depth + 1) : [];
      if (query && children.length === 0 && !matches(entry)) return [];
      const message = entry.kind === 'directory' ? errors.get(entry.path) : undefined;
      const error: TreeRow[] = message ? [{ kind: 'error', depth, path: entry.path, message }] : [];
      return [{ kind: 'entry', depth, entry }, ...error, ...children];
    });
  return rowsOf('', 0);
}

const isSameEntry = (a: ProjectFileEntry, b: ProjectFileEntry | undefined) =>
  a.path === b?.path && a.kind === b.kind && a.updatedAt === b.updatedAt && a.size === b.size;

export const isSameListing = (
  a: readonly ProjectFileEntry[],
  b: readonly ProjectFileEntry[] | undefined,
): boolean => a.length === b?.length && a.every((entry, index) => isSameEntry(entry, b[index]));
