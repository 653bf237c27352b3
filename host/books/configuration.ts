import { resolve } from 'node:path';
import { isRecord, type JsonRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import type { LedgerSourceFile } from '../../shared/records/bookLedger';
import {
  type ChapterRange,
  FOCUS_DIMENSION_LABELS,
  type FocusDimension,
  type ProcessingProfile,
} from '../../shared/records/deconstruction';
import { finiteOr0 } from './cleaningSummary';
import { bookRootPath, INDEX_FILE } from './library';
import { type DeconstructionConfig, readRuns } from './runFiles';
import { readManifest, readPackageFile } from './sourcePackage';
import { readCrossAsset } from './uploadedFiles';
import { listVersionDirs, versionNoOf } from './versionDirs';

/** Authors call the deep one "detailed". */
const PROFILES: Readonly<Record<string, ProcessingProfile>> = {
  standard: 'standard',
  deep: 'deep',
  detailed: 'deep',
  outline: 'outline',
};

/** A run that has made no folder yet has its number all the same. */
async function nextVersionNo(bookRoot: string): Promise<number> {
  const [folders, runs] = await Promise.all([listVersionDirs(bookRoot), readRuns(bookRoot)]);
  const taken = [...folders, ...runs.flatMap(({ config }) => config?.taskId ?? [])];
  return Math.max(0, ...taken.map(versionNoOf)) + 1;
}

async function readScope(bookRoot: string, value: unknown): Promise<DeconstructionConfig['scope']> {
  const scope = isRecord(value) ? value : {};
  const type = rawTextOf(scope.type) || 'full';
  const from = Number(scope.from ?? scope.start ?? 1);
  const wanted = Number(scope.to ?? scope.end ?? 0);
  const isWhole = type === 'full' && wanted <= 0;
  const to = isWhole
    ? finiteOr0((await readPackageFile(bookRoot, INDEX_FILE)).totalChapters)
    : wanted;
  if (type === 'volume') return { type, volumeNo: Number(scope.volumeNo ?? 0), from, to };
  return { type: type === 'full' ? type : 'chapters', from, to };
}

const isFocus = (label: string): label is FocusDimension =>
  (FOCUS_DIMENSION_LABELS as readonly string[]).includes(label);

type UploadedFile = Pick<
  LedgerSourceFile,
  'assetId' | 'shortHash' | 'filePath' | 'state' | 'fromGlobalNo' | 'toGlobalNo'
>;

/** The volumes that the author chose; two may have one name, so they are told apart by their paths. */
function coveredFiles<T extends UploadedFile>(
  files: readonly T[],
  { type, from, to }: ChapterRange & { readonly type: string },
  chosen: readonly string[],
): readonly T[] {
  const active = files.filter(({ state }) => state === 'active');
  const paths = new Set(chosen.map((path) => resolve(path)));
  const named = active.filter(({ filePath }) => filePath && paths.has(resolve(filePath)));
  if (named.length > 0) return named;
  return type === 'full'
    ? active
    : active.filter((file) => file.toGlobalNo >= from && file.fromGlobalNo <= to);
}

/** Turns what a page has sent into the contract of a run. */
export async function normalizeConfig(
  bookName: string,
  request: JsonRecord,
  filePaths: readonly string[],
): Promise<DeconstructionConfig> {
  const bookRoot = bookRootPath(bookName);
  const manifest = await readManifest(bookRoot);
  const [versionNo, source, scope] = await Promise.all([
    nextVersionNo(bookRoot),
    readCrossAsset(bookRoot, manifest),
    readScope(bookRoot, request.scope),
  ]);
  const covered = coveredFiles(source.files, scope, filePaths);
  const author = isRecord(request.book) ? request.book.author : undefined;
  return {
    schemaVersion: 1,
    taskId: `V${versionNo}`,
    referenceBookId: rawTextOf(manifest.referenceBookId) || bookName,
    book: { name: bookName, author: String(author ?? '') },
    assetIds: covered.map(({ assetId }) => assetId),
    assetFingerprints: Object.fromEntries(
      covered.map(({ assetId, shortHash }) => [assetId, shortHash]),
    ),
    scope,
    focusDimensions: listOf(request.focusDimensions ?? request.focus)
      .map(String)
      .filter(isFocus),
    processingProfile:
      PROFILES[String(request.processingProfile ?? request.speed ?? 'standard')] ?? 'standard',
    qualityOverride: request.qualityOverride === true,
    skillVersions: {},
    outputRoot: bookRoot,
  };
}
