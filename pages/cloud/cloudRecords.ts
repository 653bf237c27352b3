/*
 * Describes what the service answers about a project and its runs, and holds two readings of it
 * that the other modules share: which revision is current, and whether a run has ended. The
 * snake_case fields are used under the names they arrive with; no step renames them.
 */
import type { GoalSummary } from '../../shared/records/goal';
import type { ProjectScene } from '../../shared/records/project';
import type { AskUserQuestion } from '../../shared/records/runEvent';
import type { CloudUsage } from './cloudRunState';

export interface CloudRevision {
  readonly id: string;
  readonly artifacts: readonly { readonly path: string; readonly bytes: number }[];
}

/** A run as the service tells it. */
export interface CloudRun {
  readonly id: string;
  /** Of its submission. */
  readonly key?: string;
  readonly prompt: string;
  /**
   * A plain string, so a status unknown to these pages is possible; it counts as not ended.
   */
  readonly status: string;
  readonly created_at: string;
  readonly completed_at?: string | null;
  readonly final_answer?: string | null;
  readonly failure_message?: string | null;
  readonly expert_name?: string | null;
}

interface CloudProgress {
  readonly action?: string;
  readonly text?: string;
  readonly status?: string;
  readonly intent?: string;
  readonly operation?: string;
  readonly targets?: readonly string[];
  readonly activityId?: string;
  readonly tool?: string;
}

export type CloudRunEvent = {
  readonly run_id: string;
  /**
   * Gives a trace item its id, and stands in for `itemId` where a message has none.
   */
  readonly sequence: number;
} & (
  | { readonly type: 'progress'; readonly payload: CloudProgress }
  | {
      readonly type: 'message';
      /**
       * Messages with the same `itemId` are versions of one text: the later replaces the earlier.
       */
      readonly payload: { readonly itemId?: string; readonly text: string };
    }
);

/** A project with the runs of one conversation, as the service answers it at once. */
export interface CloudProjectSnapshot {
  readonly project: {
    readonly name: string;
    readonly scene: ProjectScene;
    readonly revision?: CloudRevision | null;
    readonly liveRevision?: CloudRevision | null;
  };
  readonly runs: readonly CloudRun[];
  readonly events: readonly CloudRunEvent[];
  /**
   * Makes `cloudRunEvents` put a warning ahead of the events.
   */
  readonly eventsTruncated?: boolean;
  readonly pendingAsk?: {
    readonly runId: string;
    readonly requestId: string;
    readonly allowFreeform: boolean;
    readonly questions: readonly AskUserQuestion[];
  } | null;
  readonly goal?: GoalSummary | null;
  readonly usage?: readonly CloudUsage[];
  readonly projectActiveRun?: { readonly id: string; readonly conversation_id: string } | null;
}

/**
 * The live revision goes before the settled one, and null is treated like a missing field.
 * Undefined means that the project has neither.
 */
export const currentRevision = ({ project }: CloudProjectSnapshot): CloudRevision | undefined =>
  project.liveRevision ?? project.revision ?? undefined;

/**
 * Decides when `follow` stops polling: a status missing from this list keeps it asking.
 */
export const isTerminalCloudRunStatus = (status: string): boolean =>
  ['succeeded', 'failed', 'cancelled'].includes(status);
