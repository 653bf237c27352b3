import type { JsonRecord } from './jsonValues';

/** Chinese costs about a token a character, other text one for every four. Pictures do not count. */
export function countTokens(value: unknown): number {
  const withoutPictures = (_: string, part: unknown) =>
    typeof part === 'string' && part.startsWith('data:') ? '' : part;
  const text = JSON.stringify(value, withoutPictures) ?? '';
  const wide = text.match(/[\u2e80-\uffff]/g)?.length ?? 0;
  return wide + Math.ceil((text.length - wide) / 4);
}

/** What a chat request and its answer cost, as a service that counts by itself would tell it. */
export function countUsage({ messages, tools }: JsonRecord, answer: unknown) {
  const prompt_tokens = countTokens(messages) + countTokens(tools);
  const completion_tokens = countTokens(answer);
  return { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens };
}
