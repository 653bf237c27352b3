import type { RunFailureRecord, RunReference, SkillCreationResult } from './run';
import type { RunEvent } from './runEvent';

/** What a conversation belongs to when it was split from another one. */
interface ConversationLineage {
  /** Hidden ones hold background branches and are never listed. */
  readonly visibility?: 'visible' | 'hidden';
  readonly kind?: 'user' | 'branch';
  readonly parentConversationId?: string;
  readonly parentRunId?: string;
  readonly branchPurpose?: string;
}

export interface ConversationRecord extends ConversationLineage {
  readonly id: string;
  readonly projectId: string;
  readonly title: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** Only the pages know of a run in progress; it is never stored. */
  readonly status: 'idle' | 'running' | 'failed';
  readonly pinnedAt?: string;
  readonly lastRunId?: string;
}

export interface CreateConversationInput extends ConversationLineage {
  readonly title?: string;
  /** False leaves the project's last conversation as it is. */
  readonly updateLastConversation?: boolean;
}

export interface ConversationMessage {
  readonly type: 'message';
  readonly id: string;
  readonly role: 'user' | 'assistant';
  readonly createdAt: string;
  readonly content: string;
  /** Who wrote a reply. Absent: Inkloom. */
  readonly expertName?: string;
  readonly runId?: string;
  readonly attachments?: readonly RunReference[];
  readonly events?: readonly RunEvent[];
  readonly failure?: RunFailureRecord;
  readonly skillCreation?: SkillCreationResult;
}
