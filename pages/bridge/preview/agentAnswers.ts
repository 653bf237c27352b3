import type { ModelGatewayStatus } from '../../../shared/records/modelGateway';
import { previewInstructions, previewRuntimeStatus, previewSetupStatus } from './agentRuntime';
import { type PreviewAnswers, refuses } from './contract';
import { previewRun } from './sampleWork';

const managedGateway = (): ModelGatewayStatus => ({
  mode: 'managed',
  baseUrl: '',
  model: '',
  hasApiKey: false,
});

export const agentAnswers = {
  startAgentRun: previewRun,

  cancelAgentRun: (runId) => ({
    cancelled: false,
    runId,
    reason: '浏览器预览模式没有正在运行的 Inkloom 任务进程。',
  }),
  answerAskUserQuestion: () => ({ accepted: false, reason: 'run_not_waiting' }),
  getActiveGoal: () => null,
  cancelGoal: () => null,
  completeGoal: () => null,
  prepareRunFeedback: refuses('浏览器预览模式不支持上传诊断反馈。'),

  submitRunFeedback: refuses('浏览器预览模式不支持上传诊断反馈。'),
  conversationQueueCommand: refuses('消息队列需要在更新后的桌面客户端中使用。'),
  runQueuedMessage: refuses('消息队列需要在更新后的桌面客户端中使用。'),
  listAutomationSchedules: () => [],
  createAutomationSchedule: refuses('当前环境不支持自动化规则'),
  updateAutomationSchedule: refuses('当前环境不支持自动化规则'),
  deleteAutomationSchedule: refuses('当前环境不支持自动化规则'),

  getOpenClawRuntimeStatus: previewRuntimeStatus,
  ensureOpenClawRuntime: previewRuntimeStatus,
  updateOpenClawRuntime: previewRuntimeStatus,
  getOpenClawSetupStatus: previewSetupStatus,
  checkOpenClawUpdate: () => ({
    enabled: false,
    error: '浏览器预览无法检查 Inkloom 运行环境更新。',
  }),
  getOpenClawAgentsConfigOverride: () => previewInstructions(),
  resetOpenClawAgentsConfigOverride: () => previewInstructions(),
  saveOpenClawAgentsConfigOverride: (content) => {
    JSON.parse(content);
    return previewInstructions(content);
  },

  getModelGatewayConfig: managedGateway,
  clearModelGatewayConfig: managedGateway,
  saveModelGatewayConfig: refuses('浏览器预览模式不支持保存自定义模型网关。'),
  testCustomModelGateway: refuses('浏览器预览模式不支持测试自定义模型网关。'),
} satisfies PreviewAnswers;
