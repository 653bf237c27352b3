import type { BookAsset as LibraryAsset, ReferenceBookSummary } from '../../../shared/records/book';
import type { FocusDimension } from '../../../shared/records/deconstruction';

/** A text file of a book, as the page knows it. */
export interface BookAsset extends Omit<LibraryAsset, 'analysisState'> {
  readonly analysisState?: LibraryAsset['analysisState'];
  /** Empty for a file that the library knew before the page. */
  readonly uploadedAt: string;
}

export interface ReferenceBook
  extends Pick<
    ReferenceBookSummary,
    'confidence' | 'agentArbitrationRequired' | 'qualityReasons' | 'cleaning'
  > {
  /** The name of its folder in the library; a random one until the library has the book. */
  readonly id: string;
  readonly title: string;
  readonly createdAt: string;
  /** Made on the page, and not imported yet. */
  readonly local?: true;
  /** In the order that the author gave them. */
  readonly assets: readonly BookAsset[];
}

/** Whether a deconstruction starts anew, goes on to other chapters, or looks at the same ones again. */
export type RunKind = 'initial' | 'expand' | 'refocus';

/** What the author has chosen for the next deconstruction, and how far that one is. */
export interface DeconstructionDraft {
  /** The book that the page shows. */
  readonly bookId: string;
  readonly taskName: string;
  readonly assetIds: readonly string[];
  readonly focus: readonly FocusDimension[];
  readonly range: 'all' | 'first' | 'custom';
  readonly rangeConfirmed: boolean;
  readonly firstCount: number;
  readonly startChapter: number;
  readonly endChapter: number;
  readonly speed: 'standard' | 'detailed';
  /** The run that was started from it. */
  readonly taskId: string | null;
  readonly baseRecordId: string | null;
  readonly runKind: RunKind;
  readonly step: 'setup' | 'running' | 'stopped' | 'result';
  /** In whole percent. */
  readonly progress: number;
  /** The author goes on although it is not sure where chapters begin. */
  readonly qualityOverride: boolean;
}

/** Where a chapter stands. */
export interface ChapterAnchor {
  readonly index: number;
  readonly volumeOrdinal: number;
  readonly volumeIndex: number;
  readonly volumeName: string;
}

/** The chapters that a deconstruction covers; all 0 when there are none. */
export interface ChapterScope {
  readonly start: number;
  readonly end: number;
  /** Fewer than lie between both ends when a volume is left out. */
  readonly chapterCount: number;
}

/** One deconstruction of a book, as the page lists it. */
export interface DeconstructionRecord {
  /** The id of its run. */
  readonly id: string;
  readonly bookId: string;
  readonly bookTitle: string;
  readonly taskName: string;
  readonly assetIds: readonly string[];
  readonly volumeLabels: readonly string[];
  readonly scope: ChapterScope;
  readonly firstChapter: ChapterAnchor | null;
  readonly lastChapter: ChapterAnchor | null;
  readonly focus: readonly string[];
  readonly createdAt: string;
  readonly baseRecordId: string | null;
  readonly runKind: RunKind;
  /** Where its texts and its results lie, in words. */
  readonly sourceFolder: string;
  readonly folder: string;
  readonly status: 'completed' | 'stopped';
  readonly completedBatches: number;
  readonly totalBatches: number;
  readonly sample?: { readonly skillVersion: string; readonly generatedAt: string };
}

/** A copy of results in one of the author's works. */
export interface ReferenceImportRecord {
  readonly id: string;
  readonly projectId: string;
  readonly projectName: string;
  readonly bookId: string;
  readonly recordId: string;
  readonly filePaths: readonly string[];
  /** In the work. */
  readonly folder: string;
  readonly importedAt: string;
  readonly replacesImportId: string | null;
}

/** In pixels. */
export interface WorkbenchWidths {
  readonly list: number;
  readonly outcome: number;
}
