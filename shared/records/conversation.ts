import type { RunFailureRecord, RunReference, SkillCreationResult } from './run';
import type { RunEvent } from './runEvent';

export interface ConversationRecord {
  readonly id: string;
  readonly projectId: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly status: string;
  readonly lastRunId?: string;
  readonly pinnedAt?: string | null;
}

export interface ConversationMessage {
  readonly type: 'message';
  readonly id: string;
  readonly role: 'user' | 'assistant';
  readonly createdAt: string;
  readonly content: string;
  readonly runId?: string;
  readonly attachments?: readonly RunReference[];
  readonly events?: readonly RunEvent[];
  readonly failure?: RunFailureRecord;
  readonly skillCreation?: SkillCreationResult;
}
