import type { RunArtifact } from '../../../../shared/records/run';
import type { ModelTraceItem, RunEventOf } from '../../../../shared/records/runEvent';
import { mergeRunEvents } from '../traceEvents';
import { answerTyping } from './answerTyping';
import { growingReply, type PresentationHost } from './growingReply';
import { stepQueue } from './stepQueue';
import { typewriterTickMs } from './streamPacing';
import { thoughtTyping } from './thoughtTyping';

/** The finished reply, which waits until everything before it has been shown. */
export type FinalReply = Pick<
  RunArtifact,
  'content' | 'createdAt' | 'events' | 'failure' | 'skillCreation'
> & { readonly runId: string };

const isThought = ({ kind, text }: ModelTraceItem) => kind === 'thinking' && Boolean(text);

/**
 * Lets answer, thoughts and steps of a run grow side by side in the thread. Once all of them have
 * been shown, the finished reply takes their place and the conversation's next message may start.
 */
export function createRunPresentation(host: PresentationHost) {
  const finals = new Map<string, FinalReply>();
  const finishedKeys = new Set<string>();
  const keysToScroll = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const schedule = () => {
    timer ??= setTimeout(tick, typewriterTickMs);
  };
  const reply = growingReply(host, (key) => {
    if (!host.isFollowing(key)) return;
    keysToScroll.add(key);
    schedule();
  });
  const answers = answerTyping(reply, schedule, tryComplete);
  const thoughts = thoughtTyping(reply, schedule, tryComplete);
  const steps = stepQueue(reply, schedule, tryComplete);
  const parts = [answers, thoughts, steps];

  const isBusy = () => keysToScroll.size > 0 || parts.some((part) => part.isBusy());
  const stopWhenIdle = () => {
    if (isBusy()) return;
    clearTimeout(timer);
    timer = undefined;
  };
  const flushScrolls = () => {
    const keys = [...keysToScroll];
    keysToScroll.clear();
    for (const key of keys) host.requestScrollToBottom(key);
  };
  function tick() {
    timer = undefined;
    for (const part of parts) part.step();
    flushScrolls();
    if (isBusy()) schedule();
  }

  const hasPendingTypewriter = (key: string): boolean => parts.some((part) => part.hasWaiting(key));

  const settle = (key: string) => {
    const final = finals.get(key);
    if (final) {
      host.holdReply(key);
      finals.delete(key);
      answers.forget(key);
      reply.write(key, ({ pendingAnswerText: _, ...message }) => ({
        ...message,
        id: crypto.randomUUID(),
        content: final.content,
        runId: final.runId,
        createdAt: final.createdAt,
        presentationPhase: final.failure ? 'failed' : 'completed',
        events: mergeRunEvents(message.events ?? [], final.events ?? []),
        ...(final.failure && { failure: final.failure }),
        ...(final.skillCreation && { skillCreation: final.skillCreation }),
      }));
    }
    if (finishedKeys.delete(key)) host.stopFollowing(key);
  };
  function tryComplete(key: string) {
    if (hasPendingTypewriter(key) || (finals.has(key) && !answers.isTyping(key))) return;
    settle(key);
    host.onComplete(key);
  }

  const addToFinishedReply = (key: string, event: RunEventOf<'model-trace'>, runId: string) =>
    host.updateMessages(key, (messages) => {
      const replies = messages.filter(({ role }) => role === 'assistant');
      const finished = replies.findLast((message) => message.runId === runId) ?? replies.at(-1);
      return messages.map((message) =>
        message === finished
          ? { ...message, events: mergeRunEvents(message.events ?? [], [event]) }
          : message,
      );
    });

  function applyModelTraceEvent(
    key: string,
    event: RunEventOf<'model-trace'>,
    runId?: string,
  ): void {
    if (runId !== undefined && !reply.find(key)) {
      addToFinishedReply(key, event, runId);
      return;
    }
    for (const item of event.items.filter(isThought)) {
      thoughts.settle(key, item.at ?? event.at, item);
    }
    steps.add(
      key,
      event.at,
      event.items.filter((item) => !isThought(item)),
    );
  }

  return {
    enqueueAssistantDelta: answers.add,
    applyAssistantSnapshot: answers.replace,
    beginFinalResponse(key: string): void {
      host.holdReply(key);
      answers.begin(key);
    },
    enqueueThinkingDelta: thoughts.add,
    applyThinkingSnapshot: thoughts.replace,
    applyModelTraceEvent,
    hasPendingTypewriter,

    finalizeAssistantMessageWhenReady(key: string, final: FinalReply): void {
      for (const event of final.events ?? []) {
        if (event.type === 'model-trace') applyModelTraceEvent(key, event);
      }
      finals.set(key, final);
      tryComplete(key);
    },

    finishRunPresentation(key: string): void {
      finishedKeys.add(key);
      tryComplete(key);
    },

    /** Shows at once what still waits, so that the next message of the conversation can start. */
    completeFinalPresentation(key: string): void {
      if (!finals.has(key)) return;
      for (const part of parts) part.showAll(key);
      settle(key);
      flushScrolls();
      stopWhenIdle();
    },

    clearRunStreamState(key?: string): void {
      for (const part of parts) part.forget(key);
      if (key === undefined) {
        finals.clear();
        finishedKeys.clear();
      } else {
        finals.delete(key);
        finishedKeys.delete(key);
      }
      stopWhenIdle();
    },
  };
}

export type RunPresentationController = ReturnType<typeof createRunPresentation>;
