import type {
  BatchGate,
  ChapterRange,
  DeconstructionStatus,
  DeconstructionTask,
  ProcessingProfile,
} from './deconstruction';

/** A file that was uploaded to a book. */
export interface LedgerSourceFile {
  readonly assetId: string;
  readonly fileName: string;
  readonly filePath?: string;
  readonly sha256?: string;
  readonly shortHash: string;
  /** A file with the same content as another one counts for nothing. */
  readonly state: 'active' | 'fingerprint-duplicate';
  readonly chapterCount: number;
  readonly charCount: number;
  readonly fromGlobalNo: number;
  readonly toGlobalNo: number;
  readonly volumeNos: readonly number[];
  /** As its chapters number themselves. */
  readonly firstNumber: number | null;
  readonly lastNumber: number | null;
  /** Files that were uploaded together have the same number. */
  readonly batchNo: number;
  readonly uploadedAt: string;
}

/** How a file follows the one before it, as the script that splits the chapters sees it. */
export interface AssetRelation {
  /** `first`, `continues`, `restarts`, `overlaps`, `gap`, `unnumbered`, or what a newer script says. */
  readonly kind: string;
  readonly assetId?: string;
  readonly previousAssetId?: string;
  readonly currentFirstNumber?: number;
  readonly previousLastNumber?: number;
  readonly overlapChapters?: number;
}

export interface LedgerRun
  extends Partial<DeconstructionTask>,
    Pick<DeconstructionStatus, 'runId' | 'phase' | 'stage' | 'error' | 'warnings' | 'interrupted'> {
  readonly updatedAt: string;
  readonly startedAt?: string;
  readonly batches: BatchGate & { readonly total: number; readonly completed: number };
  readonly assetIds: readonly string[];
  /** From the id of a file to its short hash. */
  readonly assetFingerprints: Readonly<Record<string, string>>;
  readonly qualityOverride?: true;
  /** Its scope as its results number the chapters, where those have other numbers now. */
  readonly formerScope?: ChapterRange;
  readonly versionDir?: string;
  readonly artifactCount?: number;
}

/** Chapters that were read in one go, and how closely. */
export interface ReadBatch extends ChapterRange {
  readonly processingProfile: ProcessingProfile;
}

interface LedgerSection {
  readonly updatedAt: string;
  readonly updatedBy: 'host';
}

/** What was uploaded to a book, and which of its chapters have been taken apart. */
export interface BookLedger {
  readonly schemaVersion: 1;
  readonly bookName: string;
  readonly title: string;
  readonly referenceBookId: string;
  readonly updatedAt: string;
  readonly source: LedgerSection & {
    /** How many times files were uploaded. */
    readonly mergeCount: number;
    readonly totalChapters: number;
    readonly totalChars: number;
    readonly files: readonly LedgerSourceFile[];
    readonly relations: readonly AssetRelation[];
    readonly duplicateTitles: readonly {
      readonly title: string;
      readonly assetIds: readonly string[];
      readonly occurrenceCount: number;
      readonly sameNumber: boolean;
    }[];
    readonly ignoredInputs: readonly {
      readonly assetId: string;
      readonly fileName: string;
      readonly reason: string;
    }[];
    readonly warnings: readonly string[];
  };
  readonly deconstruction: LedgerSection & {
    readonly runs: readonly LedgerRun[];
    readonly coveredRanges: readonly (ChapterRange & { readonly runId: string })[];
    readonly uncoveredRanges: readonly ChapterRange[];
    /** What earlier runs have read well: a run that plans the same batches takes these over. */
    readonly readBatches: readonly ReadBatch[];
  };
}
