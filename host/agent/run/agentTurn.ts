import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DesktopAiAccess } from '../../../shared/records/aiAccess';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import { createRunMessageSnapshot } from '../../../shared/runMessage';
import { getAppConfig } from '../../appConfig';
import { createDesktopAiAccess, getDesktopAuthState } from '../../auth/authService';
import { desktop } from '../../desktop/port';
import { writeJsonFile } from '../../jsonFiles';
import {
  type ModelGatewayConfig,
  resolveModelGatewayConfig,
} from '../../modelGateway/modelGatewayService';
import { runDir } from '../../projects/runRecords';
import { imagePathsFromReferences } from '../../workspace/images';
import { throwIfCancelled } from '../activeRuns';
import { codexBinaryPath } from '../codex/binaryPath';
import { CODEX_VERSION, codexHome, readSavedThread, saveThread } from '../codex/codexHome';
import { executeCodex } from '../codex/executeCodex';
import { toolServer } from '../tools/codexTools';
import type { AgentRun } from './agentRun';
import { rememberAgentProcess } from './leftoverAgents';
import { watchStopLoss } from './stopLossWatch';
import { openTurnModel } from './turnModel';
import { writeTurnPrompt } from './turnPrompt';
import { createTurnReport } from './turnReport';
import { openTurnTools } from './turnTools';

const MOST_CONTEXT_TOKENS = 400_000;
const USUAL_CONTEXT_TOKENS = 128_000;

/** Older pages put the name of the service before a model's. */
const modelAlias = (name: string | undefined) =>
  name?.trim().replace(/^inkloom\//, '') || undefined;

const requestAccess = (run: AgentRun, input: AgentRunInput) =>
  createDesktopAiAccess(
    run.id,
    input.runMessage ?? createRunMessageSnapshot(input.instruction, 'manual'),
    modelAlias(input.model),
    modelAlias(input.writingModel),
    input.expertId,
    modelAlias(input.imageModel),
  );

function checkImages(count: number, access: DesktopAiAccess, gateway: ModelGatewayConfig): void {
  if (count === 0) return;
  if (gateway.mode === 'custom') {
    throw new Error('自定义模型网关暂不支持图片输入，请切换到 Inkloom 托管模型。');
  }
  if (!access.modelConfig.input.includes('image')) {
    throw new Error('当前服务端模型未开启图片输入能力。');
  }
}

async function agentHome({ project, conversationId }: AgentRun): Promise<string> {
  const state = await getDesktopAuthState();
  if (state.status !== 'signed-in') throw new Error('请先登录账号');
  return codexHome(desktop.app.getPath('userData'), state.user.id, project.id, conversationId);
}

/** The agent shortens what it remembers before the model's memory is full. */
const compactionLimit = ({
  contextTokens = USUAL_CONTEXT_TOKENS,
}: Partial<DesktopAiAccess['modelConfig']>) =>
  Math.min(MOST_CONTEXT_TOKENS, Math.floor(0.8 * contextTokens));

export type TurnResult = Pick<RunArtifact, 'content' | 'diagnostic'>;

/** Lets the agent work on the run once, from a prompt to its answer. */
export async function runCodex(
  run: AgentRun,
  input: AgentRunInput,
  goalDirective?: string,
): Promise<TurnResult> {
  // Settings that cannot be used end the turn before there is a token that nobody would take back.
  const gateway = await resolveModelGatewayConfig();
  const [access, appConfig] = await Promise.all([requestAccess(run, input), getAppConfig()]);
  throwIfCancelled(run.active);
  const images = imagePathsFromReferences(input.references);
  checkImages(images.length, access, gateway);

  const turn = new AbortController();
  const signal = AbortSignal.any([run.active.stop.signal, turn.signal]);
  const closings: (() => unknown)[] = [watchStopLoss(run, appConfig.values), () => turn.abort()];
  try {
    const home = await agentHome(run);
    const isManaged = gateway.mode === 'managed';
    const tools = await openTurnTools(run, { input, access, isManaged, signal });
    closings.push(tools.close);
    const threadId = await readSavedThread(home);
    const prompt = await writeTurnPrompt(run, input, {
      appConfig,
      tools: tools.names,
      isResumed: threadId !== undefined,
      goalDirective,
    });
    const folder = runDir(run.project, run.id);
    // Later turns of a run have instructions of the host's; the record keeps the author's.
    if (!run.events.some(({ type }) => type === 'generate')) {
      const record = { input, prompt, harness: 'codex', version: CODEX_VERSION };
      await writeJsonFile(join(folder, 'input.json'), record);
    }

    const { relay, baseUrl, token, model, close } = await openTurnModel(run, access, gateway);
    closings.push(close);
    const report = createTurnReport(run, `${randomUUID().slice(0, 8)}-`);
    report.followModel((hooks) => relay.setReasoningListener(run.id, hooks));
    await run.record({ type: 'tool', name: 'Codex', outputSummary: `Codex ${CODEX_VERSION}` });
    const { content } = await executeCodex({
      home,
      binaryPath: codexBinaryPath(),
      workingDirectory: run.project.folderPath,
      baseUrl,
      token,
      model,
      modelConfig: access.modelConfig,
      prompt: [
        { type: 'text', text: prompt },
        ...images.map((path) => ({ type: 'local_image' as const, path })),
      ],
      threadId,
      signal,
      config: {
        mcp_servers: toolServer(tools.endpoint),
        model_auto_compact_token_limit: compactionLimit(access.modelConfig),
      },
      additionalEnv: { INKLOOM_MCP_TOKEN: tools.endpoint.capability },
      onStart: (pid) => rememberAgentProcess(run.id, pid),
      onEvent: async (event) => {
        if (event.type === 'thread.started') await saveThread(home, event.thread_id);
        await report.onEvent(event);
      },
    });
    await writeFile(join(folder, 'response.md'), content);
    await run.record({ type: 'generate', summary: `Codex 返回 ${content.length} 字符。` });
    return {
      content,
      diagnostic: {
        model,
        runtimeSource: 'embedded',
        runtimeVersion: CODEX_VERSION,
        exitCode: 0,
      },
    };
  } catch (error) {
    // Whatever the stop has broken on its way, the run was stopped.
    throwIfCancelled(run.active);
    throw error;
  } finally {
    for (const close of closings) await close();
  }
}
