import { describe, expect, test } from 'vitest';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import { searchConversations } from './conversationSearch';
import { defaultSidebarMenuConfig, parseSidebarMenuConfig } from './menuConfig';
import { relativeTimeParts } from './relativeTime';

describe('the menu from the configuration', () => {
  const parse = (version: number, items: unknown) =>
    parseSidebarMenuConfig(JSON.stringify({ version, items }));
  const item = (id: string, enabled: unknown = true) => ({ id, enabled });

  test.each([
    ['no value', undefined],
    ['no JSON', '{'],
    ['no list', '{"version":2,"items":{}}'],
    ['an unknown version', '{"version":3,"items":[]}'],
  ])('%s gives the built-in one', (_, value) => {
    expect(parseSidebarMenuConfig(value)).toEqual(defaultSidebarMenuConfig);
  });

  test('version 1 switches; the group follows its tools, not its own switch', () => {
    const toolsOf = (...items: unknown[]) => parse(1, items).find(({ id }) => id === 'ai-tools');
    expect(toolsOf(item('detect', false), item('ai-tools', false))).toEqual({
      id: 'ai-tools',
      enabled: true,
      children: [item('detect', false), item('book-deconstruction')],
    });
    expect(toolsOf(item('detect', false), item('book-deconstruction', false))?.enabled).toBe(false);
  });

  test('version 2 orders; what it leaves out keeps its usual neighbours', () => {
    const items = [
      item('daily'),
      item('skills', false),
      item('daily', false),
      item('x'),
      item('automation', 1),
    ];
    const menu = parse(2, items);
    expect(menu.map(({ id, enabled }) => (enabled ? id : `-${id}`))).toEqual([
      'new-project',
      'ai-imitation',
      'daily',
      '-skills',
      'ai-tools',
      'automation',
    ]);
  });
});

test.each([
  [-5, '1分'],
  [0.5, '1分'],
  [59, '59分'],
  [23 * 60, '23小时'],
  [3 * 24 * 60, '3天'],
  [13 * 24 * 60, '1周'],
  [30 * 24 * 60, '1月'],
])('%s minutes ago is told as %s', (minutes, expected) => {
  const now = Date.parse('2026-05-03T06:05:00.000Z');
  const { value, unit } =
    relativeTimeParts(new Date(now - minutes * 60_000).toISOString(), now) ?? {};
  expect(`${value}${unit}`).toBe(expected);
});

test('an unreadable time tells nothing', () => {
  expect(relativeTimeParts('?', 0)).toBeUndefined();
});

test('conversations are found by their title or their project', () => {
  const project = (id: string, name: string) => ({ id, name }) as ProjectRecord;
  const conversation = (title: string, updatedAt: string, pinnedAt?: string) =>
    ({ id: title, title, updatedAt, pinnedAt }) as ConversationRecord;
  const find = (query: string) => {
    const { pinned, recent } = searchConversations(
      [project('a', '雾渡 Night'), project('b', '北境')],
      {
        a: [conversation('章纲', '2'), conversation('伏笔', '3'), conversation('人物', '1', '5')],
        b: [conversation('章纲二', '4')],
        gone: [conversation('章纲三', '9')],
      },
      query,
    );
    return [pinned, recent].map((entries) => entries.map((entry) => entry.conversation.title));
  };
  expect(find(' NIGHT ')).toEqual([['人物'], ['伏笔', '章纲']]);
  expect(find('章纲')).toEqual([[], ['章纲二', '章纲']]);
});
