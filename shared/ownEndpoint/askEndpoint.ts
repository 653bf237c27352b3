import { text } from 'node:stream/consumers';
import { isRecord, type JsonRecord, listOf, parseJson } from '../jsonValues';
import { messageOf } from '../messageOf';
import { errorTextFromJson } from '../runFailure';
import { toUsualAnswer, toUsualChoice } from './usualAnswer';

/** A chat-completions endpoint of the author's own. */
export interface OwnEndpoint {
  readonly url: string;
  readonly key: string;
  /** Takes a request there. */
  post(body: string): Promise<EndpointReply>;
}

export interface EndpointReply {
  readonly status: number;
  readonly body: AsyncIterable<Uint8Array>;
}

class Refusal extends Error {
  constructor(
    readonly status: number,
    reason: string,
  ) {
    super(`语言模型返回错误（${status}）${reason ? `：${reason}` : '。'}`);
  }
}

/** Whether a connection had come about that ended so: the request may have been heard, and be paid for. */
export const wasHeard = ({ code, syscall }: NodeJS.ErrnoException): boolean =>
  /\b(?:ECONNRESET|UND_ERR_SOCKET|ABORT_ERR|HPE_\w+|read|write)\b/.test(`${code} ${syscall}`);

/** What an endpoint answers that does not understand a request. */
const NOT_UNDERSTOOD = [400, 422];

/** The endpoints that refuse what they do not know. */
const strict = new Set<string>();

/** The request without what not every endpoint knows; a model can do without it. */
const plainly = ({
  parallel_tool_calls: _calls,
  stream_options: _options,
  reasoning_effort: _effort,
  ...request
}: JsonRecord): JsonRecord => ({
  ...request,
  messages: listOf(request.messages)
    .filter(isRecord)
    .map(({ reasoning_content: _thinking, ...message }) => message),
});

async function send({ url, post }: OwnEndpoint, request: JsonRecord) {
  const { status, body } = await post(JSON.stringify(request)).catch((cause) => {
    const { host } = new URL(url);
    throw new Error(
      wasHeard(cause.cause ?? cause)
        ? `语言模型（${host}）没有回答就断开了连接，请再试一次。`
        : `无法连接语言模型（${host}），请检查地址和网络。`,
      { cause },
    );
  });
  // A network that wants a sign-in first leads elsewhere: nothing there reads as an answer.
  if (status >= 200 && status < 400) return body;
  throw new Refusal(status, errorTextFromJson(parseJson(await text(body))));
}

async function ask(endpoint: OwnEndpoint, request: JsonRecord) {
  if (strict.has(endpoint.url)) return send(endpoint, plainly(request));
  try {
    return await send(endpoint, request);
  } catch (refusal) {
    if (!(refusal instanceof Refusal && NOT_UNDERSTOOD.includes(refusal.status))) throw refusal;
    const body = await send(endpoint, plainly(request)).catch(() => Promise.reject(refusal));
    strict.add(endpoint.url);
    return body;
  }
}

/** Some endpoints quote the key that they refuse. */
const withoutKey = (reason: unknown, { key }: OwnEndpoint) =>
  key ? messageOf(reason).replaceAll(key, '[REDACTED]') : messageOf(reason);

/** The events of an endpoint's answer, in the form of the maker's service; the last may be an error. */
export async function* streamFromEndpoint(
  endpoint: OwnEndpoint,
  request: JsonRecord,
): AsyncGenerator<JsonRecord, void> {
  const refuse = (reason: unknown) => ({ error: { message: withoutKey(reason, endpoint) } });
  let body: AsyncIterable<Uint8Array>;
  try {
    body = await ask(endpoint, request);
  } catch (error) {
    yield refuse(error);
    return;
  }
  for await (const event of toUsualAnswer(body, request, endpoint.url)) {
    yield event.error ? refuse(event.error) : event;
  }
}

/** The answer of an endpoint to a request that wants it in one piece; fails with a sentence. */
export async function askEndpoint(endpoint: OwnEndpoint, request: JsonRecord): Promise<JsonRecord> {
  try {
    const answer = parseJson(await text(await ask(endpoint, request)));
    if (isRecord(answer)) return { ...answer, choices: listOf(answer.choices).map(toUsualChoice) };
    throw new Error('语言模型没有返回内容。');
  } catch (error) {
    throw new Error(withoutKey(error, endpoint));
  }
}
