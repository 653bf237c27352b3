import { describe, expect, test, vi } from 'vitest';
import type { ModelTraceItem, RunEvent } from '../../../shared/records/runEvent';
import { registerRun } from '../activeRuns';
import type { AgentRun } from './agentRun';
import { describeRunStopLossBreach, detectRunStopLoss, resolveRunStopLossLimits } from './stopLoss';
import { watchStopLoss } from './stopLossWatch';

const START = Date.parse('2026-01-01T00:00:00Z');
const atMinute = (minute: number) => new Date(START + minute * 60_000).toISOString();

const trace = (...items: ModelTraceItem[]): RunEvent => ({
  type: 'model-trace',
  at: atMinute(0),
  items,
});
const call = (id: string, input = id): RunEvent =>
  trace({ id, kind: 'tool-call', toolName: 'exec', input });
const question = (minute: number): RunEvent => ({
  type: 'ask-user',
  at: atMinute(minute),
  requestId: 'q',
});
const answer = (minute: number): RunEvent => ({
  type: 'ask-user-answer',
  at: atMinute(minute),
  requestId: 'q',
});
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
      'by a patch that is refused after each look at the file',
      Array.from({ length: 6 }, (_, n) => [
        trace({ id: `p${n}`, kind: 'tool-call', toolName: 'apply_patch', input, isRefused: true }),
        call(`c${n}`, 'cat'),
      ]).flat(),
      1,
      '同一个动作连续重复 6 次，超过上限 6 次',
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
    ['not by the clock while the author thinks', [question(1), answer(10)], 15, undefined],
    ['by a question left open', [question(0)], 31, '等待用户作答已达 31 分钟，超过上限 30 分钟'],
    ['not by an answer without a question', [answer(9)], 9, undefined],
  ])('%s', (_what, events, minute, expected) => {
    const now = START + minute * 60_000;
    const breach = detectRunStopLoss(events, START, now, resolveRunStopLossLimits());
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

test('the hours in which the machine slept are none of the run', () => {
  vi.useFakeTimers();
  const active = registerRun({ runId: 'run', projectId: 'work' });
  const record = () => Promise.resolve();
  const end = watchStopLoss({ active, events: [], record } as Partial<AgentRun> as AgentRun, {});
  vi.advanceTimersByTime(5 * 60_000);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  vi.advanceTimersByTime(4 * 60_000);
  expect(active.stop.signal.aborted).toBe(false);
  vi.advanceTimersByTime(2 * 60_000);
  expect(active.stop.signal.aborted).toBe(true);
  end();
  vi.useRealTimers();
});
