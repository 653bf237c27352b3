import type { RunEventPayload } from '../../../shared/records/run';
import type { PushedRunEvent, RunEvent } from '../../../shared/records/runEvent';
import { useWorkspaceStore } from '../workspaceStore';
import { isAsked, showEarlierReplies, showStoredMessages } from './earlierReplies';
import { type LatencyPhase, markRendererLatency } from './latency';
import type { RunFlow } from './runFlow';
import { isPlaceholder } from './threadMessage';
import { appendMessageEvent } from './traceEvents';

const TREE_REFRESH_SPACING = 1000;

/** Brings each event of a run to the conversation in which the run works. */
export function runEventDispatch(flow: RunFlow) {
  const { get, threads, presentation, scroll } = flow;
  let treeRefreshedAt = 0;

  const refreshFileTree = () => {
    if (Date.now() - treeRefreshedAt <= TREE_REFRESH_SPACING) return;
    treeRefreshedAt = Date.now();
    useWorkspaceStore.getState().bumpFileTreeRefresh();
  };

  const append = (key: string, event: RunEvent) => {
    threads.updateMessages(key, (messages) =>
      messages.map((message) =>
        isPlaceholder(message)
          ? { ...message, events: appendMessageEvent(message.events ?? [], event) }
          : message,
      ),
    );
    if (scroll.isFollowing(key)) scroll.requestThreadScrollToBottom(key);
  };

  const dispatch = (key: string, runId: string, event: PushedRunEvent) => {
    const { type: eventType } = event;
    const mark = (phase: LatencyPhase, sizes: Readonly<Record<string, number>>) =>
      markRendererLatency(key, runId, phase, { eventType, ...sizes });
    switch (event.type) {
      case 'assistant-delta':
        mark('renderer.stream.assistant.first_event', { deltaLength: event.delta.length });
        return presentation.enqueueAssistantDelta(key, event);
      case 'assistant-snapshot':
        mark('renderer.stream.assistant.first_event', { contentLength: event.content.length });
        return presentation.applyAssistantSnapshot(key, event.content);
      case 'thinking-delta':
        mark('renderer.stream.thinking.first_event', { deltaLength: event.delta.length });
        return presentation.enqueueThinkingDelta(key, event);
      case 'thinking-snapshot':
        mark('renderer.stream.thinking.first_event', { contentLength: event.content.length });
        return presentation.applyThinkingSnapshot(key, event);
      case 'model-trace':
        return presentation.applyModelTraceEvent(key, event);
      case 'accepted':
        if (!isAsked(threads.messagesOf(key), runId)) void showStoredMessages(flow, key, runId);
        break;
      case 'ask-user':
        threads.setAskUserPending(key, true);
        break;
      case 'ask-user-answer':
      case 'ask-user-timeout':
        threads.setAskUserPending(key, false);
        break;
      case 'tool':
        if (event.name === 'goal.round') void showEarlierReplies(flow, key, runId);
        break;
      case 'file-change':
        refreshFileTree();
        break;
    }
    append(key, event);
  };

  return ({ runId, event }: RunEventPayload): void => {
    const running = Object.entries(get().runningRunTokens).find(([, token]) => token === runId);
    if (running) {
      dispatch(running[0], runId, event);
      return;
    }
    // Of a run that has ended only its late steps are still wanted.
    const key = threads.keyOfRun(runId);
    if (key !== undefined && event.type === 'model-trace') {
      presentation.applyModelTraceEvent(key, event, runId);
    }
  };
}
