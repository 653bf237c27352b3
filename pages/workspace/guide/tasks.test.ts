import { expect, test } from 'vitest';
import { caseIdOf, guideTasks } from './tasks';

test('the service may name every task but the first', () => {
  const labels = { labels: { open_new: '开新书', outline: '章纲' } };
  const named = (scene: 'novel' | 'short-drama', answer = labels) =>
    guideTasks(scene, answer).map(({ label }) => label);
  expect(named('novel').slice(0, 4)).toEqual(['找灵感', '续写卡文', '拆爆款', '章纲']);
  expect(named('short-drama', { labels: {} } as never)[3]).toBe('分集纲');
});

test('a case has an id of its text', () => {
  expect(caseIdOf('abc')).toBe('case-22ci');
});
