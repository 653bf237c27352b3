import { expect, test } from 'vitest';
import type { ThreadMessage } from '../../stores/messages/threadMessage';
import { dayLabel, turnTimeLabel } from './times';
import { groupTurns } from './turns';

const message = (id: string, role: ThreadMessage['role'], content = id): ThreadMessage => ({
  type: 'message',
  id,
  role,
  content,
  createdAt: '2026-05-03T06:05:00.000Z',
});

test('every message of the author opens a turn; what comes before the first has none', () => {
  const turns = groupTurns([
    message('hello', 'assistant'),
    message('a', 'user', '/user/b7f8 参考  @图书馆/北岭旧案\n写开头'),
    message('a1', 'assistant'),
    message('a2', 'assistant'),
    message('b', 'user', '  '),
  ]);
  expect(
    turns.map(({ index, summary, messages }) => [
      index,
      summary,
      messages.map((m) => m.messageIndex),
    ]),
  ).toEqual([
    [0, '参考 《北岭旧案》 写开头', [1, 2, 3]],
    [1, '空消息', [4]],
  ]);
});

test('a growing reply leaves the other turns as they are', () => {
  const thread = [message('a', 'user'), message('a1', 'assistant'), message('b', 'user')];
  const before = groupTurns(thread);
  const [first, second] = groupTurns([...thread, message('b1', 'assistant')], before);
  expect(first).toBe(before[0]);
  expect(second?.messages).toHaveLength(2);
});

test('times are told as people say them', () => {
  const afternoon = new Date(2026, 4, 3, 14, 5).toISOString();
  expect(turnTimeLabel(afternoon, new Date(2026, 4, 3, 23))).toBe('14:05');
  expect(turnTimeLabel(afternoon, new Date(2026, 4, 4))).toBe('星期日14:05');
  expect(dayLabel(afternoon)).toBe('周日，5月3日');
  expect([turnTimeLabel('?'), dayLabel('?')]).toEqual(['', '']);
});
