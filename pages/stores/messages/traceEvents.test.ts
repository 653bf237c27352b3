import { expect, test } from 'vitest';
import type { ModelTraceItem, RunEvent } from '../../../shared/records/runEvent';
import { appendMessageEvent, mergeRunEvents } from './traceEvents';

const at = '2026-05-03T06:05:00.000Z';
const trace = (...items: ModelTraceItem[]): RunEvent => ({ type: 'model-trace', at, items });
const call = (id: string, status: 'pending' | 'success'): ModelTraceItem => ({
  id,
  kind: 'tool-call',
  status,
});
const thought = (id: string, text: string): ModelTraceItem => ({ id, kind: 'thinking', text });
const warning: RunEvent = { type: 'warning', at, message: '慢' };

test('a step keeps its place and shows its newest state', () => {
  const events = [trace(call('a', 'pending'), call('b', 'pending')), warning];
  expect(appendMessageEvent(events, trace(call('a', 'success'), call('c', 'pending')))).toEqual([
    trace(call('a', 'success'), call('b', 'pending')),
    warning,
    trace(call('c', 'pending')),
  ]);
});

test('the events of the finished run repeat neither thoughts nor notices', () => {
  const live = [trace(thought('live', '先别揭是谁')), warning];
  const final = [trace(thought('item_1', '先别揭是谁。'), call('a', 'success')), warning];
  expect(mergeRunEvents(live, final)).toEqual([...live, trace(call('a', 'success'))]);
});
