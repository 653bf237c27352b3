import { isFilledText, isRecord, listOf } from '../../shared/jsonValues';
import { sessionRequest, withJson } from './sessionRequest';

const LONGEST_PROMPT = 2000;
const LONGEST_ANSWER = 6000;
const MOST_SUGGESTIONS = 2;

/** What the author might ask next, as the AI service sees it. */
export async function fetchFollowUpSuggestions({
  prompt,
  answer,
}: {
  readonly prompt: string;
  readonly answer: string;
}): Promise<readonly string[]> {
  const reply: unknown = await sessionRequest(
    '/api/ai/runs/suggestions',
    withJson('POST', {
      prompt: prompt.slice(0, LONGEST_PROMPT),
      answer: answer.slice(0, LONGEST_ANSWER),
    }),
  );
  return listOf(isRecord(reply) ? reply.suggestions : undefined)
    .filter(isFilledText)
    .slice(0, MOST_SUGGESTIONS);
}
