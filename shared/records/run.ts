import type { PushedRunEvent, RunEvent } from './runEvent';

export interface RunEventPayload {
  readonly runId: string;
  readonly event: PushedRunEvent;
}

export type FailureStage = 'tool_call' | 'runtime' | 'unknown';

/** Why a run ended badly, as its folder and the conversation keep it. */
export interface RunFailureRecord {
  readonly runId: string;
  readonly errorCode: string;
  readonly failureStage: FailureStage;
  readonly failureReason: string;
  readonly failedToolName?: string;
  readonly traceSummary?: string;
  readonly feedbackStatus: 'available' | 'uploading' | 'submitted';
  readonly feedbackId?: string;
}

/** What the overview reads of a run instead of its whole log. */
export interface RunSummary {
  readonly runId: string;
  readonly startedAt: string;
  readonly endedAt: string;
  readonly durationMs: number;
  readonly failed: boolean;
  readonly changedFiles: number;
  readonly wordsDelta: number;
}

export interface RunCancellation {
  readonly cancelled: boolean;
  readonly runId: string;
  readonly reason?: string;
}

/** Whether the run still waited for the author's answer. */
export interface AnswerReception {
  readonly accepted: boolean;
  /** The last two come from the cloud. */
  readonly reason: '' | 'run_not_waiting' | 'request_not_pending' | 'accepted' | 'already-answered';
}

/** Something that the author hands to the agent together with the words of a message. */
export interface RunReference {
  readonly id?: string;
  readonly kind: 'file' | 'directory' | 'image' | 'external-file' | 'selection' | 'skill';
  readonly label: string;
  /** Relative to the project, or absolute for images and files from outside. */
  readonly path?: string;
  /** The work had no such file when the message was sent: the words after the "@" may name a person. */
  readonly isGuess?: true;
  readonly range?: { readonly startLine: number; readonly endLine: number };
  readonly comment?: string;
  readonly content?: string;
  readonly skillName?: string;
  readonly mimeType?: string;
  readonly byteSize?: number;
  readonly width?: number;
  readonly height?: number;
}

/** An image of the author's on its way to becoming a reference. */
export interface StagedImageInput {
  readonly bytes: Uint8Array;
  readonly label: string;
  readonly mimeType?: string;
}

/** A bounded copy of what the author typed, for the account's ledger. */
export interface RunMessageSnapshot {
  readonly userMessage: string | null;
  readonly userMessageTruncated: boolean;
  readonly messageSource: 'manual' | 'auto-follow-up' | 'subagent';
  readonly parentRunId?: string;
}

/** Who answers a message, and what they may use. */
export interface RunExpert {
  /** Absent: any skill may be used. Empty: none. */
  readonly allowedSkillNames?: readonly string[];
  readonly localExpertId?: string;
  readonly expertId?: string;
  /** By name. Absent in free mode and where no author chose anyone. */
  readonly expertName?: string;
  readonly expertSystemPrompt?: string;
  readonly expertPromptMode?: 'append' | 'replace';
}

/** The models that the author has chosen, by their aliases. */
export interface RunModels {
  readonly model?: string;
  readonly writingModel?: string;
  readonly imageModel?: string;
}

/** What the author sends: one message with everything the run needs to know. */
export interface AgentRunInput extends RunExpert, RunModels {
  readonly projectId: string;
  readonly conversationId?: string;
  readonly clientRunId?: string;
  readonly imageGenerationEnabled: boolean;
  readonly instruction: string;
  readonly messageSource?: 'manual' | 'auto-follow-up';
  readonly runMessage?: RunMessageSnapshot;
  readonly language: string;
  readonly skillNames: readonly string[];
  readonly references: readonly RunReference[];
  readonly outputKind: string;
}

export interface SkillCreationResult {
  readonly draftId: string;
  readonly token?: string;
  readonly error?: string;
}

/** The saved result of a run. */
export interface RunArtifact {
  readonly id: string;
  readonly title: string;
  readonly kind: string;
  readonly content: string;
  readonly createdAt: string;
  readonly source: string;
  readonly runId?: string;
  readonly events?: readonly RunEvent[];
  readonly visibility?: string;
  readonly parentRunId?: string;
  readonly branchPurpose?: string;
  readonly diagnostic?: Readonly<Record<string, unknown>>;
  readonly failure?: RunFailureRecord;
  readonly skillCreation?: SkillCreationResult;
}
