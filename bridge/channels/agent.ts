import type {
  AgentInstructions,
  AgentRuntimeStatus,
  AgentSetupStatus,
} from '../../shared/records/agentRuntime';
import type {
  AutomationInput,
  AutomationPatch,
  AutomationSchedule,
} from '../../shared/records/automation';
import type { GoalSummary } from '../../shared/records/goal';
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
  AnswerReception,
  RunArtifact,
  RunCancellation,
  RunEventPayload,
  RunReference,
  StagedImageInput,
} from '../../shared/records/run';
import type { QuestionAnswer } from '../../shared/records/runEvent';
import type { RunFeedbackDraft, RunFeedbackResult } from '../../shared/records/runFeedback';
import { pageRequest, push, request } from '../contract';

/** Messages of the author's that wait for their turn, one at a time in each conversation. */
export const conversationQueueChannels = {
  conversationQueueCommand: request<
    (command: ConversationQueueCommand) => ConversationQueueSnapshot
  >('conversation-queue:command'),
  runQueuedMessage: pageRequest<(id: string) => RunArtifact>('conversation-queue:run'),
  onConversationQueueChange: push('conversation-queue:changed'),
};

/** The agent at work on one message. */
export const runChannels = {
  startAgentRun: pageRequest<(input: AgentRunInput) => RunArtifact>('runs:start'),
  cancelAgentRun: request<(runId: string) => RunCancellation>('runs:cancel'),
  answerAskUserQuestion:
    request<
      (runId: string, requestId: string, answers: readonly QuestionAnswer[]) => AnswerReception
    >('runs:answerQuestion'),
  onAgentRunEvent: push<RunEventPayload>('runs:event'),
};

/** Sent beside `runs:event` for the agent's own trace; no page subscribes to it. */
export const modelTracePush = push<RunEventPayload>('runs:modelTrace');

/** Reports on failed runs, sent to the maker when the author agrees. */
export const runFeedbackChannels = {
  prepareRunFeedback:
    request<(projectId: string, conversationId: string, runId: string) => RunFeedbackDraft>(
      'runs:feedback:prepare',
    ),
  submitRunFeedback:
    request<(draftId: string, additionalInfo?: string) => RunFeedbackResult>(
      'runs:feedback:submit',
    ),
};

/** Answers the goal as it is now; null when there is none that this can be done to. */
type GoalOperation = (projectId: string, conversationId: string) => GoalSummary | null;

/** Long tasks that the agent pursues over many rounds, at most one in a conversation. */
export const goalChannels = {
  getActiveGoal: request<GoalOperation>('goals:active'),
  cancelGoal: request<GoalOperation>('goals:cancel'),
  completeGoal: request<GoalOperation>('goals:complete'),
};

/** Instructions that go to a conversation every day at a set time. */
export const automationChannels = {
  listAutomationSchedules: request<() => AutomationSchedule[]>('automation:list'),
  createAutomationSchedule:
    request<(input: AutomationInput) => AutomationSchedule>('automation:create'),
  updateAutomationSchedule:
    request<(id: string, patch: AutomationPatch) => AutomationSchedule>('automation:update'),
  deleteAutomationSchedule: request<(id: string) => void>('automation:delete'),
};

/** Images that the author adds to a message. */
export const imageAttachmentChannels = {
  stageImageAttachment:
    request<(projectId: string, input: StagedImageInput) => RunReference>('images:stage'),
};

/** Where the agent's model is: with the maker, or at an address of the author's own. */
export const modelGatewayChannels = {
  getModelGatewayConfig: request<() => ModelGatewayStatus>('modelGateway:getConfig'),
  saveModelGatewayConfig:
    request<(input: ModelGatewayInput) => ModelGatewayStatus>('modelGateway:saveConfig'),
  clearModelGatewayConfig: request<() => ModelGatewayStatus>('modelGateway:clearConfig'),
  testCustomModelGateway:
    request<(input: ModelGatewayInput) => ModelGatewayTestResult>('modelGateway:test'),
};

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
  onOpenClawRuntimeEvent: push<AgentRuntimeStatus>('openclaw:runtimeEvent'),
};
