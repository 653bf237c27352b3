import { refuseLargeImage } from '../../shared/imageLimit';
import type { ModelGatewayStatus } from '../../shared/records/modelGateway';
import type { AgentRunInput } from '../../shared/records/run';
import { onCloudRunEvent } from '../cloud/cloudRunState';
import { byFirstId, operations, refuses, subscriptions } from './operations';
import { bridgeFor } from './targets';

/** What a plain browser shows in their place is loaded there alone. */
const runtime = () => import('./previewRuntime');
const runtimeStatus = async () => (await runtime()).previewRuntimeStatus();
const instructions = async (content?: string) => (await runtime()).previewInstructions(content);

const managedGateway = (): ModelGatewayStatus => ({
  mode: 'managed',
  baseUrl: '',
  model: '',
  hasApiKey: false,
});

/** Reads an image of the author's whole and hands it to the project. */
async function stageImageAttachment(projectId: string, file: File) {
  const target = bridgeFor(projectId);
  if (!target) throw new Error('浏览器预览模式不支持添加本地图片。');
  refuseLargeImage(file.size);
  const image = {
    bytes: new Uint8Array(await file.arrayBuffer()),
    label: file.name,
    ...(file.type && { mimeType: file.type }),
  };
  if (!target.stageImageAttachment) throw new Error('当前环境不支持添加本地图片。');
  return target.stageImageAttachment(projectId, image);
}

/** The agent: its runs, their queue, goals and automations, and what it runs on. */
export const agentOperations = {
  ...operations(
    { startAgentRun: async (input) => (await import('./preview')).previewRun(input) },
    (input) => (input as AgentRunInput).projectId,
  ),
  ...operations(
    {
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
    },
    byFirstId,
  ),
  ...operations({
    submitRunFeedback: refuses('浏览器预览模式不支持上传诊断反馈。'),
    conversationQueueCommand: refuses('消息队列需要在更新后的桌面客户端中使用。'),
    runQueuedMessage: refuses('消息队列需要在更新后的桌面客户端中使用。'),
    listAutomationSchedules: () => [],
    createAutomationSchedule: refuses('当前环境不支持自动化规则'),
    updateAutomationSchedule: refuses('当前环境不支持自动化规则'),
    deleteAutomationSchedule: refuses('当前环境不支持自动化规则'),

    getOpenClawRuntimeStatus: runtimeStatus,
    ensureOpenClawRuntime: runtimeStatus,
    updateOpenClawRuntime: runtimeStatus,
    getOpenClawSetupStatus: async () => (await runtime()).previewSetupStatus(),
    checkOpenClawUpdate: () => ({
      enabled: false,
      error: '浏览器预览无法检查 Inkloom 运行环境更新。',
    }),
    getOpenClawAgentsConfigOverride: () => instructions(),
    resetOpenClawAgentsConfigOverride: () => instructions(),
    saveOpenClawAgentsConfigOverride: (content) => {
      JSON.parse(content);
      return instructions(content);
    },

    getModelGatewayConfig: managedGateway,
    clearModelGatewayConfig: managedGateway,
    saveModelGatewayConfig: refuses('浏览器预览模式不支持保存自定义模型网关。'),
    testCustomModelGateway: refuses('浏览器预览模式不支持测试自定义模型网关。'),
  }),
  ...subscriptions('onConversationQueueChange', 'onOpenClawRuntimeEvent'),
  stageImageAttachment,
  /** Runs here and in the cloud; the one function ends both subscriptions. */
  onAgentRunEvent: (listener: Parameters<typeof onCloudRunEvent>[0]) => {
    const endings = [onCloudRunEvent(listener), bridgeFor()?.onAgentRunEvent?.(listener)];
    return () => {
      for (const end of endings) end?.();
    };
  },
};
