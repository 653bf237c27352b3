import type { QueuedMessage } from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  conversationFailureFrom,
  describeRunFailure,
  formatFailureContent,
} from '../../../shared/runFailure';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import { track } from '../../stores/analytics';
import { useAuthStore } from '../../stores/authStore';
import { errorText } from '../../stores/errorText';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import {
  isPlaceholder,
  PLACEHOLDER_ID,
  PLACEHOLDER_TEXT,
  type ThreadMessage,
} from '../threadMessage';
import { forgetLatencyMarks, markRendererLatency } from './latency';
import { messageKey } from './messageQueue';
import { buildPetRunContext } from './petState';
import type { RunFlow } from './runFlow';
import { expertDisplayName } from './runInput';
import { stoppedReplyId } from './stopRun';

const STOPPED_ELSEWHERE = '任务已停止，队列已暂停';
const FAILED = '执行失败，队列已暂停，请检查结果后继续';
const STOP_CODES: ReadonlySet<string> = new Set(['run_cancelled_by_user', 'run_stopped_by_guard']);

/** One run, as the steps of this file hand it on. */
interface Run {
  readonly id: string;
  readonly key: string;
  readonly project: ListedProject;
  readonly conversationId: string;
  readonly input: AgentRunInput;
  readonly startedAt: number;
}

const now = () => new Date().toISOString();

const changedPathsOf = (events: readonly RunEvent[] = []) =>
  events.flatMap((event) =>
    event.type === 'file-change' ? event.changes.map(({ path }) => path) : [],
  );

/** Carries one message from the queue to its reply in the thread. */
export function messageExecution(flow: RunFlow, pauseHost: (input: AgentRunInput) => void) {
  const { get, writeState, threads, presentation, scroll, pet, pauseReasons, currentKey } = flow;
  /** The author's stop takes the token away: whatever the run still brings is then ignored. */
  const isCurrent = ({ key, id }: Run) => threads.runTokenOf(key) === id;

  const writeMessages = ({ id, key, input }: Run) => {
    const { localExpertId, expertId, instruction, references } = input;
    const expertName = expertDisplayName(localExpertId ?? expertId, get().experts);
    const author: ThreadMessage = {
      type: 'message',
      id: crypto.randomUUID(),
      role: 'user',
      createdAt: now(),
      content: instruction,
      attachments: references,
    };
    const placeholder: ThreadMessage = {
      type: 'message',
      id: PLACEHOLDER_ID,
      role: 'assistant',
      createdAt: now(),
      content: PLACEHOLDER_TEXT,
      runId: id,
      presentationPhase: 'processing',
      events: [{ type: 'accepted', at: now(), summary: '任务已发送。' }],
      ...(expertName && { expertName }),
    };
    threads.updateMessages(key, (messages) => [
      ...messages.filter((message) => !isPlaceholder(message)),
      author,
      placeholder,
    ]);
  };

  const begin = (run: Run) => {
    const { id, key, project, conversationId, input } = run;
    threads.markRead(key);
    pet.setContext(buildPetRunContext(project, key, id, input.instruction));
    markRendererLatency(key, id, 'renderer.run.submit', {
      source: 'manual',
      instructionLength: input.instruction.length,
    });
    presentation.clearRunStreamState(key);
    threads.rememberRun(id, key, { isNew: true });
    scroll.follow(key);
    scroll.clearThreadScrollPosition(key);
    threads.setRunToken(key, id);
    threads.setStatus(project.id, conversationId, 'running');
    pet.set('running', 'agent-run-started');
    track(
      'run_started',
      {
        source: 'manual',
        model: input.model ?? '',
        skillCount: input.skillNames.length,
        referenceCount: input.references.length,
      },
      id,
    );
    writeMessages(run);
    bridge.recordInvitationMessage().catch(() => {});
    scroll.requestThreadScrollToBottom(key);
  };

  const present = (run: Run, artifact: RunArtifact) => {
    const { key, project, conversationId, input } = run;
    const { content, events, failure, skillCreation } = artifact;
    const runId = artifact.runId ?? run.id;
    if (threads.isSelected(project.id)) {
      writeState({
        artifacts: [artifact, ...get().artifacts.filter(({ id }) => id !== artifact.id)],
      });
    }
    presentation.applyAssistantSnapshot(key, content);
    presentation.finalizeAssistantMessageWhenReady(key, {
      content,
      runId,
      ...(events && { events }),
      ...(failure && { failure }),
      ...(skillCreation && { skillCreation }),
    });
    threads.rememberRun(runId, key);
    markRendererLatency(key, run.id, 'renderer.response.start', { contentLength: content.length });
    presentation.beginFinalResponse(key);
    threads.setStatus(project.id, conversationId, 'idle');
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

  const readThread = ({ project, conversationId }: Run) =>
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
    const events = threads.messagesOf(key)?.find(isPlaceholder)?.events ?? [];
    presentation.clearRunStreamState(key);
    const failure = conversationFailureFrom(id, describeRunFailure({ error, events }));
    const { errorCode, failureStage, failureReason, failedToolName } = failure;
    track(
      'run_failed',
      {
        source: 'manual',
        durationMs: Date.now() - run.startedAt,
        errorCode,
        failureStage,
        failureReason,
        ...(failedToolName && { failedToolName }),
        result: 'error',
      },
      id,
    );
    if (stored?.some((message) => message.runId === id && message.failure)) {
      threads.setMessages(key, stored);
    } else {
      const content = formatFailureContent({ ...failure, writtenFiles: changedPathsOf(events) });
      threads.updateMessages(key, (messages) =>
        messages.map((message) =>
          isPlaceholder(message)
            ? {
                ...message,
                id: `failed-${id}`,
                presentationPhase: 'failed',
                content,
                events: [{ type: 'error', at: now(), message: '执行失败' }],
                failure,
              }
            : message,
        ),
      );
    }
    threads.setStatus(project.id, conversationId, 'failed');
    pet.set('failed', 'agent-run-failed');
  };

  /** The host keeps what a stopped run had said and written. */
  const settleStoppedHere = ({ id, key }: Run, stored: readonly ThreadMessage[] = []) => {
    const reply = stored.find(({ runId, failure }) => runId === id && failure);
    if (!reply) return;
    threads.updateMessages(key, (messages) =>
      messages.map((message) => (message.id === stoppedReplyId(id) ? reply : message)),
    );
  };

  const fail = async (run: Run, error: unknown) => {
    const stored = await readThread(run);
    if (!isCurrent(run)) {
      settleStoppedHere(run, stored);
      return;
    }
    const isStop =
      errorText(error).includes(`RunCancelledError: Run cancelled: ${run.id}`) &&
      stored?.some(
        ({ runId, failure }) => runId === run.id && STOP_CODES.has(failure?.errorCode ?? ''),
      );
    if (isStop && stored) settleStoppedElsewhere(run, stored);
    else settleFailure(run, error, stored);
  };

  /** What a run changes beyond its conversation is read again; the author need not wait for it. */
  const refreshViews = ({ project }: Run, events?: readonly RunEvent[]) => {
    const report = (message: string) => (error: unknown) => {
      bridge
        .logDevEvent({
          scope: 'renderer.runtime',
          message,
          level: 'warn',
          data: { projectId: project.id, message: errorText(error) },
        })
        .catch(() => {});
    };
    bridge.refreshProjectDomain(project.id).catch(report('projectSite.domain.failed'));
    Promise.all([
      threads.isSelected(project.id) && get().refreshProjectData(project.id),
      get().refreshAllConversations(),
      get().reloadOpenFile(project.id, changedPathsOf(events)),
    ]).catch(report('run.views.refresh.failed'));
    useWorkspaceStore.getState().bumpFileTreeRefresh();
  };

  /** Fails only before the run has begun; every later failure becomes a reply. */
  return async function executeQueuedMessage(message: QueuedMessage): Promise<void> {
    const { input } = message;
    const { projectId, conversationId = '', clientRunId: id = message.id } = input;
    const project = get().projects.find((candidate) => candidate.id === projectId);
    if (!project) throw new Error('目标项目已不存在');
    const key = messageKey(message);
    if (!threads.messagesOf(key)) {
      threads.setMessages(key, await bridge.readConversation(projectId, conversationId));
    }
    if (threads.runTokenOf(key) !== undefined) return;
    const run: Run = { id, key, project, conversationId, input, startedAt: Date.now() };
    begin(run);
    let events: readonly RunEvent[] | undefined;
    try {
      const artifact = await bridge.runQueuedMessage(message.id);
      if (isCurrent(run)) {
        events = artifact.events;
        present(run, artifact);
      }
    } catch (error) {
      await fail(run, error);
    } finally {
      if (isCurrent(run)) {
        threads.setRunToken(key);
        presentation.finishRunPresentation(key);
        refreshViews(run, events);
      }
      forgetLatencyMarks(id);
    }
  };
}
