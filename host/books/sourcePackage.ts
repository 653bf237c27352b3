import { basename, join, parse } from 'node:path';
import { groupBy } from '../../shared/groupBy';
import {
  isFilledText,
  isRecord,
  type JsonRecord,
  listOf,
  rawTextOf,
} from '../../shared/jsonValues';
import { sumOf } from '../../shared/numbers';
import type { BookAsset, ReferenceBookSummary } from '../../shared/records/book';
import { readJsonFile } from '../disk/jsonFiles';
import { finiteOr0, qualityReasonsOf, readCleaningSummary } from './cleaningSummary';
import { INDEX_FILE } from './library';
import { findSources, withSourcePaths } from './sourcePaths';

/** What the splitter's files say of a book. */
export type BookSourceSummary = Omit<ReferenceBookSummary, 'bookName' | 'fingerprint'>;

export const stemOf = (path: string): string => parse(path).name;

const recordsOf = (value: unknown): Record<string, unknown>[] => listOf(value).filter(isRecord);

/** A file of the package; one that is missing or damaged says nothing. */
export async function readPackageFile(bookRoot: string, name: string): Promise<JsonRecord> {
  const value = await readJsonFile(join(bookRoot, name));
  return isRecord(value) ? value : {};
}

/** The longest file: whoever needs it several times reads it once and hands it on. */
export async function readManifest(bookRoot: string): Promise<JsonRecord> {
  const manifest = await readPackageFile(bookRoot, 'manifest.json');
  return withSourcePaths(manifest, await findSources(bookRoot));
}

export interface Fingerprint {
  readonly sha256?: string;
  readonly shortHash: string;
}

export async function readFingerprints(
  bookRoot: string,
): Promise<ReadonlyMap<string, Fingerprint>> {
  const { assets } = await readPackageFile(bookRoot, '指纹.json');
  return new Map(
    recordsOf(assets).flatMap(({ assetId, sha256, shortHash }) =>
      isFilledText(assetId)
        ? [[assetId, { sha256: rawTextOf(sha256) || undefined, shortHash: rawTextOf(shortHash) }]]
        : [],
    ),
  );
}

interface SourceFile {
  readonly path?: string;
  readonly name: string;
}

/** The files that the book was made from, by the id of each in the package. */
async function readSourceFiles(
  bookRoot: string,
  book: JsonRecord,
): Promise<ReadonlyMap<string, SourceFile>> {
  const paths = listOf(book.sourcePaths).map(rawTextOf);
  const names = listOf(book.source).map(rawTextOf);
  const { assets } = await readPackageFile(bookRoot, '章节索引.json');
  const files = new Map<string, SourceFile>();
  for (const [i, entry] of listOf(assets).entries()) {
    const path = paths[i];
    if (path === undefined || !isRecord(entry) || !isFilledText(entry.assetId)) continue;
    const name = names[i] || rawTextOf(entry.fileName) || basename(path);
    files.set(entry.assetId, { path: path || undefined, name });
  }
  for (const [i, path] of paths.entries()) {
    const id = stemOf(path);
    if (path && !files.has(id)) files.set(id, { path, name: names[i] || basename(path) });
  }
  return files;
}

function describeAssets(
  volumes: readonly JsonRecord[],
  chapters: readonly JsonRecord[],
  files: ReadonlyMap<string, SourceFile>,
  fingerprints: ReadonlyMap<string, Fingerprint>,
): BookAsset[] {
  const assetOf = ({ assetId }: JsonRecord) => rawTextOf(assetId);
  const chaptersOf = groupBy(chapters, assetOf);
  return [...groupBy(volumes, assetOf)].map(([assetId, own]) => {
    const volumeName = rawTextOf(own[0]?.name) || assetId;
    const file = files.get(assetId);
    const { shortHash, sha256 } = fingerprints.get(assetId) ?? {};
    return {
      assetId,
      fileName: file?.name ?? `${volumeName}.txt`,
      volumeName,
      chapterCount: sumOf(own, ({ chapterCount }) => finiteOr0(chapterCount)),
      wordCount: sumOf(chaptersOf.get(assetId) ?? [], ({ chars }) => finiteOr0(chars)),
      fingerprint: shortHash || sha256 || '',
      analysisState: 'done',
      ...(file?.path && { filePath: file.path }),
    };
  });
}

/** Reads the package of a book; nothing when the book has none yet. */
export async function readBookSummary(
  bookRoot: string,
  read?: JsonRecord,
): Promise<BookSourceSummary | undefined> {
  const manifest = read ?? (await readManifest(bookRoot));
  const book = isRecord(manifest.book) ? manifest.book : {};
  const hasVolumes = listOf(manifest.volumes).length > 0;
  const index = hasVolumes ? {} : await readPackageFile(bookRoot, INDEX_FILE);
  const source = listOf(index.volumes).length > 0 ? index : manifest;
  const volumes = recordsOf(source.volumes);
  const chapters = recordsOf(source.chapters);
  if (volumes.length + chapters.length === 0) return undefined;

  const [files, fingerprints] = await Promise.all([
    readSourceFiles(bookRoot, book),
    readFingerprints(bookRoot),
  ]);
  const { confidence, agentArbitrationRequired } = manifest;
  const reasons = qualityReasonsOf(manifest);
  const cleaning = readCleaningSummary(manifest.cleaning);
  return {
    title: rawTextOf(book.name) || rawTextOf(index.bookName) || basename(bookRoot),
    chapterCount:
      finiteOr0(manifest.totalChapters) || finiteOr0(index.totalChapters) || chapters.length,
    totalChars: finiteOr0(manifest.totalChars) || sumOf(chapters, ({ chars }) => finiteOr0(chars)),
    ...(typeof confidence === 'number' && { confidence }),
    ...(typeof agentArbitrationRequired === 'boolean' && { agentArbitrationRequired }),
    ...(reasons.length > 0 && { qualityReasons: reasons }),
    ...(cleaning && { cleaning }),
    assets: describeAssets(volumes, chapters, files, fingerprints),
  };
}
