import { randomUUID } from 'node:crypto';
import { createFrameReader } from '../../shared/eventFrames';
import { isRecord, type JsonRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import type { AnsweredCall } from './answeredCalls';
import { collectCalls } from './calledTools';
import { toEvent } from './toEvent';
import { toolDefinitions } from './toolDefinitions';

/** Hears a model think, speak and call, and what it is answered; each of them is awaited. */
export interface ReasoningHooks {
  /** The agent program waits for the model from now on. */
  onAsked?(): Promise<void>;
  onDelta(delta: string, itemId: string): Promise<void>;
  onDone(text: string, itemId: string): Promise<void>;
  /** All that it has said until now. */
  onAnswer?(text: string, itemId: string): Promise<void>;
  /** It calls tools of the agent program itself, which may write to files. None of them has begun. */
  onCalls?(calls: readonly JsonRecord[]): Promise<void>;
  onAnswered?(call: AnsweredCall): Promise<void>;
}

/** Far more than a model writes at once. What has no end would fill the memory of all that runs here. */
const MAX_ANSWER_LENGTH = 4_000_000;

const toUsage = (usage: JsonRecord) => {
  const { prompt_tokens_details: input, completion_tokens_details: output } = usage;
  return {
    input_tokens: usage.prompt_tokens,
    output_tokens: usage.completion_tokens,
    input_tokens_details: { cached_tokens: (isRecord(input) && input.cached_tokens) || 0 },
    output_tokens_details: { reasoning_tokens: (isRecord(output) && output.reasoning_tokens) || 0 },
    total_tokens: usage.total_tokens,
  };
};

/**
 * Retells the answer of a chat-completions service as the events that the agent program expects,
 * while it arrives. Fails when the answer fails or does not come to its proper end.
 */
export async function* chatToResponses(
  body: AsyncIterable<Uint8Array>,
  request: JsonRecord,
  hooks?: ReasoningHooks,
): AsyncGenerator<string, void> {
  const response = { id: `resp_${randomUUID()}`, object: 'response' };
  const tools = toolDefinitions(request);
  const messageId = `msg_${randomUUID()}`;
  const reasoningId = `rs_${randomUUID()}`;
  // The hooks' listener also hears of the agent program's own items and must tell them apart.
  const liveId = `rs-live-${randomUUID()}`;
  // Without tools the agent program asks for itself, to shorten what it remembers.
  const onAnswer = tools.length > 0 ? hooks?.onAnswer : undefined;

  const output: JsonRecord[] = [];
  const calls = collectCalls(tools);
  let nextIndex = 0;
  let messageIndex: number | undefined;
  let reasoningIndex: number | undefined;
  let text = '';
  let rawReasoning = '';
  let summary = '';
  let shownReasoning = '';
  let isFinished = false;
  let usage: JsonRecord | undefined;

  const finishItem = (index: number, item: JsonRecord) => {
    output[index] = item;
    return toEvent('response.output_item.done', { output_index: index, item });
  };

  function* openReasoning() {
    if (reasoningIndex !== undefined) return;
    reasoningIndex = nextIndex++;
    yield toEvent('response.output_item.added', {
      output_index: reasoningIndex,
      item: { type: 'reasoning', id: reasoningId, summary: [] },
    });
  }

  async function* tellText(delta: string) {
    if (!delta) return;
    if (messageIndex === undefined) {
      messageIndex = nextIndex++;
      yield toEvent('response.output_item.added', {
        output_index: messageIndex,
        item: {
          type: 'message',
          id: messageId,
          role: 'assistant',
          status: 'in_progress',
          content: [],
        },
      });
    }
    text += delta;
    yield toEvent('response.output_text.delta', {
      item_id: messageId,
      output_index: messageIndex,
      content_index: 0,
      delta,
    });
    await onAnswer?.(text, messageId);
  }

  /** An endpoint that leaves out the mark before its model's thinking: what was told as its answer was none. */
  async function* takeBackText() {
    const thought = text;
    text = '';
    await onAnswer?.(text, messageId);
    yield* tellReasoning(thought, '');
  }

  async function* tellReasoning(raw: string, summarised: string) {
    rawReasoning += raw;
    summary += summarised;
    // A service that sends both forms would otherwise show the same thinking twice.
    const delta = summary ? summarised : raw;
    if (!delta) return;
    shownReasoning += delta;
    yield* openReasoning();
    yield toEvent('response.reasoning_summary_text.delta', {
      item_id: reasoningId,
      output_index: reasoningIndex,
      summary_index: 0,
      delta,
    });
    await hooks?.onDelta(delta, liveId);
  }

  async function* tellChunk(chunk: JsonRecord) {
    if (chunk.error) {
      throw new Error((isRecord(chunk.error) && rawTextOf(chunk.error.message)) || '模型请求失败');
    }
    if (isRecord(chunk.usage)) usage = chunk.usage;
    for (const choice of listOf(chunk.choices).filter(isRecord)) {
      if (choice.finish_reason) isFinished = true;
      if (!isRecord(choice.delta)) continue;
      const { content, reasoning_content, reasoning_summary, tool_calls } = choice.delta;
      if (choice.delta.was_thinking) yield* takeBackText();
      yield* tellText(rawTextOf(content));
      yield* tellReasoning(rawTextOf(reasoning_content), rawTextOf(reasoning_summary));
      listOf(tool_calls).filter(isRecord).forEach(calls.add);
    }
  }

  async function* tellFinishedReasoning() {
    const display = summary || rawReasoning;
    if (!display) return;
    yield* openReasoning();
    const index = reasoningIndex as number;
    await hooks?.onDone(shownReasoning || display, liveId);
    if (shownReasoning) {
      yield toEvent('response.reasoning_summary_text.done', {
        item_id: reasoningId,
        output_index: index,
        summary_index: 0,
        text: shownReasoning,
      });
    }
    yield finishItem(index, {
      type: 'reasoning',
      id: reasoningId,
      summary: [{ type: 'summary_text', text: display }],
      ...(rawReasoning && { content: [{ type: 'reasoning_text', text: rawReasoning }] }),
    });
  }

  yield toEvent('response.created', { response: { ...response, status: 'in_progress', output } });

  const readFrames = createFrameReader();
  for await (const bytes of body) {
    for (const data of readFrames(bytes)) yield* tellChunk(JSON.parse(data));
    const length = text.length + rawReasoning.length + summary.length + calls.length();
    if (length > MAX_ANSWER_LENGTH) throw new Error('模型的回答没有尽头');
  }
  if (!isFinished || !usage) throw new Error('模型流未完整结束或缺少用量，禁止自动重试');

  if (messageIndex !== undefined && text) {
    yield finishItem(messageIndex, {
      type: 'message',
      id: messageId,
      role: 'assistant',
      status: 'completed',
      content: [{ type: 'output_text', text, annotations: [] }],
    });
  }
  yield* tellFinishedReasoning();
  const called = calls.items();
  if (called.some(({ namespace }) => !namespace)) await hooks?.onCalls?.(called);
  for (const call of called) yield finishItem(nextIndex++, call);
  yield toEvent('response.completed', {
    response: {
      ...response,
      status: 'completed',
      output: output.filter(Boolean),
      usage: toUsage(usage),
    },
  });
}
