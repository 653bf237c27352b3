import { isRecord, type JsonRecord, listOf, textOf, textsOf } from '../../../shared/jsonValues';
import type {
  AskUserAnswer,
  AskUserOption,
  AskUserQuestion,
  QuestionAnswer,
} from '../../../shared/records/runEvent';

const MIN_OPTIONS = 2;
const MAX_OPTIONS = 5;
const MAX_QUESTIONS = 6;
const MIN_QUESTION_TIMEOUT_MS = 1_000;
const MAX_QUESTION_TIMEOUT_MS = 300_000;

/** How long a question waits; a wish that makes no sense counts as none. */
export function resolveQuestionTimeoutMs(requested: unknown): number {
  const wish = Number(requested);
  return wish >= MIN_QUESTION_TIMEOUT_MS
    ? Math.min(wish, MAX_QUESTION_TIMEOUT_MS)
    : MAX_QUESTION_TIMEOUT_MS;
}

const cleanOptions = (options: unknown): AskUserOption[] =>
  listOf(options)
    // Some models give the words of a choice alone.
    .map((option) => (typeof option === 'string' ? { id: option, label: option } : option))
    .filter(isRecord)
    .flatMap((option) => {
      const [id, label, description] = [option.id, option.label, option.description].map(textOf);
      if (!label) return [];
      return {
        id: id ?? label,
        label,
        ...(description && { description }),
        ...(option.recommended === true && { recommended: true }),
      };
    });

function cleanQuestion(
  entry: unknown,
  position: number,
  allowFreeform: boolean,
): AskUserQuestion | undefined {
  const question = isRecord(entry) && textOf(entry.question);
  if (!question) return undefined;
  const wanted = textOf(entry.type);
  const type = wanted === 'multiple' || wanted === 'text' ? wanted : 'single';
  return {
    id: textOf(entry.id) ?? `q${position}`,
    question,
    type,
    options: type === 'text' ? [] : cleanOptions(entry.options),
    allowFreeform: allowFreeform && entry.allowFreeform !== false,
  };
}

/** What the agent asks, in the form that the pages show; what makes no question is left out. */
export function cleanQuestions(request: JsonRecord): AskUserQuestion[] {
  const allowFreeform = request.allowFreeform !== false;
  const { question, options } = request;
  const asked = Array.isArray(request.questions) ? request.questions : [{ question, options }];
  return asked.flatMap((entry, index) => cleanQuestion(entry, index + 1, allowFreeform) ?? []);
}

/** Why the author cannot be asked this; the agent reads it. */
export function problemWith(questions: readonly AskUserQuestion[]): string | undefined {
  if (questions.length === 0) return 'At least one question with text is required.';
  if (questions.length > MAX_QUESTIONS) return 'At most 6 questions are allowed in one call.';
  if (new Set(questions.map(({ id }) => id)).size < questions.length) {
    return 'Each question needs a unique id.';
  }
  const isChoosable = ({ type, options }: AskUserQuestion) =>
    type === 'text' || (options.length >= MIN_OPTIONS && options.length <= MAX_OPTIONS);
  return questions.every(isChoosable)
    ? undefined
    : 'Each single or multiple choice question needs between 2 and 5 options.';
}

function cleanAnswer(answer: JsonRecord): AskUserAnswer | undefined {
  if (answer.via === 'dismissed') return { via: 'dismissed' };
  if (answer.via === 'freeform') {
    const text = textOf(answer.text);
    return text ? { via: 'freeform', text } : undefined;
  }
  const optionIds = textsOf(answer.optionIds);
  if (optionIds.length > 0) {
    const labels = textsOf(answer.labels);
    return { via: 'option', optionIds, ...(labels.length > 0 && { labels }) };
  }
  const [optionId, label] = [answer.optionId, answer.label].map(textOf);
  return optionId ? { via: 'option', optionId, ...(label && { label }) } : undefined;
}

/** The author's answers as the run's log keeps them: those that belong to a question of the card. */
export const cleanAnswers = (
  answers: unknown,
  questions: readonly AskUserQuestion[],
): QuestionAnswer[] =>
  listOf(answers)
    .filter(isRecord)
    .flatMap((entry) => {
      const questionId = textOf(entry.questionId);
      const answer = isRecord(entry.answer) ? cleanAnswer(entry.answer) : undefined;
      const isAsked = questions.some(({ id }) => id === questionId);
      return questionId && answer && isAsked ? { questionId, answer } : [];
    });
