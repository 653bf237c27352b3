import type { QueuedMessage } from '../../../shared/records/messageQueue';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import type { RunEvent } from '../../../shared/records/runEvent';
import { bridge } from '../../bridge/bridge';
import { CloudRunError } from '../../cloud/cloudRunState';
import { track } from '../analytics';
import { followChanges } from '../documents/followChanges';
import { followMoves } from '../documents/movedDocuments';
import { whileAgentWorks } from '../documents/openDocument';
import { flushEdits } from '../documents/saveDocument';
import { allChangesOf } from '../fileChanges';
import { noteWarning } from '../noteWarning';
import { useWorkspaceStore } from '../workspaceStore';
import { forgetLatencyMarks, markRendererLatency } from './latency';
import { forgetLostMessage, noteLostMessage } from './lostMessages';
import { messageKey } from './messageQueue';
import { buildPetRunContext } from './petState';
import type { RunFlow } from './runFlow';
import { type Run, runOutcome } from './runOutcome';
import { isPlaceholder, placeholderOf, type ThreadMessage } from './threadMessage';

const now = () => new Date().toISOString();

/** Carries one message from the queue to its reply in the thread. */
export function messageExecution(flow: RunFlow, pauseHost: (input: AgentRunInput) => void) {
  const { get, threads, presentation, scroll, pet } = flow;
  const { isCurrent, present, fail, failInCloud, takeBack } = runOutcome(flow, pauseHost);

  const writeMessages = ({ id, key, input }: Run) => {
    const { expertName, instruction, references } = input;
    const author: ThreadMessage = {
      type: 'message',
      id: crypto.randomUUID(),
      role: 'user',
      createdAt: now(),
      content: instruction,
      attachments: references,
      runId: id,
    };
    const accepted = { type: 'accepted', at: now(), summary: '任务已发送。' } as const;
    threads.updateMessages(key, (messages) => [
      ...messages.filter((message) => !isPlaceholder(message)),
      author,
      placeholderOf(id, [accepted], expertName),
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

  /** What a run changes beyond its conversation is read again; the author need not wait for it. */
  const refreshViews = ({ project }: Run, events?: readonly RunEvent[]) => {
    const report = (message: string) => (error: unknown) =>
      noteWarning(message, error, { projectId: project.id });
    bridge.refreshProjectDomain(project.id).catch(report('projectSite.domain.failed'));
    const changedPaths = allChangesOf(events).map(({ path }) => path);
    Promise.all([
      threads.isSelected(project.id) && get().refreshProjectData(project.id),
      get().refreshAllConversations(),
      followChanges(project.id, changedPaths),
      get().refreshProjectSiteAfterRun(project.id, !events || changedPaths.length > 0),
    ]).catch(report('run.views.refresh.failed'));
    useWorkspaceStore.getState().bumpFileTreeRefresh();
  };

  /** None while another run works in the conversation. Fails when there is nothing to run in. */
  const openRun = async (input: AgentRunInput, id: string): Promise<Run | undefined> => {
    const { projectId, conversationId = '' } = input;
    const project = get().projects.find((candidate) => candidate.id === projectId);
    if (!project) throw new Error('目标项目已不存在');
    const key = messageKey({ input });
    if (!threads.messagesOf(key)) {
      threads.setMessages(key, await bridge.readConversation(projectId, conversationId));
    }
    if (threads.runTokenOf(key) !== undefined) return undefined;
    return { id, key, project, conversationId, input, startedAt: Date.now() };
  };

  const carryOut = async (
    run: Run,
    work: () => Promise<RunArtifact>,
    settleFailure: (run: Run, error: unknown) => Promise<void>,
  ) => {
    begin(run);
    let events: readonly RunEvent[] | undefined;
    try {
      const artifact = await work();
      if (isCurrent(run)) {
        events = artifact.events;
        present(run, artifact);
      }
    } catch (error) {
      await settleFailure(run, error);
    } finally {
      if (isCurrent(run)) {
        threads.setRunToken(run.key);
        presentation.finishRunPresentation(run.key);
      }
      // A run that its author has stopped leaves files behind as well.
      refreshViews(run, events);
      forgetLatencyMarks(run.id);
    }
  };

  /** Fails only before the run has begun; every later failure becomes a reply. */
  async function executeQueuedMessage(message: QueuedMessage): Promise<void> {
    const { input, id } = message;
    const run = await openRun(input, input.clientRunId ?? id);
    if (!run) return;
    const work = async () => {
      // A message that has waited finds the documents as the author sees them by now.
      await flushEdits();
      return whileAgentWorks(input.projectId, async () => {
        const artifact = await bridge.runQueuedMessage(id);
        await followMoves(input.projectId, allChangesOf(artifact.events));
        return artifact;
      });
    };
    await carryOut(run, work, fail);
  }

  /** Answers once the service has taken the message, and fails when that is not certain. */
  async function startCloudRun(input: AgentRunInput): Promise<void> {
    const run = await openRun(input, input.clientRunId ?? '');
    if (!run) throw new Error('当前对话有未结束的云任务');
    const before = threads.messagesOf(run.key) ?? [];
    await new Promise<void>((resolve, reject) => {
      // Whatever the service tells of the run, it has taken it.
      const stopListening = bridge.onAgentRunEvent(({ runId }) => {
        if (runId !== run.id) return;
        forgetLostMessage(run.key);
        resolve();
      });
      const settleFailure = async (_run: Run, error: unknown) => {
        if (!(error instanceof CloudRunError) || error.accepted) return failInCloud(run, error);
        takeBack(run, before);
        if (error.submissionUnknown) noteLostMessage(run.key, input);
        reject(error);
      };
      void carryOut(run, () => bridge.startAgentRun(input), settleFailure).finally(() => {
        stopListening();
        resolve();
      });
    });
  }

  return { executeQueuedMessage, startCloudRun };
}
