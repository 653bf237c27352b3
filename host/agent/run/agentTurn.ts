import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { DesktopAiAccess } from '../../../shared/records/aiAccess';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import type { AppConfig } from '../../../shared/records/shell';
import { createRunMessageSnapshot } from '../../../shared/runMessage';
import { getAppConfig } from '../../appConfig';
import { createDesktopAiAccess, getDesktopAuthState } from '../../auth/authService';
import { askAgainAfterReload } from '../../auth/frontendAccountHost';
import { desktop } from '../../desktop/port';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { isAway, reachFolder } from '../../disk/reachFolder';
import {
  type ModelGatewayConfig,
  resolveModelGatewayConfig,
} from '../../modelGateway/modelGatewayService';
import { runDir } from '../../projects/runRecords';
import { localAiBridge } from '../../relay/localAiBridge';
import { imagePathsFromReferences } from '../../workspace/imageAttachments';
import { throwIfCancelled } from '../activeRuns';
import { codexBinaryPath } from '../codex/binaryPath';
import type { ModelConfig } from '../codex/codexConfig';
import {
  CODEX_VERSION,
  codexHome,
  holdThread,
  isBusy,
  isThreadLost,
  saveThread,
} from '../codex/codexHome';
import { executeCodex } from '../codex/executeCodex';
import { makesWay } from '../goals/goalRound';
import { isInsufficientCreditsMessage } from '../insufficientCredits';
import type { Recollection } from '../prompts/history';
import { toolServer } from '../tools/codexTools';
import { type AgentRun, hasWorkedSince } from './agentRun';
import { rememberAgentProcess } from './leftoverAgents';
import { mayPass } from './mayPass';
import { keepSpokenReply } from './spokenReply';
import { watchFolder, watchStopLoss } from './stopLossWatch';
import { openTurnModel, type TurnModel } from './turnModel';
import { writeTurnPrompt } from './turnPrompt';
import { createTurnReport } from './turnReport';
import { openTurnTools } from './turnTools';

const MOST_CONTEXT_TOKENS = 400_000;
const USUAL_CONTEXT_TOKENS = 128_000;

/** Older pages put the name of the service before a model's. */
const modelAlias = (name: string | undefined) =>
  name?.trim().replace(/^inkloom\//, '') || undefined;

const ASK_AGAIN_MS = 15_000;
/** At least ten minutes, of which none passes while the machine sleeps. */
const MOST_TRIES = 40;
/** A goal at work waits for as many hours, and then asks every minute. */
const ASK_LATER_MS = 60_000;
const MOST_OF_GOAL = 600;
const waitsFor = (time: string) => `暂时连接不上，或对方正忙。稍后自动再试，最多约${time}。`;
const JUST_NOW_MS = 60_000;

/** Whether the author has just sent the message, and waits for what comes of it. */
export const isWatched = ({ events, sentAt }: AgentRun): boolean =>
  sentAt !== null &&
  Date.now() - Date.parse(sentAt) < JUST_NOW_MS &&
  !events.some(({ type }) => type === 'generate');

/**
 * A run that nobody watches waits for a service that is away for a moment: to ask costs nothing, and a
 * goal may have been at work all night. So does one that begins while its author is away, for example in
 * the minute in which the machine wakes up and has no network yet.
 */
export async function askPatiently<T>(
  run: AgentRun,
  ask: () => Promise<T>,
  isPassing = (error: unknown) => !isInsufficientCreditsMessage(error),
): Promise<T> {
  if (isWatched(run)) return ask();
  const { stop, hasGotOn } = run.active;
  const mostTries = (error: unknown) => (hasGotOn && mayPass(error) ? MOST_OF_GOAL : MOST_TRIES);
  for (let tries = 0; ; tries += 1) {
    try {
      return await ask();
    } catch (error) {
      if (!isPassing(error) || tries >= mostTries(error) || (await makesWay(run))) throw error;
      const message = waitsFor(hasGotOn ? '十小时' : '十分钟');
      if (tries === 0) await run.record({ type: 'warning', message });
      const ms = tries < MOST_TRIES ? ASK_AGAIN_MS : ASK_LATER_MS;
      await pause(ms, undefined, { signal: stop.signal }).catch(() => {});
      throwIfCancelled(run.active);
    }
  }
}

/** A service that is slow to answer does not hold up a stop; what it grants too late is given back. */
async function requestAccess(run: AgentRun, input: AgentRunInput) {
  throwIfCancelled(run.active);
  const { signal } = run.active.stop;
  const ask = () =>
    createDesktopAiAccess(
      run.id,
      input.runMessage ?? createRunMessageSnapshot(input.instruction, 'manual'),
      modelAlias(input.model),
      modelAlias(input.writingModel),
      input.expertId,
      modelAlias(input.imageModel),
    );
  const access = askPatiently(run, () => askAgainAfterReload(ask));
  const answered = new AbortController();
  await Promise.race([access, once(signal, 'abort', { signal: answered.signal })]).finally(() =>
    answered.abort(),
  );
  if (signal.aborted) access.then(() => localAiBridge.finishRun(run.id)).catch(() => {});
  throwIfCancelled(run.active);
  return access;
}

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
const compactionLimit = ({ contextTokens = USUAL_CONTEXT_TOKENS }: ModelConfig) =>
  Math.min(MOST_CONTEXT_TOKENS, Math.floor(0.8 * contextTokens));

export type TurnResult = Pick<RunArtifact, 'content' | 'diagnostic'>;

/** What is open while the agent works. */
interface OpenTurn {
  readonly home: string;
  readonly appConfig: AppConfig;
  readonly goalDirective?: string;
  readonly tools: Awaited<ReturnType<typeof openTurnTools>>;
  readonly model: TurnModel;
  readonly signal: AbortSignal;
}

interface Question {
  readonly prompt: string;
  /** The thread that the agent goes on with; else it begins a new one. */
  readonly threadId?: string;
}

/** Starts the agent program, and answers what it said last. */
async function askAgent(
  run: AgentRun,
  input: AgentRunInput,
  { home, tools, model, signal }: OpenTurn,
  { prompt, threadId }: Question,
): Promise<string> {
  const isFirst = !run.events.some(({ type }) => type === 'generate');
  // Later turns of a run have instructions of the host's; the record keeps the author's.
  if (isFirst) {
    const record = { input, prompt, harness: 'codex', version: CODEX_VERSION };
    await writeJsonFileAtomically(join(runDir(run.project, run.id), 'input.json'), record);
  }
  // Its thread holds them from then on, and would grow by all of them in each round of a goal.
  const images = isFirst || !threadId ? imagePathsFromReferences(input.references) : [];
  const report = createTurnReport(run, `${randomUUID().slice(0, 8)}-`);
  report.followModel((hooks) => model.relay.setReasoningListener(run.id, hooks));
  await run.record({ type: 'tool', name: 'Codex', outputSummary: `Codex ${CODEX_VERSION}` });
  const { content } = await executeCodex({
    home,
    binaryPath: codexBinaryPath(),
    workingDirectory: run.project.folderPath,
    baseUrl: model.baseUrl,
    token: model.token,
    model: model.model,
    modelConfig: model.modelConfig,
    prompt: [
      { type: 'text', text: prompt },
      ...images.map((path) => ({ type: 'local_image' as const, path })),
    ],
    threadId,
    signal,
    config: {
      mcp_servers: toolServer(tools.endpoint),
      model_auto_compact_token_limit: compactionLimit(model.modelConfig),
    },
    additionalEnv: { INKLOOM_MCP_TOKEN: tools.endpoint.capability },
    onStart: (pid) => rememberAgentProcess(run.id, pid),
    onEvent: async (event) => {
      if (event.type === 'thread.started') await saveThread(home, event.thread_id);
      await report.onEvent(event);
    },
  }).finally(report.end);
  return content;
}

/** What the agent may still know of the conversation when its service refuses to hear all of it. */
const MEMORIES: readonly { readonly isResumed: boolean; readonly recollection: Recollection }[] = [
  { isResumed: true, recollection: 'everything' },
  { isResumed: true, recollection: 'what was answered' },
  { isResumed: false, recollection: 'everything' },
  { isResumed: false, recollection: 'what was answered' },
  { isResumed: false, recollection: 'nothing' },
];

/**
 * Asks the agent with as much of the conversation as its service takes. Whatever was refused leaves the
 * thread as it was, since it would be refused with every later message too.
 */
async function askWithMemory(run: AgentRun, input: AgentRunInput, turn: OpenTurn): Promise<string> {
  const { home, appConfig, goalDirective, tools, model } = turn;
  const { threadId, isShortened, putBack } = await holdThread(
    home,
    compactionLimit(model.modelConfig),
  );
  const refused = new Set<string>();
  let refusal: unknown;
  for (const { isResumed, recollection } of MEMORIES) {
    if (isResumed && !threadId) continue;
    const prompt = await writeTurnPrompt(run, input, {
      appConfig,
      tools: tools.names,
      parentRunToken: tools.parentRunToken,
      isResumed,
      knowsConversation: isResumed && !isShortened,
      recollection,
      goalDirective,
    });
    const question = { prompt, ...(isResumed && { threadId }) };
    const words = JSON.stringify(question);
    if (refused.has(words)) continue;
    refused.add(words);
    const { length: begin } = run.events;
    try {
      return await askAgent(run, input, turn, question);
    } catch (error) {
      // What the agent has done in this turn it would do again.
      const hasWorked = hasWorkedSince(run, begin);
      if (!hasWorked && (isBusy(error) || isThreadLost(error))) await putBack();
      if (hasWorked || !isThreadLost(error)) throw error;
      refusal = error;
    }
  }
  throw refusal;
}

/** Lets the agent work on the run once, from a prompt to its answer. */
export async function runCodex(
  run: AgentRun,
  input: AgentRunInput,
  goalDirective?: string,
): Promise<TurnResult> {
  // Its disk may have gone away since the turn before. One that only sleeps is waited for.
  await reachFolder(run.project.folderPath).catch((error) => {
    if (isAway(error)) throw error;
  });
  // Settings that cannot be used end the turn before there is a token that nobody would take back.
  const gateway = await resolveModelGatewayConfig();
  const [access, appConfig] = await Promise.all([requestAccess(run, input), getAppConfig()]);
  throwIfCancelled(run.active);
  checkImages(imagePathsFromReferences(input.references).length, access, gateway);

  const ending = new AbortController();
  const signal = AbortSignal.any([run.active.stop.signal, ending.signal]);
  const closings: (() => unknown)[] = [
    watchStopLoss(run, appConfig.values),
    watchFolder(run),
    keepSpokenReply(run),
    () => ending.abort(),
  ];
  try {
    const home = await agentHome(run);
    const isManaged = gateway.mode === 'managed';
    const tools = await openTurnTools(run, { input, access, isManaged, signal });
    closings.push(tools.close);
    const model = await openTurnModel(run, access, gateway);
    closings.push(model.close);

    const turn = { home, appConfig, goalDirective, tools, model, signal };
    const content = await askWithMemory(run, input, turn);
    await writeFile(join(runDir(run.project, run.id), 'response.md'), content);
    await run.record({ type: 'generate', summary: `Codex 返回 ${content.length} 字符。` });
    return {
      content,
      diagnostic: {
        model: model.model,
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
