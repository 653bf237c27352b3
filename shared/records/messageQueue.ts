import type { AgentRunInput, RunExpert, RunModels } from './run';

export interface QueuedMessage {
  /** Stays the same when the message is sent again; the run then gets a new id in `input`. */
  readonly id: string;
  /** When its author sent it last. */
  readonly createdAt: string;
  readonly deliveryMode: 'followup';
  readonly status: 'queued' | 'running' | 'interrupted';
  readonly input: AgentRunInput;
}

/** A run that no page has started, but a rule of the author's. */
export interface ScheduledRun {
  readonly runId: string;
  readonly projectId: string;
  readonly conversationId: string;
}

/** The waiting messages of one account, and why a conversation waits. */
export interface ConversationQueueSnapshot {
  readonly revision: number;
  readonly messages: readonly QueuedMessage[];
  /** From the conversation's key to the reason. */
  readonly paused: Readonly<Record<string, string>>;
  /** Runs at work without a message of the queue. */
  readonly scheduled?: readonly ScheduledRun[];
}

export type ConversationQueueCommand = { readonly expectedOwnerId?: string } & (
  | { readonly type: 'list' }
  /** At the end, or in the place of an interrupted message. */
  | { readonly type: 'enqueue'; readonly input: AgentRunInput; readonly insteadOf?: string }
  | {
      readonly type: 'pause' | 'resume';
      readonly projectId: string;
      readonly conversationId: string;
    }
  | { readonly type: 'remove' | 'retry'; readonly id: string }
  | { readonly type: 'edit'; readonly id: string; readonly instruction: string }
  /** Lets somebody else answer a waiting message. */
  | { readonly type: 'hand-over'; readonly id: string; readonly expert: RunExpert }
  | ({ readonly type: 'sync-models' } & RunModels)
);
