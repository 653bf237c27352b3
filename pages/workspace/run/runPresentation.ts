import type { RunFailureRecord, SkillCreationResult } from '../../../shared/records/run';
import type { ModelTraceItem, RunEvent, RunEventOf } from '../../../shared/records/runEvent';
import { isPlaceholder, PLACEHOLDER_TEXT, type ThreadMessage } from '../threadMessage';
import { nextTypewriterChunk, typewriterTickMs } from './streamPacing';
import { commonPrefixLength, dedupeStreamDelta } from './streamRepeats';
import { appendMessageEvent, isSameThought, mergeRunEvents, traceItemsOf } from './traceEvents';

/** What the controller needs of the store that holds the threads. */
export interface PresentationHost {
  readonly messagesOf: (key: string) => readonly ThreadMessage[];
  readonly updateMessages: (
    key: string,
    change: (messages: readonly ThreadMessage[]) => readonly ThreadMessage[],
  ) => void;
  readonly isFollowing: (key: string) => boolean;
  readonly requestScrollToBottom: (key: string) => void;
  readonly stopFollowing: (key: string) => void;
  readonly onComplete: (key: string) => void;
}

/** The finished reply, which waits until everything before it has been shown. */
export interface FinalReply {
  readonly content: string;
  readonly runId: string;
  readonly events?: readonly RunEvent[];
  readonly failure?: RunFailureRecord;
  readonly skillCreation?: SkillCreationResult;
}

interface Thought {
  readonly at: string;
  readonly title?: string;
  readonly reasoningSource?: string;
}

interface ThoughtStream extends Thought {
  /** Received and not yet shown. */
  waiting: string;
  isAuthoritative: boolean;
}

interface Stream {
  /** Answer text that was received and not yet typed out. */
  answer: string;
  /** As much of it as the author has watched coming in while the run worked. */
  watched: string;
  isAuthoritative: boolean;
  messageId?: string;
  isResponding: boolean;
  isFinished: boolean;
  final?: FinalReply;
  readonly thoughts: Map<string, ThoughtStream>;
  /** Steps of the agent that wait to appear, one each tick. */
  trace: readonly { readonly at: string; readonly item: ModelTraceItem }[];
}

const newStream = (): Stream => ({
  answer: '',
  watched: '',
  isAuthoritative: false,
  isResponding: false,
  isFinished: false,
  thoughts: new Map(),
  trace: [],
});

const isSameStep = (shown: ModelTraceItem | undefined, item: ModelTraceItem) =>
  shown !== undefined &&
  shown.status === item.status &&
  shown.output === item.output &&
  shown.text === item.text;

const hasWaitingThought = ({ thoughts }: Stream) =>
  [...thoughts.values()].some(({ waiting }) => waiting !== '');

const hasWaiting = (stream: Stream) =>
  stream.answer !== '' || stream.trace.length > 0 || hasWaitingThought(stream);

/**
 * Turns the stream of a run into the reply that the thread shows. While the run works, the answer
 * is only kept as pending text, and thoughts and steps appear one by one. When the result is there
 * the rest of the answer is typed out, and at the end the finished reply takes the placeholder's place. Only
 * then is the conversation reported complete, so that its next message can start.
 */
export function createRunPresentation(host: PresentationHost) {
  const streams = new Map<string, Stream>();
  const keysToScroll = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const streamOf = (key: string): Stream => {
    const stream = streams.get(key) ?? newStream();
    streams.set(key, stream);
    return stream;
  };
  const placeholderOf = (key: string) => host.messagesOf(key).find(isPlaceholder);

  const write = (key: string, change: (message: ThreadMessage) => ThreadMessage) => {
    if (!placeholderOf(key)) return;
    host.updateMessages(key, (messages) =>
      messages.map((message) => (isPlaceholder(message) ? change(message) : message)),
    );
  };
  const writeEvents = (key: string, change: (events: readonly RunEvent[]) => readonly RunEvent[]) =>
    write(key, (message) => ({ ...message, events: change(message.events ?? []) }));

  const schedule = () => {
    timer ??= setTimeout(tick, typewriterTickMs);
  };
  const scroll = (key: string) => {
    if (!host.isFollowing(key)) return;
    keysToScroll.add(key);
    schedule();
  };
  const flushScrolls = () => {
    const keys = [...keysToScroll];
    keysToScroll.clear();
    for (const key of keys) host.requestScrollToBottom(key);
  };

  const isBusy = () =>
    keysToScroll.size > 0 ||
    [...streams.values()].some(
      (stream) =>
        (stream.isResponding && stream.answer !== '') ||
        stream.trace.length > 0 ||
        hasWaitingThought(stream),
    );
  const stopWhenIdle = () => {
    if (isBusy()) return;
    clearTimeout(timer);
    timer = undefined;
  };
  const tick = () => {
    timer = undefined;
    for (const [key, stream] of [...streams]) {
      if (stream.isResponding && stream.answer) answerStep(key, stream);
      for (const [itemId, thought] of [...stream.thoughts]) {
        if (thought.waiting) thinkingStep(key, itemId, thought);
      }
      if (stream.trace.length > 0) traceStep(key, stream);
    }
    flushScrolls();
    if (isBusy()) schedule();
  };

  // The answer

  const shownAnswer = (key: string) => {
    const content = placeholderOf(key)?.content ?? '';
    return content === PLACEHOLDER_TEXT ? '' : content;
  };
  const forgetAnswer = (stream: Stream) => {
    stream.answer = '';
    stream.watched = '';
    stream.isAuthoritative = false;
    stream.isResponding = false;
    stream.isFinished = false;
    delete stream.messageId;
    delete stream.final;
  };
  const answerStep = (key: string, stream: Stream) => {
    const { chunk, rest } = nextTypewriterChunk(stream.answer);
    stream.answer = rest;
    write(key, (message) => ({ ...message, content: message.content + chunk }));
    scroll(key);
    if (!rest) tryComplete(key);
  };
  const addAnswer = (key: string, stream: Stream, text: string) => {
    if (!text) return;
    const isFirst = !stream.answer && !shownAnswer(key);
    stream.answer += text;
    if (!stream.isResponding) {
      const pendingAnswerText = stream.answer;
      write(key, (message) => ({ ...message, pendingAnswerText }));
      return;
    }
    if (isFirst) answerStep(key, stream);
    schedule();
  };

  function enqueueAssistantDelta(
    key: string,
    { messageId, delta }: Pick<RunEventOf<'assistant-delta'>, 'messageId' | 'delta'>,
  ): void {
    const stream = streamOf(key);
    if (stream.messageId !== undefined && stream.messageId !== messageId) {
      forgetAnswer(stream);
      write(key, ({ pendingAnswerText: _, ...message }) => ({ ...message, content: '' }));
    }
    stream.messageId = messageId;
    const known = shownAnswer(key) + stream.answer;
    addAnswer(key, stream, dedupeStreamDelta(known, delta, stream));
    stream.watched = stream.answer;
  }

  function applyAssistantSnapshot(key: string, { content }: { readonly content: string }): void {
    const stream = streamOf(key);
    if (!stream.isResponding) {
      stream.isAuthoritative = true;
      stream.answer = content;
      write(key, (message) => ({ ...message, pendingAnswerText: content }));
      return;
    }
    const known = shownAnswer(key) + stream.answer;
    if (content.startsWith(known)) {
      stream.isAuthoritative = true;
      addAnswer(key, stream, content.slice(known.length));
      return;
    }
    forgetAnswer(stream);
    stream.isAuthoritative = true;
    write(key, (message) => ({ ...message, content }));
  }

  // Thoughts

  const shownThought = (key: string, itemId: string) =>
    traceItemsOf(placeholderOf(key)?.events).find(({ id }) => id === itemId)?.text ?? '';

  const writeThought = (key: string, id: string, text: string, thought: Thought) => {
    const { at, title, reasoningSource } = thought;
    writeEvents(key, (events) => {
      const known = traceItemsOf(events).find((item) => item.id === id);
      const item: ModelTraceItem = {
        ...known,
        id,
        at,
        kind: 'thinking',
        title: title ?? known?.title ?? '思考',
        text,
        ...(reasoningSource && { reasoningSource }),
      };
      return appendMessageEvent(events, { type: 'model-trace', at, items: [item] });
    });
    scroll(key);
  };
  const thinkingStep = (key: string, itemId: string, thought: ThoughtStream) => {
    const { chunk, rest } = nextTypewriterChunk(thought.waiting);
    thought.waiting = rest;
    writeThought(key, itemId, shownThought(key, itemId) + chunk, thought);
    if (!rest) tryComplete(key);
  };
  const addThought = (key: string, itemId: string, text: string, details: Thought) => {
    const stream = streamOf(key);
    const thought = stream.thoughts.get(itemId) ?? {
      ...details,
      waiting: '',
      isAuthoritative: false,
    };
    stream.thoughts.set(itemId, thought);
    if (!text) return thought;
    // The first piece of a thought appears at once, later ones are typed.
    if (!thought.waiting && !shownThought(key, itemId)) writeThought(key, itemId, text, details);
    else {
      thought.waiting += text;
      schedule();
    }
    return thought;
  };
  const knownThought = (key: string, itemId: string) =>
    shownThought(key, itemId) + (streams.get(key)?.thoughts.get(itemId)?.waiting ?? '');

  function enqueueThinkingDelta(key: string, event: Omit<RunEventOf<'thinking-delta'>, 'type'>) {
    const { itemId, delta } = event;
    const isAuthoritative = streams.get(key)?.thoughts.get(itemId)?.isAuthoritative ?? false;
    const text = dedupeStreamDelta(knownThought(key, itemId), delta, { isAuthoritative });
    addThought(key, itemId, text, event);
  }

  function applyThinkingSnapshot(
    key: string,
    event: Omit<RunEventOf<'thinking-snapshot'>, 'type'>,
  ): void {
    const { itemId, content } = event;
    const known = knownThought(key, itemId);
    if (!content.startsWith(known)) {
      streams.get(key)?.thoughts.delete(itemId);
      writeThought(key, itemId, '', event);
      addThought(key, itemId, content, event).isAuthoritative = true;
      return;
    }
    addThought(key, itemId, content.slice(known.length), event).isAuthoritative = true;
  }

  // Steps of the agent

  const showItem = (key: string, at: string, item: ModelTraceItem) => {
    writeEvents(key, (events) =>
      appendMessageEvent(events, { type: 'model-trace', at, items: [item] }),
    );
    scroll(key);
  };
  const traceStep = (key: string, stream: Stream) => {
    const [next, ...rest] = stream.trace;
    stream.trace = rest;
    if (next) showItem(key, next.at, next.item);
    if (rest.length === 0) tryComplete(key);
  };
  const queueItems = (key: string, at: string, items: readonly ModelTraceItem[]) => {
    const stream = streamOf(key);
    const shown = new Map(
      traceItemsOf(placeholderOf(key)?.events).map((item) => [item.id, item] as const),
    );
    // The finished run brings every step again: what stands there already need not wait in line.
    const added = items.filter((item) => !isSameStep(shown.get(item.id), item));
    const isIdle = stream.trace.length === 0;
    stream.trace = [...stream.trace, ...added.map((item) => ({ at, item }))];
    if (stream.trace.length === 0) return;
    if (isIdle) traceStep(key, stream);
    schedule();
  };

  /** The same thought may come live under one id and in the trace under another. */
  const resolveThoughtId = (key: string, { id, text = '' }: ModelTraceItem) =>
    traceItemsOf(placeholderOf(key)?.events).find(
      (item) => item.kind === 'thinking' && isSameThought(knownThought(key, item.id), text),
    )?.id ?? id;

  const addToFinishedReply = (key: string, event: RunEventOf<'model-trace'>, runId: string) =>
    host.updateMessages(key, (messages) => {
      const replies = messages.filter(({ role }) => role === 'assistant');
      const reply = replies.findLast((message) => message.runId === runId) ?? replies.at(-1);
      return messages.map((message) =>
        message === reply
          ? { ...message, events: mergeRunEvents(message.events ?? [], [event]) }
          : message,
      );
    });

  function applyModelTraceEvent(
    key: string,
    event: RunEventOf<'model-trace'>,
    runId?: string,
  ): void {
    if (runId !== undefined && !placeholderOf(key)) {
      addToFinishedReply(key, event, runId);
      return;
    }
    const isThought = ({ kind, text }: ModelTraceItem) => kind === 'thinking' && Boolean(text);
    for (const item of event.items.filter(isThought)) {
      applyThinkingSnapshot(key, {
        at: item.at ?? event.at,
        itemId: resolveThoughtId(key, item),
        content: item.text ?? '',
        ...(item.title && { title: item.title }),
        ...(item.reasoningSource && { reasoningSource: item.reasoningSource }),
      });
    }
    queueItems(
      key,
      event.at,
      event.items.filter((item) => !isThought(item)),
    );
  }

  // The end

  const applyFinal = (key: string, stream: Stream) => {
    const { final } = stream;
    if (!final) return;
    delete stream.final;
    stream.isResponding = false;
    write(key, ({ pendingAnswerText: _, ...message }) => ({
      ...message,
      id: crypto.randomUUID(),
      content: final.content,
      runId: final.runId,
      presentationPhase: final.failure ? 'failed' : 'completed',
      events: mergeRunEvents(message.events ?? [], final.events ?? []),
      ...(final.failure && { failure: final.failure }),
      ...(final.skillCreation && { skillCreation: final.skillCreation }),
    }));
  };
  const settleFinished = (key: string, stream: Stream) => {
    if (!stream.isFinished) return;
    stream.isFinished = false;
    host.stopFollowing(key);
  };
  const tryComplete = (key: string) => {
    const stream = streamOf(key);
    if (hasWaiting(stream) || (stream.final && !stream.isResponding)) return;
    applyFinal(key, stream);
    settleFinished(key, stream);
    host.onComplete(key);
  };

  function beginFinalResponse(key: string): void {
    const stream = streamOf(key);
    if (stream.isResponding) return;
    stream.isResponding = true;
    // What the author has already seen stands at once; only the rest is typed.
    const seen = commonPrefixLength(stream.watched, stream.answer);
    const content = stream.answer.slice(0, seen);
    stream.answer = stream.answer.slice(seen);
    write(key, ({ pendingAnswerText: _, ...message }) => ({
      ...message,
      content,
      presentationPhase: 'responding',
    }));
    scroll(key);
    if (stream.answer) answerStep(key, stream);
    else tryComplete(key);
    if (stream.answer) schedule();
  }

  function finalizeAssistantMessageWhenReady(key: string, final: FinalReply): void {
    for (const event of final.events ?? []) {
      if (event.type === 'model-trace') applyModelTraceEvent(key, event);
    }
    streamOf(key).final = final;
    tryComplete(key);
  }

  function finishRunPresentation(key: string): void {
    streamOf(key).isFinished = true;
    tryComplete(key);
  }

  /** Shows at once what still waits, so that the next message of the conversation can start. */
  function completeFinalPresentation(key: string): void {
    const stream = streams.get(key);
    if (!stream?.final) return;
    for (const [itemId, thought] of stream.thoughts) {
      if (!thought.waiting) continue;
      writeThought(key, itemId, shownThought(key, itemId) + thought.waiting, thought);
    }
    stream.thoughts.clear();
    for (const { at, item } of stream.trace) showItem(key, at, item);
    stream.trace = [];
    stream.answer = '';
    applyFinal(key, stream);
    settleFinished(key, stream);
    if (host.isFollowing(key)) keysToScroll.add(key);
    flushScrolls();
    stopWhenIdle();
  }

  function clearRunStreamState(key?: string): void {
    if (key === undefined) streams.clear();
    else streams.delete(key);
    stopWhenIdle();
  }

  const hasPendingTypewriter = (key: string): boolean => {
    const stream = streams.get(key);
    return stream !== undefined && hasWaiting(stream);
  };

  return {
    enqueueAssistantDelta,
    applyAssistantSnapshot,
    enqueueThinkingDelta,
    applyThinkingSnapshot,
    applyModelTraceEvent,
    beginFinalResponse,
    finalizeAssistantMessageWhenReady,
    finishRunPresentation,
    completeFinalPresentation,
    clearRunStreamState,
    hasPendingTypewriter,
  };
}

export type RunPresentationController = ReturnType<typeof createRunPresentation>;
