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
import { readProjectSite, updateProjectSite } from '../../projects/domain/siteTools';
import { runDir } from '../../projects/runRecords';
import { imagePathsFromReferences } from '../../workspace/images';
import { throwIfCancelled } from '../activeRuns';
import { startAskUserToolBroker } from '../brokers/askUserBroker';
import { brokerCall } from '../brokers/fileQueue';
import { codexBinaryPath } from '../codex/binaryPath';
import { CODEX_VERSION, codexHome, readSavedThread, saveThread } from '../codex/codexHome';
import { executeCodex } from '../codex/executeCodex';
import { localAiBridge } from '../relay/localAiBridge';
import { createBusinessCodexTools } from '../tools/codexBusinessTools';
import { startCodexTools } from '../tools/codexTools';
import type { AgentRun } from './agentRun';
import { brokerFolder, rememberAgentProcess } from './leftoverAgents';
import { watchStopLoss } from './stopLossWatch';
import { writeTurnPrompt } from './turnPrompt';
import { createTurnReport } from './turnReport';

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

const toolServer = (url: string) => ({
  inkloom: {
    url,
    bearer_token_env_var: 'INKLOOM_MCP_TOKEN',
    default_tools_approval_mode: 'approve',
    required: true,
    tool_timeout_sec: 3600,
  },
});

/** The agent shortens what it remembers before the model's memory is full. */
const compactionLimit = ({
  contextTokens = USUAL_CONTEXT_TOKENS,
}: DesktopAiAccess['modelConfig']) =>
  Math.min(MOST_CONTEXT_TOKENS, Math.floor(0.8 * contextTokens));

async function agentHome(run: AgentRun): Promise<string> {
  const state = await getDesktopAuthState();
  if (state.status !== 'signed-in') throw new Error('请先登录账号');
  const userData = desktop.app.getPath('userData');
  return codexHome(userData, state.user.id, run.project.id, run.conversationId);
}

export type TurnResult = Pick<RunArtifact, 'content' | 'diagnostic'>;

/** Lets the agent work on the run once, from a prompt to its answer. */
export async function runCodex(
  run: AgentRun,
  input: AgentRunInput,
  goalDirective?: string,
): Promise<TurnResult> {
  const [access, appConfig] = await Promise.all([requestAccess(run, input), getAppConfig()]);
  throwIfCancelled(run.active);
  const images = imagePathsFromReferences(input.references);
  if (images.length > 0 && !access.modelConfig.input.includes('image')) {
    throw new Error('当前服务端模型未开启图片输入能力。');
  }

  const turn = new AbortController();
  const signal = AbortSignal.any([run.active.stop.signal, turn.signal]);
  const endWatch = watchStopLoss(run, appConfig.values);
  const closings: (() => Promise<unknown>)[] = [];
  try {
    const home = await agentHome(run);
    const folder = runDir(run.project, run.id);
    const questionsFolder = join(brokerFolder(run.id), 'ask');
    const caller = { runId: run.id, parentRunToken: randomUUID() };
    const questions = startAskUserToolBroker({
      brokerRoot: questionsFolder,
      runId: run.id,
      recordParentEvent: run.record,
    });
    run.active.questions = questions;
    closings.push(questions.stop);
    const tools = createBusinessCodexTools({
      access,
      input,
      project: run.project,
      signal,
      ask: (args) => brokerCall(questionsFolder, caller, args, signal),
      site: (args) => updateProjectSite(run.project.id, run.id, args),
      siteRead: (args) => readProjectSite(run.project.id, args),
      onImages: (files) => run.record({ type: 'generated-image', files }),
    });
    const endpoint = await startCodexTools(tools, signal);
    closings.push(endpoint.stop);

    const threadId = await readSavedThread(home);
    const prompt = await writeTurnPrompt(run, input, {
      appConfig,
      tools: tools.map(({ name }) => name),
      isResumed: threadId !== undefined,
      goalDirective,
    });
    const isFirstTurn = !run.events.some(({ type }) => type === 'generate');
    if (isFirstTurn) {
      const record = { input, prompt, harness: 'codex', version: CODEX_VERSION };
      await writeJsonFile(join(folder, 'input.json'), record);
    }

    const report = createTurnReport(run, `${randomUUID().slice(0, 8)}-`);
    report.followThinking((hooks) => localAiBridge.setReasoningListener(run.id, hooks));
    await run.record({ type: 'tool', name: 'Codex', outputSummary: `Codex ${CODEX_VERSION}` });
    const { content } = await executeCodex({
      home,
      binaryPath: codexBinaryPath(),
      workingDirectory: run.project.folderPath,
      baseUrl: access.baseUrl,
      token: access.token,
      model: access.model,
      modelConfig: access.modelConfig,
      prompt: [
        { type: 'text', text: prompt },
        ...images.map((path) => ({ type: 'local_image' as const, path })),
      ],
      threadId,
      signal,
      config: {
        mcp_servers: toolServer(endpoint.url),
        model_auto_compact_token_limit: compactionLimit(access.modelConfig),
      },
      additionalEnv: { INKLOOM_MCP_TOKEN: endpoint.capability },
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
        model: access.model,
        runtimeSource: 'embedded',
        runtimeVersion: CODEX_VERSION,
        exitCode: 0,
      },
    };
  } catch (error) {
    throwIfCancelled(run.active);
    throw error;
  } finally {
    endWatch();
    turn.abort();
    for (const close of closings) await close().catch(() => {});
    run.active.questions = undefined;
  }
}
