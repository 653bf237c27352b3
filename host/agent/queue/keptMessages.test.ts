import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import { desktop } from '../../desktop/port';
import { writeJsonFile } from '../../disk/jsonFiles';
import {
  appendConversationMessage,
  createConversation,
  readConversation,
} from '../../projects/conversations';
import { createProject } from '../../projects/newProject';
import { appendRunEvent, filesBefore, runDir } from '../../projects/runRecords';
import { killAfterStep } from '../../testing/killedRun';
import { writeProjectFile } from '../../workspace/projectFiles';
import { cleanQuestions } from '../brokers/askUserQuestions';
import { normalizeAgentRunInput } from '../run/runInput';
import { startAgentRun } from '../run/startAgentRun';
import { keepInConversation, keepKilled } from './keptMessages';
import { cancelQueuedAgentRun, conversationQueueHandlers } from './messageQueue';

let account = 'u';
vi.mock('../../auth/authService', () => ({
  getDesktopAuthState: async () => ({ status: 'signed-in', user: { id: account } }),
}));
vi.mock('../run/startAgentRun', () => ({ startAgentRun: vi.fn(async () => ({})) }));
vi.mock('../../projects/conversations', { spy: true });
const { conversationQueueCommand: command, runQueuedMessage } = conversationQueueHandlers;

let project: ProjectRecord;
let conversationId: string;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
  conversationId = (await createConversation(project.id)).id;
});

async function queue(instruction: string, references: readonly object[] = []): Promise<string> {
  const clientRunId = randomUUID();
  const place = { projectId: project.id, conversationId, clientRunId };
  const input = normalizeAgentRunInput({ ...place, instruction, references });
  await command({ type: 'enqueue', input });
  return clientRunId;
}
const remove = (id: string) => command({ type: 'remove', id });
const written = async () =>
  (await readConversation(project.id, conversationId)).map(({ content }) => content);

test('what a run had said and written when its host was killed stands in the conversation', async () => {
  const [clientRunId, done] = [randomUUID(), randomUUID()];
  const place = { projectId: project.id, conversationId };
  const entry = (id: string, status: string) => {
    const sent = { clientRunId: id, instruction: '三个点子', expertName: '责任编辑' };
    const input = normalizeAgentRunInput({ ...place, ...sent });
    return { id, createdAt: '', deliveryMode: 'followup', status, input };
  };
  const messages = [entry(clientRunId, 'running'), entry(done, 'queued')];
  const owners = { u: { revision: 0, messages, paused: {} } };
  const file = join(desktop.app.getPath('userData'), 'conversation-message-queue.json');
  await writeJsonFile(file, { version: 1, owners, consumed: {} });
  await mkdir(runDir(project, clientRunId), { recursive: true });
  await writeFile(join(runDir(project, clientRunId), 'response.md'), '第一个：雾。');
  const questions = cleanQuestions({ question: '要哪个？', options: ['雾', '灯'] });
  const card = { type: 'ask-user', at: '', requestId: 'r', questions } as const;
  await appendRunEvent(project, clientRunId, card);
  await writeProjectFile(project.id, '旧.md', '雾');
  await killAfterStep(project, clientRunId, async () => {
    await writeProjectFile(project.id, '我.md', '我的');
    for (const name of ['旧.md', '我.md'])
      await writeFile(join(project.folderPath, name), '写坏了');
  });
  await command({ type: 'list' });
  const [asked, told, ...others] = await readConversation(project.id, conversationId);
  expect(asked).toMatchObject({ role: 'user', content: '三个点子', runId: clientRunId });
  expect(told?.content).toMatch(
    /失败原因：任务完成前应用已关闭[\s\S]*（未完成）\n\n第一个：雾。\n\n要哪个？\n- 雾\n- 灯$/,
  );
  expect(told?.expertName).toBe('责任编辑');
  expect(told?.events).toMatchObject([
    {
      type: 'file-change',
      changes: [
        { path: '旧.md', previousContent: '雾', nextContent: '写坏了' },
        { path: '我.md', previousContent: '我的', nextContent: '写坏了' },
      ],
    },
  ]);
  expect(others).toEqual([]);
  await remove(clientRunId);
  await remove(done);
  await command({ type: 'resume', ...place });
});

test('what a killed run had written is told by a later start where this one finds no room', async () => {
  const { id } = await createConversation(project.id);
  const runId = randomUUID();
  await writeProjectFile(project.id, '满.md', '雾');
  await killAfterStep(project, runId, () => writeFile(join(project.folderPath, '满.md'), '写坏了'));
  const place = { projectId: project.id, conversationId: id, clientRunId: runId };
  const killed = {
    id: runId,
    createdAt: '',
    input: normalizeAgentRunInput({ ...place, instruction: '写' }),
  };
  await keepInConversation(killed);
  vi.mocked(appendConversationMessage).mockRejectedValueOnce(new Error('ENOSPC'));
  await keepKilled(killed);
  await keepKilled(killed);
  const [, told, ...others] = await readConversation(project.id, id);
  expect(told?.events).toMatchObject([{ changes: [{ path: '满.md', previousContent: '雾' }] }]);
  expect(others).toEqual([]);
});

test('a message that never became a run outlasts its entry, unless it only waited', async () => {
  const before = await written();
  const refused = await queue('看看这个', [{ kind: 'file', label: '旧稿.md', path: '旧稿.md' }]);
  await expect(runQueuedMessage(refused, undefined as never)).rejects.toThrow('引用文件已不存在');
  const told = [...before, '看看这个', '# 对话执行失败\n失败原因：引用文件已不存在：旧稿.md'];
  expect(await written()).toEqual(told);
  await remove(refused);

  const stopped = await queue('写一章');
  await cancelQueuedAgentRun(stopped);
  await remove(stopped);
  await remove(await queue('算了'));
  expect(await written()).toEqual([...told, '写一章']);
});

test('what an account has not finished is over once another one has gone on with its conversation', async () => {
  const fail = (id: string) => {
    vi.mocked(startAgentRun).mockRejectedValueOnce(new Error('算力不足'));
    return expect(runQueuedMessage(id, undefined as never)).rejects.toThrow('算力不足');
  };
  const left = async (owner: string) => {
    account = owner;
    return (await command({ type: 'list' })).messages.map(({ id }) => id);
  };
  const resume = () => command({ type: 'resume', projectId: project.id, conversationId });
  await resume();
  const unfinished = await queue('重写第三章');
  await fail(unfinished);
  const waiting = await queue('再写第四章');
  account = 'other';
  const failed = await queue('第三章呢');
  await fail(failed);
  expect(await left('u')).toEqual([unfinished, waiting]);
  account = 'other';
  await remove(failed);
  await resume();
  await runQueuedMessage(await queue('你再写一遍'), undefined as never);
  expect(await left('u')).toEqual([waiting]);
  expect(await written()).toContain('重写第三章');
  await remove(waiting);
});

test('a goal’s run that was killed is told once, behind the rounds that stand in the conversation', async () => {
  const { id } = await createConversation(project.id);
  const runId = randomUUID();
  const place = { projectId: project.id, conversationId: id, clientRunId: runId };
  const say = (role: 'user' | 'assistant', content: string) =>
    appendConversationMessage(project, id, {
      type: 'message',
      id: randomUUID(),
      role,
      createdAt: '',
      content,
      runId,
    });
  await say('user', '/goal');
  await say('assistant', '第1章写好了。');
  const input = normalizeAgentRunInput({ ...place, instruction: '/goal' });
  for (let starts = 0; starts < 2; starts += 1) {
    await keepKilled({ id: runId, createdAt: '', input });
    const [, , told, ...others] = await readConversation(project.id, id);
    expect(told?.failure?.failureReason).toMatch(/^任务完成前应用已关闭/);
    expect(others).toEqual([]);
    // Killed before it had cleaned up. Left there, it would seem to have worked beside later runs.
    await mkdir(filesBefore(project, runId), { recursive: true });
  }
  await keepKilled({ id: runId, createdAt: '', input });
  expect(existsSync(filesBefore(project, runId))).toBe(false);
});
