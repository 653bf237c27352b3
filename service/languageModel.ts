import { Agent, fetch } from 'undici';
import { withoutTrailingSlashes } from '../shared/addresses';
import type { JsonRecord } from '../shared/jsonValues';

/** A chat-completions endpoint of the author's choice. */
export interface LanguageModel {
  readonly url: string;
  readonly key: string;
  readonly name: string;
}

// A model may think for many minutes before it says its first word.
const patient = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

export function languageModelOf(env: NodeJS.ProcessEnv): LanguageModel | undefined {
  const { INKLOOM_MODEL_URL: url, INKLOOM_MODEL_KEY: key = '', INKLOOM_MODEL_NAME: name } = env;
  if (!url) return undefined;
  if (!name) {
    throw new Error('设置了 INKLOOM_MODEL_URL，还需要用 INKLOOM_MODEL_NAME 指定模型名称。');
  }
  return { url: withoutTrailingSlashes(url).replace(/\/chat\/completions$/, ''), key, name };
}

async function describeRefusal(status: number, body: string): Promise<string> {
  const detail = /"message"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(body)?.[1];
  return `语言模型返回错误（${status}）${detail ? `：${JSON.parse(detail)}` : '。'}`;
}

/** Sends a chat request to the model and answers the body of its reply; fails with a sentence. */
export async function askLanguageModel(
  model: LanguageModel,
  // Not every endpoint knows degrees of reasoning, and some refuse what they do not know.
  { reasoning_effort: _, ...request }: JsonRecord,
  signal: AbortSignal,
): Promise<ReadableStream<Uint8Array>> {
  const response = await fetch(`${model.url}/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${model.key}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...request, model: model.name }),
    dispatcher: patient,
    signal,
  }).catch((error) => {
    if (signal.aborted) throw error;
    throw new Error(`无法连接语言模型（${new URL(model.url).host}），请检查地址和网络。`);
  });
  if (!response.ok) throw new Error(await describeRefusal(response.status, await response.text()));
  if (!response.body) throw new Error('语言模型没有返回内容。');
  return response.body as ReadableStream<Uint8Array>;
}
