/** Chapters by their number in the whole book, both ends included. */
export interface ChapterRange {
  readonly from: number;
  readonly to: number;
}

/** Sets how many chapters the agent reads at a time. */
export type ProcessingProfile = 'standard' | 'deep' | 'outline';

export const FOCUS_DIMENSION_LABELS = [
  '剧情结构',
  '人设&关系',
  '力量体系',
  '世界观',
  '爽点&钩子',
  '赛道特色',
  '文本DNA',
] as const;
export type FocusDimension = (typeof FOCUS_DIMENSION_LABELS)[number];

/** What a run was asked for. */
export interface DeconstructionTask {
  /** V1, V2 and so on; the folder of its results begins with it. */
  readonly taskId: string;
  readonly scope: ChapterRange & {
    readonly type: 'full' | 'volume' | 'chapters';
    readonly volumeNo?: number;
  };
  /** Empty: all of them. */
  readonly focusDimensions: readonly FocusDimension[];
  readonly processingProfile: ProcessingProfile;
}

export type DeconstructionPhase =
  'pending' | 'splitting' | 'running' | 'completed' | 'failed' | 'cancelled';

/** `l1`: facts are gathered batch by batch; `l2`: the results are being written. */
export type DeconstructionStage = 'l1' | 'l2' | 'done';

/** How the batches that the agent has finished turned out. */
export interface BatchGate {
  readonly passed: number;
  readonly failed: number;
  readonly partial: number;
  readonly blockedBatchIds: readonly string[];
}

interface DeconstructionProgress {
  readonly runId: string;
  readonly phase: DeconstructionPhase;
  readonly stage?: DeconstructionStage;
  readonly totalBatches: number;
  readonly completedBatches: number;
  readonly gate?: BatchGate;
}

/** The live state of one run. */
export interface DeconstructionStatus extends DeconstructionProgress {
  readonly outputDir: string;
  readonly bookRoot?: string;
  readonly warnings?: readonly string[];
  readonly error?: string;
  /** The workbench was closed while it ran. */
  readonly interrupted?: true;
}

export interface DeconstructionRunRecord
  extends Omit<DeconstructionStatus, 'outputDir' | 'bookRoot' | 'warnings'>,
    Partial<DeconstructionTask> {
  readonly bookName: string;
  /** The folder of its results in the folder of the book. */
  readonly versionDir?: string;
  readonly artifactLocation: string;
  readonly sourceLocation?: string;
  readonly createdAt?: string;
}

/** A book that is being taken apart right now. */
export interface ActiveDeconstruction extends DeconstructionProgress, Partial<DeconstructionTask> {
  readonly bookName: string;
  readonly bookTitle: string;
  /** In whole percent. */
  readonly progress: number;
  readonly createdAt?: string;
}

/** What the author chose, as `configJson` holds it. */
export interface DeconstructionRequestConfig {
  readonly scope: ChapterRange & { readonly type: 'chapters' };
  readonly focusDimensions: readonly FocusDimension[];
  /** `detailed` is what authors call `deep`. */
  readonly processingProfile: 'standard' | 'detailed';
  /** The author goes on although it is not sure where chapters begin. */
  readonly qualityOverride: boolean;
}

export interface StartBookDeconstructionInput {
  readonly bookName: string;
  /** A `DeconstructionRequestConfig` as JSON text. */
  readonly configJson: string;
  readonly filePaths: readonly string[];
  readonly skillNames: readonly string[];
}

/** The files that a run works from. */
export interface DeconstructionRunInput {
  readonly indexPath: string;
  readonly batchPlanPath: string;
  readonly configPath: string;
  readonly totalBatches?: number;
}

export interface TokenEstimate {
  readonly estimatedTokens: number;
  readonly batchCount: number;
  readonly chaptersInScope: number;
}

/** A file or folder among the results of a run. */
export interface DeconstructionArtifact {
  readonly path: string;
  readonly title: string;
  readonly isDirectory: boolean;
}
