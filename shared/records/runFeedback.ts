import type { DiagnosticReceipt } from './account';

/** A report on a failed run, ready to be sent if the author agrees; a run is reported once. */
export type RunFeedbackDraft = {
  readonly runId: string;
  readonly payloadBytes: number;
  readonly messageCount: number;
  readonly eventCount: number;
} & (
  | { readonly alreadySubmitted: false; readonly draftId: string }
  | { readonly alreadySubmitted: true; readonly feedbackId: string }
);

export interface RunFeedbackResult extends DiagnosticReceipt {
  readonly runId: string;
}
