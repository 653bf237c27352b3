import { Agent, fetch } from 'undici';
import { withoutTrailingSlashes } from '../shared/addresses';
import type { JsonRecord } from '../shared/jsonValues';
import {
  askEndpoint,
  type OwnEndpoint,
  streamFromEndpoint,
} from '../shared/ownEndpoint/askEndpoint';

/** A chat-completions endpoint of the author's choice. */
export interface LanguageModel {
  readonly url: string;
  readonly key: string;
  readonly name: string;
  readonly seesImages: boolean;
}

// A model may think for many minutes before it says its first word.
const patient = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

export function languageModelOf(env: NodeJS.ProcessEnv): LanguageModel | undefined {
  const { INKLOOM_MODEL_URL: url, INKLOOM_MODEL_KEY: key = '', INKLOOM_MODEL_NAME: name } = env;
  if (!url) return undefined;
  if (!name) {
    throw new Error('设置了 INKLOOM_MODEL_URL，还需要用 INKLOOM_MODEL_NAME 指定模型名称。');
  }
  return {
    url: withoutTrailingSlashes(url).replace(/\/chat\/completions$/, ''),
    key,
    name,
    seesImages: env.INKLOOM_MODEL_IMAGES === '1',
  };
}

/** How a request to the model of the author's choice gets there. */
const endpointOf = ({ url, key }: LanguageModel, signal: AbortSignal): OwnEndpoint => ({
  url,
  key,
  post: async (body) => {
    const reply = await fetch(`${url}/chat/completions`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
      body,
      dispatcher: patient,
      signal,
    });
    return { status: reply.status, body: reply.body ?? new Blob().stream() };
  },
});

/** Not every endpoint knows degrees of reasoning. */
const forModel = ({ name }: LanguageModel, { reasoning_effort: _, ...request }: JsonRecord) => ({
  ...request,
  model: name,
});

/** The model's answer to a chat request, while it comes. */
export const streamLanguageModel = (
  model: LanguageModel,
  request: JsonRecord,
  signal: AbortSignal,
): AsyncGenerator<JsonRecord> =>
  streamFromEndpoint(endpointOf(model, signal), forModel(model, request));

/** The model's whole answer; fails with a sentence. */
export const askLanguageModel = (
  model: LanguageModel,
  request: JsonRecord,
  signal: AbortSignal,
): Promise<JsonRecord> => askEndpoint(endpointOf(model, signal), forModel(model, request));
