import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { GoalStatus } from '../../../shared/records/goal';
import type { ProjectRecord } from '../../../shared/records/project';
import { appendConversationMessage, createConversation } from '../../projects/conversations';
import { createProject } from '../../projects/newProject';
import { enterConversation } from '../run/conversationTurns';
import { createGoal, endGoals, listGoals, readGoal, updateGoal } from './goalRecord';
import { goalHandlers } from './goalService';
import { resolveGoalTurn } from './goalTurn';

let project: ProjectRecord;
let conversationId: string;
const write = async (path: string, text: string) => {
  await mkdir(dirname(join(project.folderPath, path)), { recursive: true });
  await writeFile(join(project.folderPath, path), text);
};
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
  await write('目标/spec.md', '验收标准');
  await write('验收/verify.mjs', 'console.log("{}")');
});
beforeEach(() => {
  conversationId = randomUUID();
});

async function goalThatIs(status: GoalStatus, change: object = {}) {
  const goal = await createGoal({
    projectId: project.id,
    conversationId,
    objectiveRaw: '写完一卷',
    specPath: '目标/spec.md',
    verifierPath: '验收/verify.mjs',
  });
  return updateGoal(goal, { status, round_count: 9, ...change });
}
const later = () => new Date(Date.now() + 1000).toISOString();
const EARLIER = '2020-01-01T00:00:00.000Z';

type Sent = 'since' | 'before' | 'by a rule';
const times: Record<Sent, () => string | null> = {
  since: later,
  before: () => EARLIER,
  'by a rule': () => null,
};

const PLANNING = '规划阶段';
const EXECUTING = '执行阶段';
const REFUSED = '没有生效';
const STOPPED = '停下的目标';

test.each<[GoalStatus, string, Sent, GoalStatus, string?]>([
  ['planning', '主角是船工', 'before', 'planning', PLANNING],
  ['planning', '写今天的一章', 'by a rule', 'planning'],
  ['planning', '/goal', 'since', 'planning', PLANNING],
  ['planning', '好的', 'since', 'planning', PLANNING],
  ['awaiting_spec_confirmation', '再改改', 'since', 'planning', PLANNING],
  ['awaiting_spec_confirmation', '再改改', 'before', 'planning', PLANNING],
  ['awaiting_spec_confirmation', '可以', 'before', 'awaiting_spec_confirmation'],
  ['awaiting_spec_confirmation', '/goal', 'since', 'executing', EXECUTING],
  ['awaiting_spec_confirmation', '开始执行', 'since', 'executing', EXECUTING],
  ['awaiting_spec_confirmation', '可以，但先改字数', 'since', 'planning', PLANNING],
  ['awaiting_spec_confirmation', '/goal', 'by a rule', 'awaiting_spec_confirmation', REFUSED],
  ['awaiting_confirmation', '不死', 'since', 'executing', EXECUTING],
  ['awaiting_confirmation', '查一遍错字', 'by a rule', 'awaiting_confirmation'],
  // Said right after the word that has stopped it.
  ['awaiting_confirmation', '没事了，你继续', 'before', 'executing', '目标停着'],
  ['awaiting_confirmation', '/goal', 'before', 'awaiting_confirmation', REFUSED],
  // It may be a yes in words that no rule knows.
  ['paused', '钱充了，接着来', 'since', 'paused', STOPPED],
  ['paused', '可以了', 'since', 'paused', STOPPED],
  ['paused', '钱充了，接着来', 'before', 'paused', STOPPED],
  ['paused', '写今天的一章', 'by a rule', 'paused'],
  ['paused', '好，继续写', 'since', 'executing', EXECUTING],
  ['paused', '/goal', 'by a rule', 'executing', EXECUTING],
  // Its host has ended.
  ['executing', '查一遍错字', 'since', 'paused', STOPPED],
  ['executing', '/goal', 'since', 'executing', EXECUTING],
  // It has made way for this.
  ['executing', '查一遍错字', 'before', 'executing', EXECUTING],
  ['executing', '继续', 'before', 'executing', EXECUTING],
  ['executing', '查一遍错字', 'by a rule', 'paused'],
  ['blocked', '继续写', 'since', 'executing', EXECUTING],
  ['blocked', '他话少，怕冷', 'since', 'blocked', STOPPED],
  // Sent in the round that it got stuck in.
  ['blocked', '大纲放进去了，接着写', 'before', 'blocked', STOPPED],
  ['blocked', '/goal 写下一卷，一直继续', 'since', 'blocked', PLANNING],
  ['blocked', '/goal', 'by a rule', 'blocked', REFUSED],
  ['blocked', '/goal', 'since', 'executing', EXECUTING],
])(
  'a goal that is %s hears %s, sent %s, and is %s',
  async (status, text, sent, next, directive) => {
    const { id } = await goalThatIs(status);
    const turn = await resolveGoalTurn(project, conversationId, text, times[sent]());
    expect((await readGoal(project.id, id))?.status).toBe(next);
    if (directive) expect(turn.directive).toContain(directive);
    else expect(turn.directive).toBeUndefined();
  },
);

test.each([
  ['/goal 写完一卷', []],
  ['/goal 写下一卷', [expect.objectContaining({ level: 'warning' })]],
])('a goal whose first run was broken off hears %s', async (text, notices) => {
  const { id } = await goalThatIs('planning');
  const turn = await resolveGoalTurn(project, conversationId, text, later());
  expect(turn).toMatchObject({ goal: { id, status: 'planning' }, notices });
  expect(turn.directive).toContain(PLANNING);
});

test('who has been answered something else since a pause does not mean the goal', async () => {
  conversationId = (await createConversation(project.id, {})).id;
  const { id } = await goalThatIs('paused');
  const reply = (content: string, name: string) =>
    appendConversationMessage(project, conversationId, {
      type: 'message',
      id: randomUUID(),
      role: 'assistant',
      createdAt: EARLIER,
      content,
      events: [{ type: 'tool', at: EARLIER, name }],
    });
  await reply('已取消本次运行', 'goal.status');
  await reply('黑的。', 'goal.turn');
  await resolveGoalTurn(project, conversationId, '继续');
  expect((await readGoal(project.id, id))?.status).toBe('paused');
  await reply('已取消本次运行', 'goal.status');
  await resolveGoalTurn(project, conversationId, '继续');
  expect((await readGoal(project.id, id))?.status).toBe('executing');
});

test('a paused goal goes on with the message that it was at work on, sent again', async () => {
  conversationId = (await createConversation(project.id, {})).id;
  const { id } = await goalThatIs('paused');
  const say = (role: 'user' | 'assistant', content: string, name: string) =>
    appendConversationMessage(project, conversationId, {
      type: 'message',
      id: randomUUID(),
      role,
      createdAt: EARLIER,
      content,
      events: [{ type: 'tool', at: EARLIER, name }],
    });
  const hear = async (text: string) => {
    await say('user', text, '');
    await resolveGoalTurn(project, conversationId, text);
    return (await readGoal(project.id, id))?.status;
  };
  await say('user', '那你写吧，明早看', '');
  await say('assistant', '已取消本次运行', 'goal.status');
  expect(await hear('查一遍错字')).toBe('paused');
  expect(await hear('那你写吧，明早看')).toBe('executing');
});

test.each<[string, Sent, GoalStatus, { isPending?: boolean; isOpen?: boolean }]>([
  ['确认完成', 'since', 'completed', {}],
  // The agent may just have offered to rewrite the end.
  ['好', 'since', 'executing', { isOpen: true }],
  ['继续', 'since', 'executing', { isOpen: true }],
  // Said while the last chapter was written.
  ['还是写满五章吧', 'before', 'executing', { isOpen: true }],
  ['继续', 'before', 'executing', { isOpen: false }],
  ['确认完成', 'before', 'awaiting_confirmation', { isPending: true }],
  ['写今天的一章', 'by a rule', 'awaiting_confirmation', { isPending: true }],
])('a goal that is done hears %s, sent %s, and is %s', async (text, sent, status, expected) => {
  const { isPending = false, isOpen } = expected;
  await goalThatIs('awaiting_confirmation', { completion_pending: true });
  const turn = await resolveGoalTurn(project, conversationId, text, times[sent]());
  expect(turn.goal).toMatchObject({ status, completion_pending: isPending });
  expect(turn.isOpen).toBe(isOpen);
});

test('a goal hears its author though the clock has been set back', async () => {
  await goalThatIs('awaiting_confirmation');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 8 * 60 * 60 * 1000 });
  const { goal } = await resolveGoalTurn(project, conversationId, '不死');
  vi.useRealTimers();
  expect(goal?.status).toBe('executing');
});

test('a stuck goal has all its rounds again once its script is repaired, and hears before what is wrong', async () => {
  const { id } = await goalThatIs('blocked', {
    verifier_path: '验收/mine.mjs',
    verifier_hash: 'x',
  });
  const go = () => resolveGoalTurn(project, conversationId, '/goal', later());
  const refused = await go();
  expect(refused.notices).toEqual([
    { level: 'warning', message: '未找到验收脚本 验收/mine.mjs。目标仍在已卡住状态。' },
  ]);
  expect(refused.directive).toContain('未找到验收脚本 验收/mine.mjs。');
  await write('验收/mine.mjs', 'console.log("{}")');
  expect((await go()).goal).toMatchObject({ id, status: 'executing', round_count: 0 });
});

test('only a run at work in its conversation pursues a goal, whatever its record says', async () => {
  await goalThatIs('executing');
  const shown = async () => (await goalHandlers.getActiveGoal(project.id, conversationId))?.status;
  expect(await shown()).toBe('paused');
  const key = `${project.id}:${conversationId}`;
  const leave = await enterConversation(key, new AbortController().signal);
  expect(await shown()).toBe('executing');
  leave();
});

test('goals of one work have files of their own until they are over', async () => {
  const other = await createProject({ name: '两个目标' });
  // A goal on another computer has written it.
  await mkdir(join(other.folderPath, '目标'));
  await writeFile(join(other.folderPath, '目标/spec-2.md'), '验收标准');
  const begin = async () => {
    const { goal, directive = '' } = await resolveGoalTurn(other, randomUUID(), '/goal 写');
    expect(directive).toContain(`\`${goal?.spec_path}\``);
    expect(directive).toContain(`\`${goal?.verifier_path}\``);
    return goal?.verifier_path;
  };
  const paths = await Promise.all([begin(), begin(), begin()]);
  expect(paths.toSorted()).toEqual(['验收/verify-3.mjs', '验收/verify-4.mjs', '验收/verify.mjs']);
  const [first, ...others] = await listGoals(other.id);
  for (const goal of others) await updateGoal(goal, { status: 'completed' });
  if (first) await updateGoal(first, { status: 'paused' });
  // With its conversation.
  await endGoals(other.id, first?.conversation_id ?? '');
  expect(await begin()).toBe('验收/verify.mjs');
  await rm(other.folderPath, { recursive: true });
});
