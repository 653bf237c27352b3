/** A book that is being taken apart right now. */
export interface ActiveDeconstruction {
  readonly bookName: string;
  readonly bookTitle: string;
  readonly runId: string;
  readonly taskId?: string;
  readonly phase: string;
  readonly stage?: string;
  readonly totalBatches: number;
  readonly completedBatches: number;
  /** In whole percent. */
  readonly progress: number;
}
