export interface RunEvent {
  readonly type: string;
  readonly at: string;
  readonly [field: string]: unknown;
}

export interface RunEventPayload {
  readonly runId: string;
  readonly event: RunEvent;
}

export interface RunFailure {
  readonly errorCode: string;
  readonly stage: 'tool_call' | 'runtime' | 'unknown';
  readonly reason: string;
  readonly [field: string]: unknown;
}

export interface RunCancellation {
  readonly cancelled: boolean;
  readonly runId: string;
  readonly reason?: string;
}

/** What the author sends: one message with everything the run needs to know. */
export interface AgentRunInput {
  readonly projectId: string;
  readonly conversationId: string;
  readonly clientRunId: string;
  readonly instruction: string;
  readonly [field: string]: unknown;
}
