import { mergeRanges, subtractRanges } from '../../shared/chapterRanges';
import type {
  BookLedger,
  LedgerRun,
  LedgerSourceFile,
  ReadBatch,
} from '../../shared/records/bookLedger';
import type { ChapterRange } from '../../shared/records/deconstruction';

/** What the splitter's files say of the uploads. */
export type LedgerSource = Pick<
  BookLedger['source'],
  'relations' | 'duplicateTitles' | 'ignoredInputs' | 'warnings'
> & { readonly files: readonly Omit<LedgerSourceFile, 'batchNo' | 'uploadedAt'>[] };

/** A run, and the chapters that need no other one. */
export interface CoveringRun {
  readonly run: LedgerRun;
  readonly covered: readonly ChapterRange[];
}

interface LedgerFacts {
  readonly bookName: string;
  readonly title: string;
  readonly referenceBookId: string;
  readonly previous: BookLedger | null;
  readonly now: string;
  readonly totalChapters: number;
  readonly totalChars: number;
  readonly source: LedgerSource;
  readonly runs: readonly CoveringRun[];
  readonly readBatches: readonly ReadBatch[];
}

/** Two uploads of one name with different texts stay apart. */
const fileKey = ({ assetId, shortHash }: Pick<LedgerSourceFile, 'assetId' | 'shortHash'>) =>
  `${assetId}|${shortHash}`;

/** Only the ledger itself knows when a file was uploaded, and with which others. */
function numberUploads({ source, previous, now }: LedgerFacts) {
  const earlier = previous?.source.files ?? [];
  // Cleaning gives a copy another text; uploads never do, and get a place of their own.
  const find = (file: LedgerSource['files'][number]) =>
    earlier.find((other) => fileKey(other) === fileKey(file)) ??
    earlier.find(({ filePath }) => filePath && filePath === file.filePath);
  const count = previous?.source.mergeCount ?? 0;
  const files = source.files.map((file) => {
    const { batchNo, uploadedAt } = find(file) ?? {
      batchNo: count + 1,
      uploadedAt: now,
    };
    return { ...file, batchNo, uploadedAt };
  });
  const hasNew = files.some(({ batchNo }) => batchNo > count);
  return { files, mergeCount: hasNew ? count + 1 : count };
}

function coverRanges(runs: readonly CoveringRun[]) {
  const owned = runs.map(({ run, covered }) => ({ runId: run.runId, own: mergeRanges(covered) }));
  return mergeRanges(owned.flatMap(({ own }) => own)).map((range) => {
    const owner =
      owned.find(({ own }) => own.some(({ from, to }) => from <= range.from && to >= range.to)) ??
      owned.find(({ own }) => own.some(({ from, to }) => from <= range.to && to >= range.from));
    return { ...range, runId: owner?.runId ?? '' };
  });
}

/** Puts the ledger of a book together anew from what lies on the disk. */
export function buildLedger(facts: LedgerFacts): BookLedger {
  const { now, source, totalChapters, totalChars } = facts;
  const runs = facts.runs.toSorted((a, b) => {
    const [left = '', right = ''] = [a.run.startedAt, b.run.startedAt];
    return left < right ? -1 : Number(left > right);
  });
  const coveredRanges = coverRanges(runs);
  const { files, mergeCount } = numberUploads(facts);
  const stamp = { updatedAt: now, updatedBy: 'host' } as const;
  return {
    schemaVersion: 1,
    bookName: facts.bookName,
    title: facts.title,
    referenceBookId: facts.referenceBookId,
    updatedAt: now,
    source: {
      ...stamp,
      mergeCount,
      totalChapters,
      totalChars,
      files,
      relations: source.relations,
      duplicateTitles: source.duplicateTitles,
      ignoredInputs: source.ignoredInputs,
      warnings: source.warnings,
    },
    deconstruction: {
      ...stamp,
      runs: runs.map(({ run }) => run),
      coveredRanges,
      uncoveredRanges: subtractRanges(coveredRanges, totalChapters),
      readBatches: facts.readBatches,
    },
  };
}
