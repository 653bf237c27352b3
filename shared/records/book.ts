/** One text file of a reference book. */
export interface BookAsset {
  readonly assetId: string;
  readonly fileName: string;
  readonly volumeName: string;
  readonly chapterCount: number;
  readonly wordCount: number;
  /** Empty until the file was split. */
  readonly fingerprint: string;
  /** The library's own copy. */
  readonly filePath?: string;
  /** Whether its chapters are in the book yet. */
  readonly analysisState: 'done' | 'pending' | 'failed';
  readonly analysisError?: string;
}

/** What cleaning took out of a text, or would take out. */
export interface CleaningSummary {
  readonly applied: boolean;
  readonly removedLines: number;
  readonly removedByRule: Readonly<Record<string, number>>;
  readonly trimmedLines: number;
  readonly mergedPageDuplicates: number;
  readonly droppedTocBlocks: number;
  readonly droppedTocLines: number;
  readonly suspicionCount: number;
  readonly samples: readonly {
    readonly line: number;
    readonly rule: string;
    readonly before: string;
  }[];
}

/** A book of the library. The name of its folder is also its id. */
export interface ReferenceBookSummary {
  readonly bookName: string;
  readonly title: string;
  readonly chapterCount: number;
  readonly totalChars: number;
  /** Always empty; the files have one each. */
  readonly fingerprint: string;
  /** From 0 to 1: how sure it is where chapters begin. */
  readonly confidence?: number;
  /** The author must decide before the book is taken apart. */
  readonly agentArbitrationRequired?: boolean;
  readonly qualityReasons?: readonly string[];
  readonly cleaning?: CleaningSummary;
  readonly assets: readonly BookAsset[];
}

/** What a look at the source of a book finds; nothing is changed by it. */
export interface SourceInspection {
  readonly bookName: string;
  readonly cleaning?: CleaningSummary;
  readonly chapterCount: number;
  readonly confidence: number | null;
  readonly agentArbitrationRequired: boolean;
  readonly reasons: readonly string[];
}

export interface BookImportRequest {
  /** All files of the book, in the order of its volumes. */
  readonly filePaths: readonly string[];
  /** Absent: the name of the first file. */
  readonly bookName?: string;
}

export interface BookImportProgress {
  readonly jobId: string;
  readonly bookName: string;
  readonly stage: 'reading' | 'splitting' | 'indexing' | 'done' | 'failed';
  readonly percent: number;
  readonly doneAssets: number;
  readonly totalAssets: number;
  readonly error?: string;
}

export const hasEnded = ({ stage }: Pick<BookImportProgress, 'stage'>): boolean =>
  stage === 'done' || stage === 'failed';

export interface BookImportJob extends BookImportProgress {
  readonly filePaths: readonly string[];
  readonly createdAt: string;
  readonly updatedAt: string;
}
