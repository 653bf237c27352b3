import { isAsking } from '../../../shared/isAsking';
import type {
  AskUserAnswer,
  AskUserQuestion,
  QuestionAnswer,
  RunEvent,
  RunEventOf,
} from '../../../shared/records/runEvent';
import type { AnswerDraft } from '../../stores/questionAnswers';

export const askUserFreeformLimit = 500;
export const askUserTextLimit = 1000;

export const dismissedAnswer: AskUserAnswer = { via: 'dismissed' };

/** The id under which the one question of an older record stands. */
const ONLY_QUESTION = 'q1';

export interface AskUserRequest {
  readonly requestId: string;
  readonly questions: readonly AskUserQuestion[];
  readonly allowFreeform: boolean;
}

export function askUserQuestionsOf(event: RunEventOf<'ask-user'>): readonly AskUserQuestion[] {
  const { questions, question, options = [], allowFreeform = false } = event;
  if (questions?.length) return questions;
  return question ? [{ id: ONLY_QUESTION, question, type: 'single', options, allowFreeform }] : [];
}

export function answersOf({
  answers,
  answer,
}: RunEventOf<'ask-user-answer'>): readonly QuestionAnswer[] {
  if (answers?.length) return answers;
  return answer ? [{ questionId: ONLY_QUESTION, answer }] : [];
}

/** Only the last question event counts, even when it holds no question. */
export function latestAskUserRequest(events: readonly RunEvent[] = []): AskUserRequest | undefined {
  const event = events.findLast((entry) => entry.type === 'ask-user');
  if (event?.type !== 'ask-user') return undefined;
  const questions = askUserQuestionsOf(event);
  if (questions.length === 0) return undefined;
  return { requestId: event.requestId, questions, allowFreeform: event.allowFreeform ?? false };
}

export function askUserAnswersFor(
  events: readonly RunEvent[],
  requestId: string,
): readonly QuestionAnswer[] | undefined {
  const event = events.findLast(
    (entry) => entry.type === 'ask-user-answer' && entry.requestId === requestId,
  );
  const answers = event?.type === 'ask-user-answer' ? answersOf(event) : [];
  return answers.length > 0 ? answers : undefined;
}

export const hasPendingAskUser = (events: readonly RunEvent[] = []): boolean =>
  isAsking(events) && latestAskUserRequest(events) !== undefined;

const NOTHING = ['-'];

/** What the author chose or wrote, in the words of the question where it still has them. */
export function answerLabels(
  question: AskUserQuestion | undefined,
  answer: AskUserAnswer | undefined,
): readonly string[] {
  if (!answer || answer.via === 'dismissed') return NOTHING;
  if (answer.via === 'freeform') return answer.text ? [answer.text] : NOTHING;
  const { optionId, label, optionIds = optionId ? [optionId] : [], labels = [label] } = answer;
  const chosen = optionIds.map(
    (id, index) =>
      question?.options.find((option) => option.id === id)?.label ?? labels[index] ?? id,
  );
  return chosen.length > 0 ? chosen : NOTHING;
}

export function answerSummary(
  question: AskUserQuestion,
  answer: AskUserAnswer | undefined,
): string {
  if (!answer) return '未回答';
  return answer.via === 'dismissed' ? '已跳过' : answerLabels(question, answer).join('、');
}

export const emptyDraft: AnswerDraft = { mode: 'option', selectedIds: [], text: '' };

export function buildAskUserAnswer(
  question: AskUserQuestion,
  { mode, selectedIds, text }: AnswerDraft,
): AskUserAnswer | undefined {
  if (mode === 'skipped') return dismissedAnswer;
  if (question.type === 'text' || mode === 'freeform') {
    const words = text.trim();
    if (words) return { via: 'freeform', text: words };
    return question.type === 'text' ? dismissedAnswer : undefined;
  }
  const [optionId] = selectedIds;
  if (optionId === undefined) return undefined;
  const labels = selectedIds.flatMap(
    (id) => question.options.find((option) => option.id === id)?.label ?? [],
  );
  if (question.type === 'multiple') {
    return { via: 'option', optionIds: selectedIds, ...(labels.length > 0 && { labels }) };
  }
  const [label] = labels;
  return { via: 'option', optionId, ...(label && { label }) };
}

/** What the author has answered so far, for a reader who does not see the questions. */
export const answersInWords = (
  questions: readonly AskUserQuestion[],
  drafts: Readonly<Record<string, AnswerDraft>>,
): string =>
  questions
    .flatMap((question) => {
      const answer = buildAskUserAnswer(question, drafts[question.id] ?? emptyDraft);
      const isSaid = answer && answer.via !== 'dismissed';
      return isSaid ? `${question.question} ${answerSummary(question, answer)}` : [];
    })
    .join('\n');
