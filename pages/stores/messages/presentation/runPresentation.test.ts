import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  type ModelTraceItem,
  type RunEvent,
  traceItemsOf,
} from '../../../../shared/records/runEvent';
import { PLACEHOLDER_ID, PLACEHOLDER_TEXT, type ThreadMessage } from '../threadMessage';
import { createRunPresentation } from './runPresentation';

const KEY = 'work:talk';
const at = '2026-05-03T06:05:00.000Z';
const answer = '改好了。闻苇不再解释规矩，只把灯提高一寸，等他自己开口。';
const call = (id: string): ModelTraceItem => ({ id, kind: 'tool-call', status: 'success' });
const trace = (...items: ModelTraceItem[]) => ({ type: 'model-trace', at, items }) as const;

function startThread() {
  let messages: readonly ThreadMessage[] = [
    {
      type: 'message',
      id: PLACEHOLDER_ID,
      role: 'assistant',
      createdAt: at,
      content: PLACEHOLDER_TEXT,
      runId: 'run',
      presentationPhase: 'processing',
    },
  ];
  const completed = vi.fn();
  const stopped = vi.fn();
  const presentation = createRunPresentation({
    messagesOf: () => messages,
    updateMessages: (_, change) => {
      messages = change(messages);
    },
    isFollowing: () => true,
    requestScrollToBottom: () => {},
    stopFollowing: stopped,
    holdReply: () => {},
    onComplete: completed,
  });
  return { presentation, completed, stopped, reply: () => messages.at(-1) as ThreadMessage };
}

const finish = (
  { presentation }: ReturnType<typeof startThread>,
  content: string,
  events: readonly RunEvent[] = [],
) => {
  presentation.applyAssistantSnapshot(KEY, content);
  presentation.finalizeAssistantMessageWhenReady(KEY, {
    content,
    runId: 'run',
    createdAt: at,
    events,
  });
  presentation.beginFinalResponse(KEY);
  presentation.finishRunPresentation(KEY);
};

describe('a run as the thread shows it', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test('the answer waits while the run works, is typed out, and becomes the reply', () => {
    const thread = startThread();
    const { presentation, reply } = thread;
    presentation.enqueueAssistantDelta(KEY, { messageId: 'a', delta: answer.slice(0, 4) });
    presentation.enqueueAssistantDelta(KEY, { messageId: 'a', delta: answer.slice(4, 9) });
    vi.runAllTimers();
    expect(reply()).toMatchObject({
      content: PLACEHOLDER_TEXT,
      pendingAnswerText: answer.slice(0, 9),
    });
    finish(thread, answer);
    expect(reply()).toMatchObject({ id: PLACEHOLDER_ID, presentationPhase: 'responding' });
    // What was seen coming in is not typed again.
    expect(reply().content.startsWith(answer.slice(0, 9))).toBe(true);
    expect(answer.startsWith(reply().content)).toBe(true);
    expect(reply().content.length).toBeLessThan(answer.length);
    expect(thread.stopped).not.toHaveBeenCalled();

    vi.runAllTimers();
    expect(reply()).toMatchObject({
      content: answer,
      presentationPhase: 'completed',
      runId: 'run',
    });
    expect(reply().id).not.toBe(PLACEHOLDER_ID);
    expect(reply().pendingAnswerText).toBeUndefined();
    expect(thread.stopped).toHaveBeenCalledOnce();
    expect(thread.completed).toHaveBeenCalled();
  });

  test('an answer that starts over replaces the one before', () => {
    const { presentation, reply } = startThread();
    presentation.enqueueAssistantDelta(KEY, { messageId: 'a', delta: '我先看看伏笔表。' });
    presentation.enqueueAssistantDelta(KEY, { messageId: 'b', delta: '改好了。' });
    vi.runAllTimers();
    expect(reply().pendingAnswerText).toBe('改好了。');
  });

  test('a text that repeats itself is shown whole when its pieces come in order', () => {
    const { presentation, reply } = startThread();
    const pieces = ['灯灭了。', '灯灭了。', '灯灭', '了。'];
    for (const [index, delta] of pieces.entries()) {
      presentation.enqueueAssistantDelta(KEY, { messageId: 'a', delta, sequence: index + 1 });
    }
    presentation.enqueueAssistantDelta(KEY, { messageId: 'a', delta: '灯灭了。', sequence: 2 });
    vi.runAllTimers();
    expect(reply().pendingAnswerText).toBe('灯灭了。灯灭了。灯灭了。');
  });

  test('steps appear one by one, and need not wait again at the end', () => {
    const thread = startThread();
    const ids = () => traceItemsOf(thread.reply().events).map(({ id }) => id);
    const steps = trace(call('1'), call('2'), call('3'));
    thread.presentation.applyModelTraceEvent(KEY, steps);
    expect(ids()).toEqual(['1']);
    vi.runAllTimers();
    expect(ids()).toEqual(['1', '2', '3']);
    finish(thread, '好', [steps]);
    expect(thread.reply().presentationPhase).toBe('completed');
  });

  test('a thought is typed once, whichever way it comes', () => {
    const { presentation, reply } = startThread();
    const thought = '名字刻在伞上，说明十九年前就有人替她付过船资。先别揭是谁。';
    const delta = (text: string) =>
      presentation.enqueueThinkingDelta(KEY, { at, itemId: 'live', delta: text });
    delta(thought.slice(0, 8));
    delta(thought.slice(8));
    presentation.applyModelTraceEvent(
      KEY,
      trace({ id: 'item_1', kind: 'thinking', text: thought, reasoningSource: 'summary' }),
    );
    delta('是谁');
    vi.runAllTimers();
    expect(traceItemsOf(reply().events)).toMatchObject([
      { id: 'live', text: thought, title: '思考' },
    ]);
  });

  test('the next message may ask for everything at once', () => {
    const thread = startThread();
    finish(thread, answer.repeat(20));
    expect(thread.presentation.hasPendingTypewriter(KEY)).toBe(true);
    thread.completed.mockClear();
    thread.presentation.completeFinalPresentation(KEY);
    expect(thread.reply().content).toBe(answer.repeat(20));
    expect(thread.presentation.hasPendingTypewriter(KEY)).toBe(false);
    expect(thread.completed).not.toHaveBeenCalled();
    expect(vi.getTimerCount()).toBe(0);
  });

  test('a step that arrives late joins the finished reply', () => {
    const thread = startThread();
    finish(thread, '好');
    thread.presentation.applyModelTraceEvent(KEY, trace(call('late')), 'run');
    expect(traceItemsOf(thread.reply().events)).toEqual([call('late')]);
  });
});
