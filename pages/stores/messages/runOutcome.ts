import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import {
  conversationFailureFrom,
  describeRunFailure,
  formatFailureContent,
  STOPPED_BY_AUTHOR,
  wasStoppedByAuthor,
} from '../../../shared/runFailure';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { track } from '../analytics';
import { useAuthStore } from '../authStore';
import { asSentence, errorText } from '../errorText';
import { changedPathsOf } from '../fileChanges';
import { markRendererLatency } from './latency';
import { buildPetRunContext } from './petState';
import type { RunFlow } from './runFlow';
import { isPlaceholder, stoppedMessageId, type ThreadMessage } from './threadMessage';

const STOPPED_ELSEWHERE = '任务已停止，队列已暂停';
const FAILED = '执行失败，队列已暂停，请检查结果后继续';
const STOP_CODES: ReadonlySet<string> = new Set([STOPPED_BY_AUTHOR, 'run_stopped_by_guard']);

/** One run, as its steps hand it on. */
export interface Run {
  readonly id: string;
  readonly key: string;
  readonly project: ListedProject;
  readonly conversationId: string;
  readonly input: AgentRunInput;
  readonly startedAt: number;
}

/** Brings what became of a run into the thread: its reply, or why there is none. */
export function runOutcome(flow: RunFlow, pauseHost: (input: AgentRunInput) => void) {
  const { get, threads, presentation, scroll, pet, pauseReasons, currentKey } = flow;
  /** The author's stop takes the token away: whatever the run still brings is then ignored. */
  const isCurrent = ({ key, id }: Run) => threads.runTokenOf(key) === id;

  const present = (run: Run, artifact: RunArtifact) => {
    const { key, project, conversationId, input } = run;
    const { content, createdAt, events, failure, skillCreation } = artifact;
    const runId = artifact.runId ?? run.id;
    presentation.applyAssistantSnapshot(key, content);
    presentation.finalizeAssistantMessageWhenReady(key, {
      content,
      runId,
      createdAt,
      ...(events && { events }),
      ...(failure && { failure }),
      ...(skillCreation && { skillCreation }),
    });
    threads.rememberRun(runId, key);
    markRendererLatency(key, run.id, 'renderer.response.start', { contentLength: content.length });
    presentation.beginFinalResponse(key);
    threads.setStatus(project.id, conversationId, 'idle');
    if (wasStoppedByAuthor(events)) {
      pet.set('idle', 'agent-run-cancelled');
      return;
    }
    track(
      'run_completed',
      {
        source: 'manual',
        durationMs: Date.now() - run.startedAt,
        outputLength: content.length,
        eventCount: events?.length ?? 0,
        result: 'success',
      },
      run.id,
    );
    pet.setContext(buildPetRunContext(project, key, runId, artifact.title || input.instruction));
    threads.markUnread(key, currentKey());
    pet.flash('jumping', 'agent-run-completed');
  };

  const readThread = ({
    project,
    conversationId,
  }: Run): Promise<readonly ThreadMessage[] | undefined> =>
    bridge.readConversation(project.id, conversationId).catch(() => undefined);

  /** Another window, the stop-loss guard or a change of account may have stopped the run. */
  const settleStoppedElsewhere = (run: Run, messages: readonly ThreadMessage[]) => {
    const { key, project, conversationId, id } = run;
    pauseReasons.set(key, STOPPED_ELSEWHERE);
    presentation.clearRunStreamState(key);
    threads.setMessages(key, messages);
    threads.setStatus(project.id, conversationId, 'idle');
    pet.set('idle', 'agent-run-cancelled');
    track('run_cancelled', { result: 'cancelled' }, id);
  };

  const settleFailure = (
    run: Run,
    error: unknown,
    stored: readonly ThreadMessage[] | undefined,
  ) => {
    const { id, key, project, conversationId, input } = run;
    pauseReasons.set(key, FAILED);
    pauseHost(input);
    useAuthStore.getState().handleAuthenticationFailure(error);
    const { events = [], pendingAnswerText: unfinishedReply } =
      threads.messagesOf(key)?.find(isPlaceholder) ?? {};
    presentation.clearRunStreamState(key);
    const failure = conversationFailureFrom(id, describeRunFailure({ error, events }));
    const { errorCode, failureStage } = failure;
    track(
      'run_failed',
      {
        source: 'manual',
        durationMs: Date.now() - run.startedAt,
        errorCode,
        failureStage,
        result: 'error',
      },
      id,
    );
    if (stored?.some((message) => message.runId === id && message.failure)) {
      threads.setMessages(key, stored);
    } else {
      const writtenFiles = changedPathsOf(events);
      const content = formatFailureContent({ ...failure, writtenFiles, unfinishedReply });
      threads.updateMessages(key, (messages) =>
        messages.map((message) =>
          isPlaceholder(message)
            ? {
                ...message,
                id: `failed-${id}`,
                presentationPhase: 'failed',
                content,
                events: [{ type: 'error', at: new Date().toISOString(), message: '执行失败' }],
                failure,
              }
            : message,
        ),
      );
    }
    threads.setStatus(project.id, conversationId, 'failed');
    pet.set('failed', 'agent-run-failed');
  };

  /** What a run had written when its author stopped it is known only once it has come to its end. */
  const showWrittenFiles = async (run: Run) => {
    const stored = await readThread(run);
    const { events = [] } = stored?.find(({ runId, failure }) => runId === run.id && failure) ?? {};
    const changes = events.filter(({ type }) => type === 'file-change');
    if (changes.length === 0) return;
    threads.updateMessages(run.key, (messages) =>
      messages.map((message) =>
        message.id === stoppedMessageId(run.id)
          ? { ...message, events: [...(message.events ?? []), ...changes] }
          : message,
      ),
    );
    requestAnimationFrame(scroll.keepEndInView);
  };

  const fail = async (run: Run, error: unknown) => {
    if (!isCurrent(run)) return showWrittenFiles(run);
    const stored = await readThread(run);
    if (!isCurrent(run)) return;
    scroll.holdReply(run.key);
    const isStop =
      errorText(error).includes(`RunCancelledError: Run cancelled: ${run.id}`) &&
      stored?.some(
        ({ runId, failure }) => runId === run.id && STOP_CODES.has(failure?.errorCode ?? ''),
      );
    if (isStop && stored) settleStoppedElsewhere(run, stored);
    else settleFailure(run, error, stored);
  };

  /** The message never reached the service, or nobody knows: the thread is as it was. */
  const takeBack = (run: Run, before: readonly ThreadMessage[]) => {
    if (!isCurrent(run)) return;
    presentation.clearRunStreamState(run.key);
    threads.setMessages(run.key, before);
    threads.setStatus(run.project.id, run.conversationId, 'idle');
    pet.set('idle', 'agent-run-cancelled');
  };

  /** The service keeps what came of its runs. Only one that seems to go on needs a word. */
  const failInCloud = async (run: Run, error: unknown) => {
    if (!isCurrent(run)) return;
    const stored = await readThread(run);
    if (!isCurrent(run)) return;
    const isFailed = stored?.at(-1)?.presentationPhase === 'failed';
    presentation.clearRunStreamState(run.key);
    scroll.holdReply(run.key);
    if (stored) threads.setMessages(run.key, stored);
    threads.setStatus(run.project.id, run.conversationId, isFailed ? 'failed' : 'idle');
    pet.set('failed', 'agent-run-failed');
    if (isFailed) return;
    get().showNotice(
      '云任务状态需确认',
      `${asSentence(errorText(error))}已受理的云任务可能仍在执行，请重新打开对话确认状态。`,
      0,
    );
  };

  return { isCurrent, present, fail, failInCloud, takeBack };
}
