import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ModelTraceItem, RunEvent } from '../../../shared/records/runEvent';
import { registerRun } from '../activeRuns';
import type { AgentRun } from './agentRun';
import { describeRunStopLossBreach, detectRunStopLoss, resolveRunStopLossLimits } from './stopLoss';
import { watchStopLoss } from './stopLossWatch';

const MINUTE = 60_000;
const at = '2026-01-01T00:00:00Z';

const trace = (...items: ModelTraceItem[]): RunEvent => ({
  type: 'model-trace',
  at,
  items,
});
const call = (id: string, input = id): RunEvent =>
  trace({ id, kind: 'tool-call', toolName: 'exec', input });
const question: RunEvent = { type: 'ask-user', at, requestId: 'q' };
const answer: RunEvent = { type: 'ask-user-answer', at, requestId: 'q' };
const plan: RunEvent = { type: 'plan', at, steps: ['写第一章'] };
const input = '*** Begin Patch';
const calls = (count: number) => Array.from({ length: count }, (_, n) => call(`${n}`));

describe('a run is stopped', () => {
  test.each([
    ['not while all is well', [call('1'), call('2')], 9, undefined],
    [
      'at the third same call',
      [call('1', 'ls'), call('2', 'ls'), call('3', 'ls')],
      1,
      '同一个动作连续重复 3 次，超过上限 3 次',
    ],
    [
      'not by patches of one file in a row',
      ['1', '2', '3'].map((id) =>
        trace({ id, kind: 'tool-call', toolName: 'apply_patch', input: '{"changes":[]}' }),
      ),
      1,
      undefined,
    ],
    [
      'by a patch that is refused again and again',
      ['1', '2', '3'].map((id) =>
        trace({ id, kind: 'tool-call', toolName: 'apply_patch', input, isRefused: true }),
      ),
      1,
      '同一个动作连续重复 3 次，超过上限 3 次',
    ],
    [
      'by patches that are all refused, after each look at the file',
      Array.from({ length: 10 }, (_, n) => [
        trace({
          id: `p${n}`,
          kind: 'tool-call',
          toolName: 'apply_patch',
          input: `${input} ${n}`,
          isRefused: true,
        }),
        call(`c${n}`, 'cat'),
      ]).flat(),
      1,
      '同一个动作连续重复 9 次，超过上限 9 次',
    ],
    [
      'by a plan that is written down again and again',
      [plan, plan, plan],
      1,
      '同一个动作连续重复 3 次，超过上限 3 次',
    ],
    ['not by a plan beside the work', [plan, call('1'), plan, call('2'), plan], 1, undefined],
    [
      'not by a call that is refused in each chapter while the chapters are written',
      Array.from({ length: 9 }, (_, n) => [
        trace({ id: `r${n}`, kind: 'tool-call', toolName: 'read', input: '{}', isRefused: true }),
        call(`c${n}`, 'cat'),
        call(`w${n}`),
      ]).flat(),
      1,
      undefined,
    ],
    ['not by a call that starts and ends', [call('1'), call('1'), call('1')], 1, undefined],
    [
      'not by calls between others',
      [call('1', 'a'), call('2'), call('3', 'a'), call('4', 'a')],
      1,
      undefined,
    ],
    ['at the thirtieth call', calls(40), 1, '工具调用已达 30 次，超过上限 30 次'],
    [
      'by endless thoughts',
      [trace({ id: 't', kind: 'thinking', text: '想'.repeat(2_000_000) })],
      1,
      '思考内容已达 2000000 字符，超过上限 2000000 字符',
    ],
    ['by the clock', [], 10.49, '运行时长已达 10 分钟，超过上限 10 分钟'],
  ])('%s', (_what, events, minutes, expected) => {
    const spent = { workedMs: minutes * MINUTE, waitedMs: 0 };
    const breach = detectRunStopLoss(events, spent, resolveRunStopLossLimits());
    expect(breach && describeRunStopLossBreach(breach)).toBe(expected);
  });
});

test.each([
  ['45.9', 45],
  ['0', 1],
  [9999, 500],
  ['abc', 30],
  [null, 30],
  ['', 30],
])('a limit set to %j becomes %j', (value, expected) => {
  const limits = resolveRunStopLossLimits({ run_stop_loss_tool_calls: value });
  expect(limits.toolCalls).toBe(expected);
});

/** A run under the watch, with what it tells and what the clock shows meanwhile. */
function watched() {
  vi.useFakeTimers();
  const events: RunEvent[] = [];
  const active = registerRun({ runId: 'run', projectId: 'work' });
  const record = () => Promise.resolve();
  const end = watchStopLoss({ active, events, record } as Partial<AgentRun> as AgentRun, {});
  onTestFinished(() => {
    end();
    vi.useRealTimers();
  });
  const now = performance.now.bind(performance);
  let slept = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now() + slept);
  const setClock = (hours: number) => vi.setSystemTime(Date.now() + hours * 60 * MINUTE);
  return {
    pass: (minutes: number) => vi.advanceTimersByTime(minutes * MINUTE),
    setClock,
    sleep: (hours: number) => {
      setClock(hours);
      slept += hours * 60 * MINUTE;
    },
    tell: (...told: RunEvent[]) =>
      events.push(...told.map((event) => ({ ...event, at: new Date().toISOString() }))),
    getOn: (hasGotOn: () => Promise<boolean>) => Object.assign(active, { hasGotOn }),
    stoppedBecause: () => active.stoppedBecause,
  };
}

test('a long work may last as long as it gets on, but not repeat itself', async () => {
  const { getOn, pass, stoppedBecause } = watched();
  let steps = 3;
  getOn(async () => steps-- > 0);
  const settle = () => vi.advanceTimersByTimeAsync(0);
  for (const _limit of [1, 2, 3]) {
    pass(10);
    await settle();
  }
  pass(9);
  await settle();
  expect(stoppedBecause()).toBeUndefined();
  pass(1);
  await settle();
  expect(stoppedBecause()).toContain('运行时长已达 10 分钟');

  const other = watched();
  other.getOn(async () => true);
  other.tell(call('1', 'ls'), call('2', 'ls'), call('3', 'ls'));
  other.pass(1);
  expect(other.stoppedBecause()).toContain('同一个动作连续重复 3 次');
});

test('the hours in which the machine slept are none of the run, nor did its author think so long', () => {
  const { pass, sleep, tell, stoppedBecause } = watched();
  pass(4);
  sleep(8);
  pass(4);
  tell(question);
  pass(2);
  sleep(8);
  pass(20);
  tell(answer);
  pass(1);
  expect(stoppedBecause()).toBeUndefined();
  pass(1);
  expect(stoppedBecause()).toContain('运行时长已达 10 分钟');
});

test('a question that is left open ends the run some day', () => {
  const { pass, tell, stoppedBecause } = watched();
  tell(question);
  pass(29);
  expect(stoppedBecause()).toBeUndefined();
  pass(2);
  expect(stoppedBecause()).toContain('等待用户作答已达 30 分钟');
});

test('a clock that is set back hides nothing of the run', () => {
  const { pass, setClock, tell, stoppedBecause } = watched();
  pass(1);
  setClock(-8);
  tell(call('1', 'ls'), call('2', 'ls'), call('3', 'ls'));
  pass(1);
  expect(stoppedBecause()).toContain('同一个动作连续重复 3 次');
});
