/*
 * Keeps the page's books, draft, records, imports, volume order and column widths in the browser's
 * storage, as JSON under one key each. Values go out through `store` as they are, and the checking
 * happens on the way back in. A reader treats what it finds as unknown, passes over entries that
 * lack what identifies them, and fills gaps in the rest with defaults. Callers therefore get a
 * usable value even when nothing was stored.
 */
import { isRecord, listOf, rawTextOf } from '../../../shared/jsonValues';
import { clamp } from '../../../shared/numbers';
import { readJsonEntry, writeEntry } from '../../stores/pageStorage';
import { type AssetOrder, volumeNameOf } from './books';
import type {
  BookAsset,
  DeconstructionDraft,
  DeconstructionRecord,
  ReferenceBook,
  ReferenceImportRecord,
  WorkbenchWidths,
} from './records';
import { DEFAULT_DRAFT, focusLabels } from './setup';

/** Each key bears the version of what it holds; another version is never read. */
const KEYS = {
  books: 'inkloom:book-deconstruction-books:v4',
  draft: 'inkloom:book-deconstruction-draft:v4',
  records: 'inkloom:book-deconstruction-deconstructions:v4',
  imports: 'inkloom:book-deconstruction-imports:v2',
  assetOrder: 'inkloom:book-deconstruction-book-assets:v1',
  widths: 'inkloom:book-deconstruction-workbench-widths:v1',
};

export const store = (kind: keyof typeof KEYS, value: unknown): void =>
  writeEntry(KEYS[kind], JSON.stringify(value));

const isText = (value: unknown): value is string => typeof value === 'string';
const textList = (value: unknown): readonly string[] => listOf(value).filter(isText);
/**
 * JSON writes NaN and the infinities as null, so those come back as the fallback too.
 */
const numberOr = (value: unknown, fallback: number) =>
  typeof value === 'number' ? value : fallback;

export function readStoredDraft(): DeconstructionDraft {
  const stored = readJsonEntry(KEYS.draft);
  if (!isRecord(stored)) return DEFAULT_DRAFT;
  // The order counts: defaults first, then what was stored, then the checked fields, which must
  // come last to replace their raw versions. `qualityOverride` has to be exactly true, so a
  // damaged value does not let a doubtful split through.
  const draft: DeconstructionDraft = {
    ...DEFAULT_DRAFT,
    ...stored,
    focus: focusLabels(stored.focus),
    assetIds: textList(stored.assetIds),
    qualityOverride: stored.qualityOverride === true,
  };
  // A run has a range and an id, unless the page was closed while it was started.
  return draft.step === 'running' && !(draft.rangeConfirmed && draft.taskId)
    ? { ...draft, step: 'setup', taskId: null, progress: 0 }
    : draft;
}

/**
 * Typed as unknown so that `includes` can be asked about any stored value.
 */
const ANALYSIS_STATES: readonly unknown[] = ['done', 'pending', 'failed'];

/**
 * The caller has already checked the id and the file name. Optional fields are spread in
 * conditionally, so one that is missing or invalid leaves no key behind, instead of a key that
 * holds undefined.
 */
const assetFrom = (asset: Record<string, unknown>, fileName: string): BookAsset => ({
  assetId: rawTextOf(asset.assetId),
  fileName,
  volumeName: isText(asset.volumeName) ? asset.volumeName : volumeNameOf(fileName),
  chapterCount: numberOr(asset.chapterCount, 0),
  wordCount: numberOr(asset.wordCount, 0),
  fingerprint: rawTextOf(asset.fingerprint),
  uploadedAt: rawTextOf(asset.uploadedAt),
  ...(isText(asset.filePath) && { filePath: asset.filePath }),
  ...(ANALYSIS_STATES.includes(asset.analysisState) && {
    analysisState: asset.analysisState as BookAsset['analysisState'],
  }),
  ...(isText(asset.analysisError) && { analysisError: asset.analysisError }),
});

/** A book with one volume that cannot be read is read from the library again. */
function bookFrom(book: unknown): readonly ReferenceBook[] {
  // Gives a list of one or none, so that `flatMap` drops what cannot be read.
  if (!isRecord(book) || !isText(book.id) || !isText(book.title)) return [];
  if (!Array.isArray(book.assets)) return [];
  const assets = book.assets.flatMap((asset) =>
    isRecord(asset) && isText(asset.assetId) && isText(asset.fileName)
      ? [assetFrom(asset, asset.fileName)]
      : [],
  );
  // Fewer volumes than were stored means that at least one was damaged. The whole book then goes,
  // as it would otherwise appear with a volume missing. A book stored with no volumes passes.
  if (assets.length < book.assets.length) return [];
  const { id, title, confidence, agentArbitrationRequired } = book;
  return [
    {
      id,
      title,
      createdAt: rawTextOf(book.createdAt),
      ...(book.local === true && { local: true }),
      ...(typeof confidence === 'number' && { confidence }),
      ...(typeof agentArbitrationRequired === 'boolean' && { agentArbitrationRequired }),
      ...(Array.isArray(book.qualityReasons) && { qualityReasons: textList(book.qualityReasons) }),
      assets,
    },
  ];
}

export const readStoredBooks = (): readonly ReferenceBook[] =>
  listOf(readJsonEntry(KEYS.books)).flatMap(bookFrom);

/**
 * Used for stored records without a batch count, whatever size new batches have. Changing it would
 * change the count shown for those records.
 */
const OLD_BATCH_SIZE = 30;

function recordFrom(stored: unknown): readonly DeconstructionRecord[] {
  if (!isRecord(stored) || !isText(stored.id) || !isText(stored.bookId)) return [];
  if (!isRecord(stored.scope)) return [];
  // The cast checks nothing; the fields set after the spread below are what mends a record that
  // lacks some of them.
  const record = stored as unknown as DeconstructionRecord;
  const status = stored.status === 'stopped' ? 'stopped' : 'completed';
  const chapterCount = numberOr(stored.scope.chapterCount, 0);
  // 61 chapters give 3 batches, and a record without a chapter count gives 1.
  const totalBatches = numberOr(
    stored.totalBatches,
    Math.max(1, Math.ceil(chapterCount / OLD_BATCH_SIZE)),
  );
  const volumeLabels = textList(stored.volumeLabels);
  // The spread comes first so that the mended fields win. Without a stored count, a completed
  // record has all its batches done and a stopped one has 0. `??` replaces null and undefined
  // alone.
  return [
    {
      ...record,
      status,
      totalBatches,
      completedBatches: numberOr(
        stored.completedBatches,
        status === 'completed' ? totalBatches : 0,
      ),
      taskName: isText(stored.taskName) ? stored.taskName : record.bookTitle,
      baseRecordId: record.baseRecordId ?? null,
      runKind: record.runKind ?? 'initial',
      assetIds: textList(stored.assetIds),
      focus: textList(stored.focus),
      volumeLabels: volumeLabels.length > 0 ? volumeLabels : ['全书'],
      firstChapter: record.firstChapter ?? null,
      lastChapter: record.lastChapter ?? null,
      sourceFolder: record.sourceFolder ?? `拆书/参考书/${stored.bookId}/原文`,
    },
  ];
}

export const readStoredRecords = (): readonly DeconstructionRecord[] =>
  listOf(readJsonEntry(KEYS.records)).flatMap(recordFrom);

/**
 * Entries are checked for an id and a list of paths and otherwise returned as stored, with any
 * further fields.
 */
export const readStoredImports = (): readonly ReferenceImportRecord[] =>
  listOf(readJsonEntry(KEYS.imports)).filter(
    (entry): entry is ReferenceImportRecord & Record<string, unknown> =>
      isRecord(entry) && isText(entry.id) && Array.isArray(entry.filePaths),
  );

export function readAssetOrder(): AssetOrder {
  const stored = readJsonEntry(KEYS.assetOrder);
  if (!isRecord(stored)) return {};
  // Judged book by book: one path that is not text costs that book its order, while the others
  // keep theirs. An empty list passes.
  return Object.fromEntries(
    Object.entries(stored).filter(
      (entry): entry is [string, string[]] => Array.isArray(entry[1]) && entry[1].every(isText),
    ),
  );
}

/** Keeps the order of a book's volumes, or none. */
export function keepAssetOrder(bookId: string, paths?: readonly string[]): void {
  // Takes the book's old entry out first, so leaving out `paths` forgets its order. An empty list
  // is not the same: it is stored as an order without volumes. Since the whole map is written
  // back, entries that `readAssetOrder` has dropped disappear from storage here.
  const { [bookId]: _old, ...others } = readAssetOrder();
  store('assetOrder', paths ? { ...others, [bookId]: paths } : others);
}

/**
 * `usual` applies when no readable width is stored, and must itself lie between `least` and
 * `most`, as it is not clamped.
 */
export const WIDTH_LIMITS = {
  list: { least: 176, most: 320, usual: 220 },
  outcome: { least: 248, most: 460, usual: 300 },
};

export function readWidths(): WorkbenchWidths {
  const stored = readJsonEntry(KEYS.widths);
  const widthOf = (column: keyof WorkbenchWidths) => {
    const { least, most, usual } = WIDTH_LIMITS[column];
    // `Number(null)` is 0, which would be clamped to the least width; turning null into NaN first
    // leads to the usual one. A stored list width of 500 becomes 320, and 'x' gives the usual
    // width.
    const width = isRecord(stored) ? Number(stored[column] ?? Number.NaN) : Number.NaN;
    return Number.isFinite(width) ? clamp(width, least, most) : usual;
  };
  return { list: widthOf('list'), outcome: widthOf('outcome') };
}
