import type {
  AgentInstructions,
  AgentRuntimeStatus,
  AgentSetupStatus,
} from '../../shared/records/agentRuntime';
import type {
  ConversationQueueCommand,
  ConversationQueueSnapshot,
} from '../../shared/records/messageQueue';
import type {
  ModelGatewayInput,
  ModelGatewayStatus,
  ModelGatewayTestResult,
} from '../../shared/records/modelGateway';
import type {
  AgentRunInput,
  RunArtifact,
  RunCancellation,
  RunEventPayload,
  RunReference,
} from '../../shared/records/run';
import type { QuestionAnswer } from '../../shared/records/runEvent';
import { pageRequest, push, request } from '../contract';

/** The agent program, under the name that its family of channels has always had. */
export const runtimeChannels = {
  getOpenClawRuntimeStatus: pageRequest<() => AgentRuntimeStatus>('openclaw:runtimeStatus'),
  ensureOpenClawRuntime: pageRequest<() => AgentRuntimeStatus>('openclaw:ensureRuntime'),
  checkOpenClawUpdate: request<() => AgentRuntimeStatus['update']>('openclaw:checkUpdate'),
  updateOpenClawRuntime: request<() => AgentRuntimeStatus>('openclaw:updateRuntime'),
  getOpenClawSetupStatus: request<() => AgentSetupStatus>('openclaw:setupStatus'),
  getOpenClawAgentsConfigOverride: request<() => AgentInstructions>(
    'openclaw:agentsConfigOverride',
  ),
  saveOpenClawAgentsConfigOverride: request<(content: string) => AgentInstructions>(
    'openclaw:saveAgentsConfigOverride',
  ),
  resetOpenClawAgentsConfigOverride: request<() => AgentInstructions>(
    'openclaw:resetAgentsConfigOverride',
  ),
  onOpenClawRuntimeEvent: push<unknown>('openclaw:runtimeEvent'),
};

export const modelGatewayChannels = {
  getModelGatewayConfig: request<() => ModelGatewayStatus>('modelGateway:getConfig'),
  saveModelGatewayConfig:
    request<(input: ModelGatewayInput) => ModelGatewayStatus>('modelGateway:saveConfig'),
  clearModelGatewayConfig: request<() => ModelGatewayStatus>('modelGateway:clearConfig'),
  testCustomModelGateway:
    request<(input: ModelGatewayInput) => ModelGatewayTestResult>('modelGateway:test'),
};

export interface StagedImageInput {
  readonly bytes: Uint8Array;
  readonly label: string;
  readonly mimeType?: string;
}

export const imageAttachmentChannels = {
  stageImageAttachment:
    request<(projectId: string, input: StagedImageInput) => RunReference>('images:stage'),
};

/** Whether the run still waited for the answer. */
export interface AnswerReception {
  readonly accepted: boolean;
  readonly reason: '' | 'run_not_waiting' | 'request_not_pending';
}

export const runChannels = {
  startAgentRun: pageRequest<(input: AgentRunInput) => RunArtifact>('runs:start'),
  cancelAgentRun: request<(runId: string) => RunCancellation>('runs:cancel'),
  answerAskUserQuestion:
    request<
      (runId: string, requestId: string, answers: readonly QuestionAnswer[]) => AnswerReception
    >('runs:answerQuestion'),
  onAgentRunEvent: push<RunEventPayload>('runs:event'),
};

export const runFeedbackChannels = {
  prepareRunFeedback:
    request<(projectId: string, conversationId: string, runId: string) => unknown>(
      'runs:feedback:prepare',
    ),
  submitRunFeedback:
    request<(draftId: string, additionalInfo?: string) => unknown>('runs:feedback:submit'),
};

export const goalChannels = {
  getActiveGoal: request<(projectId: string, conversationId: string) => unknown>('goals:active'),
  cancelGoal: request<(projectId: string, conversationId: string) => unknown>('goals:cancel'),
  completeGoal: request<(projectId: string, conversationId: string) => unknown>('goals:complete'),
};

export const conversationQueueChannels = {
  conversationQueueCommand: request<
    (command: ConversationQueueCommand) => ConversationQueueSnapshot
  >('conversation-queue:command'),
  runQueuedMessage: pageRequest<(id: string) => RunArtifact>('conversation-queue:run'),
  onConversationQueueChange: push('conversation-queue:changed'),
};

export const automationChannels = {
  listAutomationSchedules: request<() => unknown[]>('automation:list'),
  createAutomationSchedule: request<(input: unknown) => unknown>('automation:create'),
  updateAutomationSchedule: request<(id: string, patch: unknown) => unknown>('automation:update'),
  deleteAutomationSchedule: request<(id: string) => void>('automation:delete'),
};

/** Sent beside `runs:event` for the agent's own trace; no page subscribes to it. */
export const modelTracePush = push<RunEventPayload>('runs:modelTrace');
