export type GoalStatus =
  | 'planning'
  | 'awaiting_spec_confirmation'
  | 'executing'
  | 'awaiting_confirmation'
  | 'paused'
  | 'completed'
  | 'blocked'
  | 'cancelled';

/** A long task that the agent pursues over many rounds, as pages see it. */
export interface GoalSummary {
  readonly id: string;
  readonly status: GoalStatus;
  readonly objective: string;
  /** What the goal's own script measured last, such as `chapters` and `total`. */
  readonly metrics: Readonly<Record<string, unknown>> | null;
  /** The script holds the goal for reached; the author has the last word. */
  readonly completionPending: boolean;
}
