import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type JsonRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import { pathParts } from '../../shared/paths';
import { SOURCE_COPY_DIR } from './library';

export const librarySourceDir = (bookRoot: string): string => join(bookRoot, SOURCE_COPY_DIR);

/**
 * Says where the texts of a book lie now. Its library may have been moved or copied since their paths
 * were noted, also from another system: then the book's own texts count, never those in the old place.
 */
export async function findSources(bookRoot: string) {
  const folder = librarySourceDir(bookRoot);
  const own = new Set(await readdir(folder).catch(() => []));
  return <Path>(path: Path): Path | string => {
    const [parent, name = ''] = pathParts(rawTextOf(path)).slice(-2);
    return parent === SOURCE_COPY_DIR && own.has(name) ? join(folder, name) : path;
  };
}

/** A manifest that names other places for the texts of its book. */
export function withSourcePaths(
  manifest: JsonRecord,
  newPath: (path: unknown) => unknown,
): JsonRecord {
  const { book, crossAsset } = manifest;
  return {
    ...manifest,
    ...(isRecord(book) && {
      book: { ...book, sourcePaths: listOf(book.sourcePaths).map(newPath) },
    }),
    ...(isRecord(crossAsset) && {
      crossAsset: {
        ...crossAsset,
        assets: listOf(crossAsset.assets).map((asset) =>
          isRecord(asset) ? { ...asset, filePath: newPath(asset.filePath) } : asset,
        ),
      },
    }),
  };
}
