import { randomUUID } from 'node:crypto';
import { isRecord, type JsonRecord, listOf, textOf, textsOf } from '../../shared/jsonValues';
import type { AskUserQuestion } from '../../shared/records/runEvent';
import type { StoredRun } from './works';

/** What a run wants to know of its author. It stays with the run, which may outlast the service. */
export interface AskedQuestion extends AskUserQuestion {
  readonly requestId: string;
  /** In words; absent while the question is open. */
  answer?: string;
}

export function toQuestion({ question, options }: JsonRecord): AskedQuestion {
  const choices = textsOf(options).map((label, index) => ({ id: `${index + 1}`, label }));
  return {
    requestId: randomUUID(),
    id: '1',
    question: textOf(question) ?? '接下来怎么写？',
    type: choices.length > 0 ? 'single' : 'text',
    options: choices,
    allowFreeform: true,
  };
}

/** What the author has written or chosen, as the model is to read it. */
export function answerInWords({ options }: AskedQuestion, answers: unknown): string {
  const [given] = listOf(answers).filter(isRecord);
  const { text, optionId } = given && isRecord(given.answer) ? given.answer : {};
  const chosen = options.find(({ id }) => id === optionId)?.label;
  return textOf(text) ?? chosen ?? '没有回答，由你决定';
}

export const openQuestionOf = ({ asked = [] }: StoredRun): AskedQuestion | undefined =>
  asked.find(({ answer }) => answer === undefined);

/** What was said with a message: its words, and what its author has decided while the run was at work. */
export const requestOf = ({ run, asked = [] }: StoredRun): string =>
  [
    run.prompt,
    ...asked.flatMap(({ question, answer }) =>
      answer === undefined ? [] : [`（你问过：${question}\n作者的回答：${answer}）`],
    ),
  ].join('\n\n');
