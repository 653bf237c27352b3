import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type JsonRecord, listOf, textOf } from '../shared/jsonValues';
import { countUsage } from '../shared/tokenCounts';

/** One answer of the test model: what it says, then the tools that it calls. */
export interface ModelStep {
  readonly reasoning?: string;
  readonly text?: string;
  readonly tools?: readonly { readonly name: string; readonly arguments: JsonRecord }[];
  /** Breaks the answer off with this message. */
  readonly error?: string;
  /** Between two pieces of the answer. */
  readonly delayMs?: number;
}

const PIECE_LENGTH = 6;

const textOfContent = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : listOf(content)
        .map((part) => textOf(isRecord(part) ? part.text : undefined) ?? '')
        .join('\n');

/** What the author said last. A picture that the agent looks at comes as a message without words. */
export const lastMessageOf = (messages: unknown): string =>
  listOf(messages)
    .filter(isRecord)
    .filter(({ role }) => role === 'user')
    .map(({ content }) => textOfContent(content))
    .findLast((text) => text.trim() !== '') ?? '';

const pieces = (text = '') => text.match(new RegExp(`.{1,${PIECE_LENGTH}}`, 'gsu')) ?? [];

const choice = (delta: JsonRecord, finish_reason: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason }],
});

function* deltasOf(step: ModelStep): Generator<JsonRecord> {
  for (const piece of pieces(step.reasoning)) yield { reasoning_content: piece };
  for (const piece of pieces(step.text)) yield { content: piece };
  for (const [index, tool] of (step.tools ?? []).entries()) {
    const call = { name: tool.name, arguments: JSON.stringify(tool.arguments) };
    const id = `call_${randomUUID()}`;
    yield { tool_calls: [{ index, id, type: 'function', function: call }] };
  }
}

/** The step as the events of a chat-completions stream. */
export async function* streamStep(
  step: ModelStep,
  request: JsonRecord,
  signal?: AbortSignal,
): AsyncGenerator<JsonRecord> {
  for (const delta of deltasOf(step)) {
    if (step.delayMs) await pause(step.delayMs, undefined, { signal });
    yield choice(delta);
  }
  if (step.error) {
    yield { error: { message: step.error } };
    return;
  }
  yield choice({}, step.tools?.length ? 'tool_calls' : 'stop');
  yield { choices: [], usage: countUsage(request, step) };
}
