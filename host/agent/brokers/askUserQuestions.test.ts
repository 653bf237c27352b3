import { expect, test } from 'vitest';
import type { JsonRecord } from '../../../shared/jsonValues';
import {
  cleanAnswers,
  cleanQuestions,
  problemWith,
  resolveQuestionTimeoutMs,
} from './askUserQuestions';

const options = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ id: `${i}`, label: `${i}` }));

test('questions are brought into the form that the pages show', () => {
  const questions = [
    {
      question: ' 谁是主角？ ',
      options: [
        { id: ' a ', label: '周浔', description: ' ', recommended: 1 },
        '闻苇',
        { label: '沈渔' },
      ],
    },
    { question: ' ' },
    '？',
    { question: '写什么？', type: 'text', options: options(2), allowFreeform: false },
    { id: 'x', question: '选哪些？', type: ' multiple ', options: [{ id: 'b' }, null] },
    { question: '哪种？', type: 'ranking' },
  ];
  expect(cleanQuestions({ questions })).toEqual([
    {
      id: 'q1',
      question: '谁是主角？',
      type: 'single',
      options: [
        { id: 'a', label: '周浔' },
        { id: '闻苇', label: '闻苇' },
        { id: '沈渔', label: '沈渔' },
      ],
      allowFreeform: true,
    },
    { id: 'q4', question: '写什么？', type: 'text', options: [], allowFreeform: false },
    { id: 'x', question: '选哪些？', type: 'multiple', options: [], allowFreeform: true },
    { id: 'q6', question: '哪种？', type: 'single', options: [], allowFreeform: true },
  ]);
});

const CHOICES = 'Each single or multiple choice question needs between 2 and 5 options.';
test.each<[JsonRecord, string | undefined]>([
  [{ question: '？', options: options(2), allowFreeform: false }, undefined],
  [{ questions: [{ question: '？', type: 'text', options: options(9) }] }, undefined],
  [{ questions: [], question: '？' }, 'At least one question with text is required.'],
  [
    { questions: Array(7).fill({ question: '？', type: 'text' }) },
    'At most 6 questions are allowed in one call.',
  ],
  [
    {
      questions: [
        { question: '？', type: 'text' },
        { id: 'q1', question: '？', type: 'text' },
      ],
    },
    'Each question needs a unique id.',
  ],
  [{ question: '？', options: options(1) }, CHOICES],
  [{ question: '？', options: options(6) }, CHOICES],
])('%j is refused with %s', (request, problem) => {
  expect(problemWith(cleanQuestions(request))).toBe(problem);
});

test('only answers that say something to a question of the card are recorded', () => {
  const questions = cleanQuestions({ questions: [{ question: '？' }, { question: '！' }] });
  const answers = [
    { questionId: 'q1', answer: { via: 'freeform', text: ' 都行 ' } },
    { questionId: ' q2 ', answer: { via: 'option', optionIds: ['b', ' ', 'a'], labels: [''] } },
    { questionId: 'q2', answer: { optionId: 'a', label: '甲' } },
    { questionId: 'q1', answer: { via: 'dismissed', text: 'x' } },
    { questionId: 'q3', answer: { via: 'dismissed' } },
    { questionId: 'q1', answer: { via: 'freeform', text: ' ' } },
    { questionId: 'q1', answer: { via: 'option' } },
    null,
  ];
  expect(cleanAnswers(answers, questions)).toEqual([
    { questionId: 'q1', answer: { via: 'freeform', text: '都行' } },
    { questionId: 'q2', answer: { via: 'option', optionIds: ['b', 'a'] } },
    { questionId: 'q2', answer: { via: 'option', optionId: 'a', label: '甲' } },
    { questionId: 'q1', answer: { via: 'dismissed' } },
  ]);
  expect(cleanAnswers('a', questions)).toEqual([]);
});

test.each([
  [undefined, 300_000],
  [500, 300_000],
  ['60000', 60_000],
  [900_000, 300_000],
])('a wish to wait %j ms gives %i', (wish, expected) => {
  expect(resolveQuestionTimeoutMs(wish)).toBe(expected);
});
