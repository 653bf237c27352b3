/** What the author sets: an instruction that goes to a conversation every day at a local time. */
export interface AutomationInput {
  readonly name: string;
  readonly projectId: string;
  readonly conversationId: string;
  readonly instruction: string;
  readonly hour: number;
  readonly minute: number;
}

export type AutomationPatch = Partial<AutomationInput> & { readonly enabled?: boolean };

/** Days are local ones, as YYYY-MM-DD. */
export interface AutomationSchedule extends AutomationInput {
  readonly id: string;
  readonly enabled: boolean;
  /** Why the workbench switched it off; null when the author did. */
  readonly disabledReason: string | null;
  readonly disabledAt: string | null;
  readonly lastFiredOn: string | null;
  /** The last day on which it ran, had to wait or failed to start. */
  readonly lastAttemptOn: string | null;
  /** A day on which it is not to run. */
  readonly lastSkippedOn: string | null;
  readonly lastRunId: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
}
