import { createFrameReader } from '../eventFrames';
import { isRecord, type JsonRecord, listOf, parseJson, rawTextOf } from '../jsonValues';
import { messageOf } from '../messageOf';
import { errorTextFromJson } from '../runFailure';
import { countUsage } from '../tokenCounts';
import { createFirstCall } from './firstCall';
import { createThinkingReader, withoutThinking } from './markedThinking';

const CUT_SHORT = '\n\n（回答到了模型的长度上限，在这里中断。回复「继续」可以接着写。）';
/** For the agent as well, which would else only hear that its call is none, and write the same chapter once more. */
const CUT_STEP =
  '\n\n（写到了模型的长度上限，这一步没有写完，所以没有执行。长的内容要分成几段，一段一段写入。）';
const CUT_OFF = '\n\n（回答被语言模型的内容审核在这里截断。请换个说法，或换一个模型再试。）';
const FILTERED = '语言模型的内容审核拦下了这次回答。请换个说法，或换一个模型再试。';
/** What endpoints call the end of an answer that may not be given. */
const FILTERS: readonly unknown[] = ['content_filter', 'sensitive'];
const SILENT = '语言模型什么也没有回答。请再发一次，或换一个模型再试。';
/** Whether a request failed because its model said nothing at all, as many do now and then. */
export const isSilence = (failure: unknown): boolean => messageOf(failure).includes(SILENT);
const FOREIGN =
  '收到的不是语言模型的回答。网络可能要先登录（例如列车或酒店的 Wi-Fi）；否则请检查语言模型的地址。';

/** Some models answer in parts, as requests hold them. */
const contentOf = (content: unknown): string =>
  Array.isArray(content)
    ? content.map((part) => (isRecord(part) ? rawTextOf(part.text) : '')).join('')
    : rawTextOf(content);

/** An answer that was asked for in one piece, as the maker's service gives it. */
export function toUsualChoice(choice: unknown): unknown {
  const message = isRecord(choice) && choice.message;
  if (!isRecord(message) || !message.content) return choice;
  return {
    ...(choice as JsonRecord),
    message: { ...message, content: withoutThinking(contentOf(message.content)) },
  };
}

/** Whether a model stopped before it had said all, as its endpoint gives the reason. */
export const isCutShort = (finish: unknown): boolean =>
  finish === 'length' || FILTERS.includes(finish);

/** The events of an answer, or the whole of one that came in a single piece. */
async function* readEvents(body: AsyncIterable<Uint8Array>): AsyncGenerator<unknown> {
  const readFrames = createFrameReader();
  const decoder = new TextDecoder();
  let whole = '';
  let isStream = false;
  for await (const bytes of body) {
    for (const data of readFrames(bytes)) {
      isStream = true;
      yield parseJson(data);
    }
    if (!isStream) whole += decoder.decode(bytes, { stream: true });
  }
  // The last event may lack the blank line behind it.
  for (const data of readFrames(new TextEncoder().encode('\n\n'))) {
    isStream = true;
    yield parseJson(data);
  }
  if (isStream) return;
  const answer = parseJson(whole);
  // Some endpoints refuse a request as if they had answered it.
  yield isRecord(answer) && !answer.choices ? { error: answer } : answer;
}

/**
 * Retells the answer of any chat-completions endpoint as the maker's service gives it: in pieces,
 * with thinking, one call, an end and its cost where they are looked for. What went wrong comes as a
 * last event with a sentence.
 */
export async function* toUsualAnswer(
  body: AsyncIterable<Uint8Array>,
  request: JsonRecord,
  address = '',
): AsyncGenerator<JsonRecord> {
  const firstCall = createFirstCall();
  const thinking = createThinkingReader(`${address} ${request.model}`);
  let answer = '';
  let written = '';
  let isThinkingApart = false;
  let hasCall = false;
  let finish = '';
  let usage: JsonRecord = {};

  const mend = (choice: JsonRecord): JsonRecord => {
    // Some endpoints end with the whole answer once more.
    const delta = [choice.delta, !written && choice.message].find(isRecord) ?? {};
    const apart = rawTextOf(delta.reasoning_content) || rawTextOf(delta.reasoning);
    isThinkingApart ||= apart !== '';
    const read = thinking.read(contentOf(delta.content), isThinkingApart);
    const reasoning = apart || read.reasoning;
    const calls = listOf(delta.tool_calls).filter(isRecord).flatMap(firstCall.pass);
    const content = read.content + (calls.length > 0 ? thinking.finish(false) : '');
    answer = (read.was_thinking ? '' : answer) + content;
    written += content + reasoning + calls.map((call) => JSON.stringify(call.function)).join('');
    hasCall ||= calls.length > 0;
    finish = rawTextOf(choice.finish_reason) || finish;
    return {
      ...(read.was_thinking && { was_thinking: true }),
      ...(content && { content }),
      ...(reasoning && { reasoning_content: reasoning }),
      ...(calls.length > 0 && { tool_calls: calls }),
    };
  };
  const say = (delta: JsonRecord, finish_reason: string | null = null) => ({
    choices: [{ index: 0, delta, finish_reason }],
  });

  for await (const event of readEvents(body)) {
    if (!isRecord(event)) return yield { error: FOREIGN };
    if (event.error) {
      const reason = errorTextFromJson(event.error) || '没有说明原因。';
      return yield { error: `语言模型中断了回答：${reason}` };
    }
    if (isRecord(event.usage)) usage = event.usage;
    for (const choice of listOf(event.choices).filter(isRecord)) yield say(mend(choice));
    // Whole chapters may stand in the other calls: the model would write them again, and be paid twice.
    // What this answer has cost is counted here, as for endpoints that never tell it.
    if (firstCall.isDone()) {
      finish ||= 'tool_calls';
      break;
    }
  }
  if (!finish) return;
  const rest = thinking.finish(isCutShort(finish));
  if (rest) yield say({ content: rest });
  const isSilent = !(answer + rest).trim() && !hasCall;
  const isFiltered = FILTERS.includes(finish);
  if (isSilent && isFiltered) return yield { error: FILTERED };
  // Behind finished work there may be nothing more to say.
  const last = listOf(request.messages).at(-1);
  const hasWorked = isRecord(last) && last.role === 'tool';
  if (isSilent && finish !== 'length' && !hasWorked) return yield { error: SILENT };
  if (!firstCall.isUsable()) {
    if (finish === 'length') yield say({ content: hasCall ? CUT_STEP : CUT_SHORT });
    if (isFiltered) yield say({ content: CUT_OFF });
  }
  yield say({}, finish);
  // The agent program needs the figures to know when to shorten what it remembers.
  const told = Object.entries(usage).filter(([, figure]) => figure);
  const counted = countUsage(request, written);
  yield { choices: [], usage: { ...counted, ...Object.fromEntries(told) } };
}
