/** Something that happened in the workbench; the host fills in what is left out. */
export interface AnalyticsEventInput {
  readonly eventName: string;
  readonly eventId?: string;
  readonly occurredAt?: string;
  readonly sessionId?: string;
  readonly runId?: string;
  readonly appVersion?: string;
  readonly platform?: string;
  readonly environment?: string;
  /** Whatever could hold an author's words, a path or a secret is taken out before it is kept. */
  readonly properties?: Readonly<Record<string, unknown>>;
}

export interface AnalyticsTrackResult {
  readonly queued: boolean;
  readonly eventId: string;
}

/** Numbers of events. */
export interface AnalyticsFlushResult {
  readonly attempted: number;
  readonly accepted: number;
  /** Those that the service had already. */
  readonly duplicated: number;
  readonly remaining: number;
}

/** What the service says to a batch. */
export type AnalyticsReceipt = Partial<Pick<AnalyticsFlushResult, 'accepted' | 'duplicated'>>;
