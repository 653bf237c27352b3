import type { DesktopAuthState } from '../../shared/records/account';
import type { ProjectFileChange } from '../../shared/records/file';
import type { AnswerReception, RunCancellation } from '../../shared/records/run';
import type { QuestionAnswer } from '../../shared/records/runEvent';
import { localAiBridge } from '../relay/localAiBridge';
import type { AskUserBroker } from './brokers/askUserBroker';
import type { PromptAssemblyOptions } from './prompts/openClawPrompt';
import type { SpentLimits } from './run/stopLoss';

/** How every stopped run ends. The pages know it by this text, whatever the bridge puts before it. */
export class RunCancelledError extends Error {
  override readonly name = 'RunCancelledError';

  constructor(
    runId: string,
    /** For the author, unless the stop was theirs. */
    readonly because?: string,
  ) {
    super(`Run cancelled: ${runId}`);
  }
}

export interface ActiveAgentRun {
  readonly runId: string;
  readonly projectId: string;
  /** The run that this one works for. */
  readonly parentRunId?: string;
  /** Aborted once, when the run is to stop, and with it whatever the run is waiting for. */
  readonly stop: AbortController;
  /** Why it was stopped, if its author did not do it. */
  stoppedBecause?: string | undefined;
  /** What it has used up. A long work takes that away at each of its stages, and the limits count anew. */
  spent?: SpentLimits | undefined;
  /** What it had done to the files when the last round of its goal ended. */
  changes?: readonly ProjectFileChange[];
  /** What its first step is told of the work's archive. */
  archive?: Promise<Partial<PromptAssemblyOptions>> | undefined;
  /** The documents that it was told to read again. */
  toldUnseen?: readonly string[];
  /** In what the work's documents were written when it began. */
  files?: Pick<PromptAssemblyOptions, 'otherEncodings' | 'traditional'>;
  /** Where a run may last as long as it gets somewhere: whether it has, since this was last asked. */
  hasGotOn?: () => Promise<boolean>;
  /** What the agent has said so far in its current turn. */
  streamedAssistantText: string;
  /** Takes the author's answers while the agent can ask. */
  questions?: AskUserBroker;
}

/** The runs that are at work or still unwinding. While there are any, the window must not reload. */
export const activeAgentRuns = new Map<string, ActiveAgentRun>();

export function registerRun(run: Pick<ActiveAgentRun, 'runId' | 'projectId' | 'parentRunId'>) {
  const active: ActiveAgentRun = {
    ...run,
    stop: new AbortController(),
    streamedAssistantText: '',
  };
  activeAgentRuns.set(run.runId, active);
  return active;
}

export function throwIfCancelled({ runId, stop, stoppedBecause }: ActiveAgentRun): void {
  if (stop.signal.aborted) throw new RunCancelledError(runId, stoppedBecause);
}

const childrenOf = (runId: string) =>
  [...activeAgentRuns.values()].filter(
    (run) => run.parentRunId === runId && run.runId !== runId && !run.stop.signal.aborted,
  );

/** Stops a run and all that works for it. The run itself leaves the registry once it has unwound. */
export async function cancelAgentRun(runId: string, because?: string): Promise<RunCancellation> {
  const run = activeAgentRuns.get(runId);
  if (!run) {
    return {
      cancelled: false,
      runId,
      reason: '未找到正在运行的任务，可能已经结束或尚未进入主进程。',
    };
  }
  if (!run.stop.signal.aborted) run.stoppedBecause = because;
  run.stop.abort();
  localAiBridge.finishRun(runId);
  await Promise.all(childrenOf(runId).map((child) => cancelAgentRun(child.runId, because)));
  return { cancelled: true, runId };
}

export function answerAskUserQuestion(
  runId: string,
  requestId: string,
  answers: readonly QuestionAnswer[],
): AnswerReception {
  const questions = activeAgentRuns.get(runId)?.questions;
  if (!questions) return { accepted: false, reason: 'run_not_waiting' };
  return questions.answer(requestId, answers)
    ? { accepted: true, reason: '' }
    : { accepted: false, reason: 'request_not_pending' };
}

/** Nothing goes on under an account that is no longer the one at work. */
export async function handleDesktopAuthStateChange({ status }: DesktopAuthState): Promise<void> {
  localAiBridge.revokeAll();
  const because =
    status === 'signed-in'
      ? '登录账号已变化，本次运行随之停止。'
      : '登录已退出或失效，本次运行随之停止。重新登录后可以继续。';
  await Promise.all([...activeAgentRuns.keys()].map((runId) => cancelAgentRun(runId, because)));
}

export const STOPPED_FOR_UPDATE =
  '工作台要安装更新，本次运行随之停止。更新后回复「继续」，就从当前的文件接着写。';

/** For a host that is about to be replaced: answers how many runs it stopped, and waits for none. */
export async function shutdownAgentProcesses(): Promise<number> {
  const runs = [...activeAgentRuns.values()];
  for (const run of runs) {
    if (!run.stop.signal.aborted) run.stoppedBecause = STOPPED_FOR_UPDATE;
    run.stop.abort();
    activeAgentRuns.delete(run.runId);
  }
  await localAiBridge.close();
  return runs.length;
}
