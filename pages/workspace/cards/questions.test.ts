import { describe, expect, test } from 'vitest';
import type { AskUserQuestion, RunEvent } from '../../../shared/records/runEvent';
import {
  answerLabels,
  answerSummary,
  answersInWords,
  askUserAnswersFor,
  buildAskUserAnswer,
  emptyDraft,
  hasPendingAskUser,
  latestAskUserRequest,
} from './questions';

const at = '2026-05-03T06:05:00.000Z';
const options = [
  { id: 'a', label: '甲' },
  { id: 'b', label: '乙' },
];
const question = (type: AskUserQuestion['type']): AskUserQuestion => ({
  id: 'q',
  question: '谁刻的？',
  type,
  options: type === 'text' ? [] : options,
  allowFreeform: true,
});
const ask: RunEvent = { type: 'ask-user', at, requestId: 'r', questions: [question('single')] };

test('a question is pending until it is answered or has run out', () => {
  const answer = { questionId: 'q', answer: { via: 'dismissed' } } as const;
  expect(hasPendingAskUser([ask])).toBe(true);
  expect(
    hasPendingAskUser([ask, { type: 'ask-user-answer', at, requestId: 'r', answers: [answer] }]),
  ).toBe(false);
  expect(hasPendingAskUser([ask, { type: 'ask-user-timeout', at, requestId: 'r' }])).toBe(false);
  expect(hasPendingAskUser([ask, { type: 'ask-user', at, requestId: 'later' }])).toBe(false);
});

test('records of the older form hold one question', () => {
  const events: RunEvent[] = [
    { type: 'ask-user', at, requestId: 'r', question: '谁？', options },
    { type: 'ask-user-answer', at, requestId: 'r', answer: { via: 'option', optionId: 'b' } },
  ];
  const [first] = latestAskUserRequest(events)?.questions ?? [];
  expect(first).toMatchObject({ id: 'q1', type: 'single', question: '谁？' });
  expect(answerLabels(first, askUserAnswersFor(events, 'r')?.[0]?.answer)).toEqual(['乙']);
});

describe('the answer to one question', () => {
  test.each([
    ['single', { selectedIds: ['a'] }, { via: 'option', optionId: 'a', label: '甲' }],
    [
      'multiple',
      { selectedIds: ['b', 'gone'] },
      { via: 'option', optionIds: ['b', 'gone'], labels: ['乙'] },
    ],
    ['single', {}, undefined],
    [
      'single',
      { mode: 'freeform', selectedIds: ['a'], text: ' 父亲 ' },
      { via: 'freeform', text: '父亲' },
    ],
    ['single', { mode: 'freeform', text: ' ' }, undefined],
    ['text', { text: ' ' }, { via: 'dismissed' }],
    ['text', { mode: 'skipped', text: '父亲' }, { via: 'dismissed' }],
  ] as const)('%s %o', (type, draft, expected) => {
    expect(buildAskUserAnswer(question(type), { ...emptyDraft, ...draft })).toEqual(expected);
  });

  test('reads as a message would tell it, with those before it', () => {
    const asked = ['甲？', '乙？', '丙？'].map((text) => ({
      ...question('single'),
      id: text,
      question: text,
    }));
    const drafts = {
      '甲？': { ...emptyDraft, selectedIds: ['b'], text: '父亲' },
      '乙？': { ...emptyDraft, mode: 'skipped' },
      '丙？': { ...emptyDraft, mode: 'freeform', text: '父亲刻' },
    } as const;
    expect(answersInWords(asked, drafts)).toBe('甲？ 乙\n丙？ 父亲刻');
  });

  test('reads in one line', () => {
    const answer = { via: 'option', optionIds: ['a', 'old'], labels: ['甲', '旧'] } as const;
    expect(answerSummary(question('multiple'), answer)).toBe('甲、旧');
    expect(answerSummary(question('single'), { via: 'dismissed' })).toBe('已跳过');
    expect(answerSummary(question('single'), undefined)).toBe('未回答');
  });
});
