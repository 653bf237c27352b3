import { expect, test } from 'vitest';
import type { RunEvent } from '../../../shared/records/runEvent';
import type { GoalRecord } from './goalRecord';
import {
  type GoalRoundBlock,
  keepGoalRoundBlock,
  takeGoalRoundBlock,
  takeUnansweredCard,
} from './goalRound';
import { judgeGoalRound, noticeOf, type VerifierOutcome } from './judgeRound';

const fenced = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;

test.each([
  ['写好了。', '写好了。', 'none'],
  [`好。\n\n${fenced('inkloom-goal-round', '{"action":" Advance "}')}\n`, '好。', 'advance'],
  [`好。\n${fenced('json inkloom-goal-round', '{坏')}`, '好。', 'none'],
  [
    `${fenced('md', '诗')}\n${fenced('inkloom-goal-round', '{"action":"跑"}')}`,
    fenced('md', '诗'),
    'none',
  ],
])('the end of the round %j', (reply, content, action) => {
  expect(takeGoalRoundBlock(reply)).toMatchObject({ content, block: { action } });
});

test('a reply with blank lines without end is read at once', () => {
  const start = process.cpuUsage();
  const reply = `好${'\n'.repeat(100_000)}完`;
  expect(takeGoalRoundBlock(reply).content).toBe(reply);
  expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
});

test.each([
  ['without its last fence', '```inkloom-goal-round\n{"action":"confirm","reason":"生还是死？"}\n'],
  [
    'behind a block without one',
    '```md\n诗\n```inkloom-goal-round\n{"action":"confirm","reason":"生还是死？"}\n```',
    '```md\n诗',
  ],
  ['as mere JSON', '```json\n{ "action": "confirm", "reason": "生还是死？" }\n```'],
  ['without any fence', 'inkloom-goal-round\n{"action":"confirm","reason":"生还是死？"}'],
  [
    'as JSON before a last word',
    '```json\n{"action":"confirm","reason":"生还是死？"}\n```\n等你决定。',
    '等你决定。',
  ],
  ['in single quotes', "```json\n{'action': 'confirm', 'reason': '生还是死？'}\n```"],
  [
    'in Chinese quotes',
    fenced('inkloom-goal-round', '{“action”：“confirm”，“reason”：“生还是死？”}'),
  ],
  [
    'with quotation marks in it',
    fenced('inkloom-goal-round', '{"action":"confirm","reason":"让她"生"\n还是"死"？"}'),
    '',
    '让她"生"\n还是"死"？',
  ],
])('a question stops the round %s', (_how, block, rest = '', reason = '生还是死？') => {
  expect(takeGoalRoundBlock(`写好了。\n\n${block}`)).toEqual({
    block: { action: 'confirm', reason },
    content: `写好了。\n\n${rest}`.trimEnd(),
  });
});

const at = '';
const card = (requestId: string, question: string): RunEvent => ({
  type: 'ask-user',
  at,
  requestId,
  questions: [{ id: 'q1', question, type: 'single', options: [], allowFreeform: true }],
});
const timeout = (requestId: string): RunEvent => ({ type: 'ask-user-timeout', at, requestId });
const answer = (requestId: string): RunEvent => ({ type: 'ask-user-answer', at, requestId });

test.each<[string, RunEvent[], string | undefined]>([
  ['nobody was there', [card('1', '生还是死？'), timeout('1')], '提问没有等到你的回答：生还是死？'],
  ['it was answered', [card('1', '生还是死？'), answer('1')], undefined],
  [
    'it was asked again',
    [card('1', '生？'), timeout('1'), card('2', '生？'), answer('2')],
    undefined,
  ],
  ['nothing was asked', [], undefined],
])('a question card stops a round unless its author has answered: %s', (_what, events, reason) => {
  expect(takeUnansweredCard(events)).toEqual(reason && { action: 'confirm', reason });
});

test('a reply that goes on from another one ends its round as that did', () => {
  const spec = fenced('inkloom-goal-round', '{"action":"spec"}');
  const advance = fenced('inkloom-goal-round', '{"action":"advance"}');
  expect(keepGoalRoundBlock('查过了。', `好。\n${spec}\n`)).toBe(`查过了。\n\n${spec}`);
  expect(keepGoalRoundBlock(advance, spec)).toBe(advance);
  expect(keepGoalRoundBlock('查过了。', '好。')).toBe('查过了。');
});

test('what only looks like the end of a round stays in the reply', () => {
  const reply = `给你：\n${fenced('json', '{"action":"ask","npc":"船工"}')}`;
  expect(takeGoalRoundBlock(reply)).toMatchObject({ block: { action: 'none' }, content: reply });
});

test('only the first mark of a round is taken out', () => {
  const later = fenced('inkloom-goal-round', '{"action":"pause"}');
  const taken = takeGoalRoundBlock(`${fenced('inkloom-goal-round', '{"action":"ask"}')}\n${later}`);
  expect(taken).toEqual({ block: { action: 'ask', reason: '' }, content: `\n${later}` });
});

const clean: VerifierOutcome = {
  intact: true,
  ran: true,
  failed: false,
  done: false,
  stop: false,
  metrics: { chapters: 1 },
  reason: '',
};
const goal = {
  status: 'executing',
  round_count: 1,
  idle_rounds: 2,
  tokens_used: 0,
  last_metrics: { chapters: 1 },
  last_artifact_fingerprint: 'a',
} as unknown as GoalRecord;

interface Round {
  readonly goal?: Partial<GoalRecord>;
  readonly action?: GoalRoundBlock['action'];
  readonly reason?: string;
  readonly verifier?: Partial<VerifierOutcome>;
  readonly fingerprint?: string;
}

test.each<[string, Round, object]>([
  [
    'done',
    { verifier: { done: true }, action: 'respond' },
    { kind: 'awaiting_confirmation', goal: { completion_pending: true, idle_rounds: 0 } },
  ],
  [
    'wanting a decision',
    { verifier: { stop: true } },
    {
      kind: 'awaiting_confirmation',
      reason: '本轮产出需要用户拍板。',
      goal: { completion_pending: false, idle_rounds: 2 },
    },
  ],
  [
    'asking, though the script has something to say',
    { action: 'confirm', reason: '生还是死？', verifier: { reason: '13 章' } },
    { kind: 'awaiting_confirmation', reason: '生还是死？', goal: { idle_rounds: 2 } },
  ],
  [
    'asking, though the script takes the work for done',
    { action: 'confirm', reason: '生还是死？', verifier: { done: true, reason: '13 章' } },
    { reason: '生还是死？', goal: { completion_pending: true } },
  ],
  [
    'asking, though the script fails',
    { action: 'confirm', verifier: { failed: true } },
    { kind: 'awaiting_confirmation' },
  ],
  [
    'answering, though the script fails',
    { action: 'respond', verifier: { failed: true } },
    { kind: 'awaiting_confirmation', goal: { idle_rounds: 0 } },
  ],
  ['idle for the third time', {}, { kind: 'blocked', reason: 'NO_PROGRESS' }],
  [
    'idle for the first time',
    { goal: { idle_rounds: 0 } },
    { kind: 'continue', goal: { idle_rounds: 1, status: 'executing' } },
  ],
  [
    'with a failing script',
    { goal: { idle_rounds: 0 }, verifier: { failed: true, metrics: null, reason: '坏' } },
    {
      kind: 'script_failed',
      reason: '验收脚本执行失败：坏',
      goal: { last_metrics: { chapters: 1 } },
    },
  ],
  [
    'with another script',
    { goal: { idle_rounds: 0 }, verifier: { intact: false, ran: false } },
    { kind: 'continue', goal: { idle_rounds: 1 } },
  ],
  [
    'the first one',
    { goal: { last_artifact_fingerprint: '' } },
    { kind: 'continue', goal: { idle_rounds: 0 } },
  ],
  [
    'with new text',
    { fingerprint: 'b' },
    { kind: 'continue', reason: '', goal: { idle_rounds: 0, round_count: 2 } },
  ],
  [
    'at the limit',
    { fingerprint: 'b', goal: { round_count: 4 } },
    { kind: 'blocked', reason: '达到轮次上限（5）。' },
  ],
])('a round %s', (_what, round, expected) => {
  const verdict = judgeGoalRound({
    goal: { ...goal, ...round.goal },
    block: { action: round.action ?? 'advance', reason: round.reason ?? '' },
    verifier: { ...clean, ...round.verifier },
    artifactFingerprint: round.fingerprint ?? 'a',
    tokensUsed: 0,
    maxRounds: 5,
  });
  expect(verdict).toMatchObject(expected);
});

test('a goal that waits tells once what its script has found', () => {
  const told = (found: string) =>
    noticeOf({ kind: 'awaiting_confirmation', reason: '2 章', goal }, found);
  expect(told('2 章')).toBe('**本轮停下等确认。** 2 章\n\n确认后回 `/goal` 继续下一批。');
  expect(told('缺 1 章')).toContain('** 2 章\n\n验收脚本的结果：缺 1 章\n\n');
});
