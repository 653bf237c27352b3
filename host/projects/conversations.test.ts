import { existsSync } from 'node:fs';
import { appendFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { sortConversations } from '../../shared/conversationOrder';
import type { ConversationMessage, ConversationRecord } from '../../shared/records/conversation';
import type { ProjectRecord } from '../../shared/records/project';
import { writeJsonFile } from '../disk/jsonFiles';
import {
  appendConversationMessage,
  autoRenameConversationAfterFirstRun,
  conversationMessagesPath,
  createConversation,
  deleteConversation,
  ensureConversationPresent,
  listConversations,
  readConversation,
  renameConversation,
  toggleConversationPin,
} from './conversations';
import { titleOfExchange } from './conversationTitle';
import { createProject } from './newProject';
import { readProject } from './projectStore';
import { runDir, saveProjectArtifact } from './runRecords';

let project: ProjectRecord;
beforeEach(async () => {
  project = await createProject({ name: '雾渡' });
});

const message = (role: 'user' | 'assistant', rest: Partial<ConversationMessage> = {}) => ({
  type: 'message' as const,
  id: 'm',
  role,
  createdAt: '2030-01-01T00:00:00.000Z',
  content: '雾',
  ...rest,
});

const failure = {
  runId: 'run-1',
  errorCode: 'run_failed',
  failureStage: 'unknown',
  failureReason: '断了',
  feedbackStatus: 'available',
} as const;

test.each([
  ['请帮我写一个关于修仙少年的开篇', '关于修仙少年的开篇'],
  ['請幫我寫一個守燈人的開篇', '守燈人的開篇'],
  ['/skill 帮我整理一下人物小传。', '人物小传'],
  ['/user/2259cc07-605e 帮我整理一下人物小传。', '人物小传'],
  ['hi\n## 《雾渡》第三章 `提纲`！', '雾渡第三章 提纲'],
  ['看 https://a.cn/b 这一章的节奏', '看 这一章的节奏'],
  ['字'.repeat(30), '字'.repeat(22)],
  ['a'.repeat(70), 'a'.repeat(52)],
  ['好\n\n', '回复里的第一行'],
])('an exchange that begins with %j is called %j', (instruction, title) => {
  expect(titleOfExchange(instruction, '嗯\n回复里的第一行')).toBe(title);
});

test('pinned ones stand first, the latest pin on top, then the latest at work', () => {
  const entry = (id: string, updatedAt: string, pinnedAt?: string) =>
    ({ id, updatedAt, pinnedAt }) as ConversationRecord;
  const sorted = sortConversations([
    entry('old', '1'),
    entry('new', '3'),
    entry('pinned first', '9', '4'),
    entry('pinned last', '2', '5'),
  ]);
  expect(sorted.map(({ id }) => id)).toEqual(['pinned last', 'pinned first', 'new', 'old']);
});

test('a visible conversation becomes the last one; a hidden one stays unseen but readable', async () => {
  const visible = await createConversation(project.id, { title: ' 第一章 ' });
  const hidden = await createConversation(project.id, { visibility: 'hidden' });
  expect(visible).toMatchObject({ title: '第一章', kind: 'user', status: 'idle' });
  expect(hidden).toMatchObject({ title: '新对话', kind: 'branch' });
  expect((await listConversations(project.id)).map(({ id }) => id)).toEqual([visible.id]);
  expect(await readConversation(project.id, hidden.id)).toEqual([]);
  expect(await readProject(project.id)).toMatchObject({ lastConversationId: visible.id });
});

test('messages, names and pins that come at one time are all kept', async () => {
  const { id } = await createConversation(project.id);
  const long = message('assistant', { content: '长'.repeat(600_000), runId: 'run-1', failure });
  await Promise.all([
    appendConversationMessage(project, id, message('user')),
    appendConversationMessage(project, id, long),
    renameConversation(project.id, id, '雾里'),
    toggleConversationPin(project.id, id, true),
    ...Array.from({ length: 20 }, () => createConversation(project.id)),
  ]);
  const conversations = await listConversations(project.id);
  expect(conversations).toHaveLength(21);
  expect(conversations[0]).toMatchObject({
    id,
    title: '雾里',
    status: 'failed',
    lastRunId: 'run-1',
  });
  expect((await readConversation(project.id, id)).map(({ role }) => role)).toEqual([
    'user',
    'assistant',
  ]);
  const { updatedAt } = await toggleConversationPin(project.id, id, false);
  expect(updatedAt).toBe(conversations[0]?.updatedAt);
});

test('a damaged line or entry costs only itself', async () => {
  const { id } = await createConversation(project.id);
  await appendConversationMessage(project, id, message('user'));
  await appendFile(conversationMessagesPath(project, id), 'null\n{"type":"mess');
  await appendConversationMessage(project, id, message('assistant'));
  expect(await readConversation(project.id, id)).toHaveLength(2);
  const index = join(dirname(conversationMessagesPath(project, id)), 'index.json');
  const entries = JSON.parse(await readFile(index, 'utf8'));
  await writeFile(index, JSON.stringify([null, ...entries]));
  expect(await listConversations(project.id)).toHaveLength(1);
  await renameConversation(project.id, id, '渡口');
  expect(JSON.parse(await readFile(index, 'utf8'))).toMatchObject([{ title: '渡口' }]);
});

test('a damaged list is kept aside, and a run finds its conversation again by the log', async () => {
  const { id } = await createConversation(project.id);
  const folder = dirname(conversationMessagesPath(project, id));
  await writeFile(join(folder, 'index.json'), '[{"id');
  expect(await ensureConversationPresent(project, 'nowhere')).toBeUndefined();
  expect(await ensureConversationPresent(project, id)).toMatchObject({ title: '恢复的对话' });
  expect(await listConversations(project.id)).toHaveLength(1);
});

test.each(['', '[{"id', '\0\0', '{}', undefined])('a list of %j is made anew', async (damage) => {
  const { id } = await createConversation(project.id, { title: '随便聊聊' });
  const hidden = await createConversation(project.id, { visibility: 'hidden' });
  const say = (conversationId: string, role: 'user' | 'assistant', rest = {}) =>
    appendConversationMessage(project, conversationId, message(role, rest));
  await say(id, 'user', { content: '写一段夜雨渡口' });
  await say(id, 'assistant', { createdAt: '2030-01-02T00:00:00.000Z', runId: 'r', failure });
  await say(hidden.id, 'assistant', { runId: 'branch' });
  await saveProjectArtifact(project, {
    id: 'a',
    title: '',
    kind: 'assistant-response',
    content: '雾',
    createdAt: '2030-01-01T00:00:00.000Z',
    source: 'codex',
    runId: 'branch',
    visibility: 'hidden',
  });
  const index = join(dirname(conversationMessagesPath(project, id)), 'index.json');
  await (damage === undefined ? rm(index) : writeFile(index, damage));
  const found = {
    id,
    title: '一段夜雨渡口',
    createdAt: '2030-01-01T00:00:00.000Z',
    updatedAt: '2030-01-02T00:00:00.000Z',
    status: 'failed',
    lastRunId: 'r',
  };
  expect(await listConversations(project.id)).toMatchObject([found]);
  expect(JSON.parse(await readFile(index, 'utf8'))).toHaveLength(2);
  await writeFile(index, '[]');
  expect(await listConversations(project.id)).toEqual([]);
});

test('a failure shows that its report has arrived', async () => {
  const { id } = await createConversation(project.id);
  await appendConversationMessage(project, id, message('assistant', { failure }));
  const status = async () => (await readConversation(project.id, id))[0]?.failure;
  expect(await status()).toEqual(failure);
  await writeJsonFile(join(runDir(project, 'run-1'), 'feedback.json'), { feedbackId: 'f' });
  expect(await status()).toEqual({ ...failure, feedbackStatus: 'submitted', feedbackId: 'f' });
});

test('only the first exchange names a conversation, and never over the author', async () => {
  const { id } = await createConversation(project.id);
  const rename = async () => {
    await autoRenameConversationAfterFirstRun(project, id, '写一段夜雨渡口', '');
    return (await listConversations(project.id))[0]?.title;
  };
  await appendConversationMessage(project, id, message('user'));
  expect(await rename()).toBe('新对话');
  await appendConversationMessage(project, id, message('assistant'));
  expect(await rename()).toBe('一段夜雨渡口');
  await renameConversation(project.id, id, '默认对话');
  await appendConversationMessage(project, id, message('user'));
  expect(await rename()).toBe('默认对话');
});

test('deleting takes messages and pictures along and leaves the runs', async () => {
  const { id } = await createConversation(project.id);
  const log = conversationMessagesPath(project, id);
  const media = join(dirname(dirname(log)), 'media', id);
  await mkdir(media, { recursive: true });
  await mkdir(runDir(project, 'run-1'), { recursive: true });
  await deleteConversation(project.id, id);
  expect([log, media, runDir(project, 'run-1')].map((path) => existsSync(path))).toEqual([
    false,
    false,
    true,
  ]);
  await expect(toggleConversationPin(project.id, id, true)).rejects.toThrow(
    `Conversation not found: ${id}`,
  );
  await expect(deleteConversation(project.id, '../../..')).rejects.toThrow('Invalid id');
  await expect(listConversations('nowhere')).rejects.toThrow('Project not found: nowhere');
});
