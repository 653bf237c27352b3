import { delimiter, join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import type { JsonRecord } from '../../../shared/jsonValues';
import { toolsOf } from './binaryPath';
import { codexConfig, type ModelConfig, modelCatalogue } from './codexConfig';
import { prepareHome } from './codexHome';
import {
  type CodexProgramInput,
  runCodexProgram,
  type ThreadEvent,
  type ThreadOptions,
} from './codexProgram';
import { commandEnvironment } from './commandEnvironment';
import { mergeLogs } from './mergeLogs';
import { createReplyReader } from './replyReader';

export interface CodexTurnInput
  extends Pick<CodexProgramInput, 'binaryPath' | 'prompt' | 'threadId' | 'signal' | 'onStart'> {
  /** The agent program's own folder for this conversation. */
  readonly home: string;
  readonly workingDirectory: string;
  /** The relay that serves the turn, and the run's token for it. */
  readonly baseUrl: string;
  readonly token: string;
  readonly model: string;
  readonly modelConfig?: ModelConfig;
  /** Each entry takes the place of the harness's whole entry of that name. */
  readonly config?: JsonRecord;
  readonly additionalEnv?: Readonly<Record<string, string>>;
  readonly thread?: ThreadOptions;
  /** Awaited before the next event is looked at; a failure ends the turn. */
  onEvent(event: ThreadEvent): Promise<void>;
}

export interface CodexTurnResult {
  readonly content: string;
  readonly threadId: string;
}

/** Runs one turn of the agent program in a project folder and answers its reply. */
export async function executeCodex(input: CodexTurnInput): Promise<CodexTurnResult> {
  const { home, binaryPath, token, model, signal } = input;
  const commands = await inTurn(home, () =>
    prepareHome(home, modelCatalogue(model, input.modelConfig)),
  );
  const path = [commands, toolsOf(binaryPath), process.env.PATH || '/usr/bin:/bin'];
  const commandEnv = commandEnvironment(home, path.join(delimiter));
  const modelCatalogPath = join(home, 'models.json');
  const stopped = new AbortController();
  const events = runCodexProgram({
    binaryPath,
    env: {
      ...input.additionalEnv,
      ...commandEnv,
      CODEX_HOME: home,
      // It asks git what has changed in the work, and git starts whatever programs the work's own settings name.
      GIT_DIR: home,
      LANG: 'en_US.UTF-8',
      // Its log quotes each passage that it could not find in a chapter. Why it ends, it says without it.
      RUST_LOG: 'off',
      // A proxy of the system, such as a VPN's, would get what is meant for the relay.
      NO_PROXY: '127.0.0.1',
      INKLOOM_RUN_TOKEN: token,
    },
    config: {
      ...codexConfig({ baseUrl: input.baseUrl, modelCatalogPath, commandEnv }),
      ...input.config,
      // Otherwise it starts whatever programs a `.codex` folder in the work names, and a work may
      // come from anybody.
      projects: { [input.workingDirectory]: { trust_level: 'untrusted' } },
    },
    options: {
      model,
      workingDirectory: input.workingDirectory,
      skipGitRepoCheck: true,
      approvalPolicy: 'never',
      webSearchMode: 'disabled',
      ...input.thread,
      sandboxMode: 'danger-full-access',
    },
    threadId: input.threadId,
    prompt: input.prompt,
    signal: AbortSignal.any([signal, stopped.signal]),
    onStart: input.onStart,
  });

  const { hear, reply } = createReplyReader();
  let threadId = input.threadId ?? '';
  let isCompleted = false;
  let failure: Error | undefined;
  let lastError: Error | undefined;
  try {
    for await (const event of events) {
      try {
        await input.onEvent(event);
      } catch (reason) {
        failure = reason instanceof Error ? reason : new Error(String(reason));
        stopped.abort(failure);
      }
      if (event.type === 'thread.started') threadId = event.thread_id;
      hear(event);
      if (event.type === 'turn.completed') isCompleted = true;
      if (event.type === 'turn.failed') failure = new Error(event.error.message);
      if (event.type === 'error') lastError = new Error(event.message);
    }
  } catch (reason) {
    throw failure ?? lastError ?? reason;
  } finally {
    // The next turn in this home waits for it, and nobody else.
    void inTurn(home, () => mergeLogs(home));
  }
  if (failure) throw failure;
  if (!isCompleted) throw new Error('Codex 未返回完成事件，任务状态未知，请勿自动重试');
  return { content: reply(), threadId };
}
