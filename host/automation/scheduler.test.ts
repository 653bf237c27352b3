import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ProjectRecord } from '../../shared/records/project';
import {
  activeAgentRuns,
  registerRun,
  shutdownAgentProcesses,
  throwIfCancelled,
} from '../agent/activeRuns';
import { endRunsWithoutPage } from '../agent/run/runsWithoutPage';
import { startAgentRun } from '../agent/run/startAgentRun';
import { everyPage } from '../channels';
import { writeJsonFileAtomically } from '../disk/jsonFiles';
import {
  createConversation,
  deleteConversation,
  readConversation,
} from '../projects/conversations';
import { createProject } from '../projects/newProject';
import { killAfterStep } from '../testing/killedRun';
import { writeProjectFile } from '../workspace/projectFiles';
import { automationHandlers, startAutomationScheduler, stopAutomationScheduler } from './scheduler';

vi.mock('../agent/run/startAgentRun', () => ({ startAgentRun: vi.fn(async () => ({})) }));
vi.mock('../disk/jsonFiles', async (load) => {
  const real = await load<typeof import('../disk/jsonFiles')>();
  return { ...real, writeJsonFileAtomically: vi.fn(real.writeJsonFileAtomically) };
});
vi.mock('../auth/authService', () => ({ firstDesktopAuthState: async () => ({}) }));

let project: ProjectRecord;
let conversationId: string;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
  conversationId = (await createConversation(project.id, {})).id;
});

const { listAutomationSchedules, createAutomationSchedule, deleteAutomationSchedule } =
  automationHandlers;
/** Every look and every change takes its turn: after this one, all before are done. */
const settle = () => listAutomationSchedules();

/** As the workbench does at its end and its start; what was stored stays. */
async function restart(): Promise<void> {
  stopAutomationScheduler();
  await startAutomationScheduler();
  await settle();
}
async function goTo(time: string): Promise<void> {
  vi.setSystemTime(new Date(time));
  await vi.advanceTimersByTimeAsync(60_000);
  await settle();
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  vi.setSystemTime(new Date('2026-03-05T08:00:00'));
  vi.mocked(startAgentRun).mockClear();
  await restart();
});
afterEach(async () => {
  for (const { id } of await listAutomationSchedules()) await deleteAutomationSchedule(id);
  vi.useRealTimers();
});

const make = (change = {}) =>
  createAutomationSchedule({
    name: '日更',
    projectId: project.id,
    conversationId,
    instruction: '写今天的一章',
    hour: 9,
    minute: 0,
    ...change,
  });
const only = async () => (await listAutomationSchedules())[0];

test('a rule runs once a day at its minute, also after a night asleep and a restart', async () => {
  await make();
  await goTo('2026-03-05T08:58:00');
  expect(startAgentRun).not.toHaveBeenCalled();
  await goTo('2026-03-05T08:59:30');
  await goTo('2026-03-05T09:01:00');
  expect(startAgentRun).toHaveBeenCalledTimes(1);
  expect(vi.mocked(startAgentRun).mock.lastCall?.[0]).toMatchObject({
    conversationId,
    instruction: '写今天的一章',
  });
  await restart();
  expect(startAgentRun).toHaveBeenCalledTimes(1);
  await goTo('2026-03-06T11:20:00');
  expect(startAgentRun).toHaveBeenCalledTimes(2);
});

test('a rule begins once it is noted that it does, and not anew where another program held its file', async () => {
  await make();
  await settle();
  vi.mocked(writeJsonFileAtomically).mockRejectedValueOnce(new Error('EPERM'));
  await goTo('2026-03-05T09:00:00');
  expect(startAgentRun).not.toHaveBeenCalled();
  await goTo('2026-03-05T09:01:00');
  await goTo('2026-03-05T09:02:00');
  expect(startAgentRun).toHaveBeenCalledTimes(1);
});

test('a rule waits for what its author has sent, however many days that takes', async () => {
  await make();
  registerRun({ runId: 'goal', projectId: project.id });
  await goTo('2026-03-05T09:00:00');
  await goTo('2026-03-06T09:05:00');
  expect(startAgentRun).not.toHaveBeenCalled();
  activeAgentRuns.delete('goal');
  await goTo('2026-03-06T09:10:00');
  expect(startAgentRun).toHaveBeenCalledTimes(1);
});

test('a rule that waits all day for another one says so', async () => {
  let end = () => {};
  vi.mocked(startAgentRun).mockReturnValueOnce(
    new Promise((done) => (end = () => done({} as never))),
  );
  await make();
  await goTo('2026-03-05T09:00:00');
  const { id } = await make({ hour: 10 });
  await goTo('2026-03-05T23:58:00');
  await goTo('2026-03-06T00:00:00');
  expect(startAgentRun).toHaveBeenCalledTimes(1);
  const late = (await listAutomationSchedules()).find((schedule) => schedule.id === id);
  expect(late).toMatchObject({ enabled: false, disabledReason: '当天未排上' });
  end();
});

test('a rule whose run fails or whose conversation is gone is switched off with the reason', async () => {
  vi.mocked(startAgentRun).mockRejectedValueOnce(new Error('请先登录账号'));
  // A page reads the rules when it is told of a change, and not again.
  let read = only();
  const telling = vi.spyOn(everyPage, 'send').mockImplementation(() => {
    read = only();
  });
  await make();
  await goTo('2026-03-05T09:00:00');
  await vi.waitFor(async () => expect((await read)?.disabledReason).toBe('未登录'));
  const { id: gone } = await createConversation(project.id, {});
  await make({ conversationId: gone, hour: 10 });
  await deleteConversation(project.id, gone);
  await goTo('2026-03-05T10:00:00');
  expect((await read)?.disabledReason).toBe('对话不存在');
  telling.mockRestore();
  await expect(make({ conversationId: gone })).rejects.toThrow('对话不存在');
});

test.each([
  ['exceeded retry limit, last status: 429 Too Many Requests', 'on'],
  ['stream disconnected before completion: error decoding response body', 'on'],
  ['stream disconnected before completion: 语言模型返回错误（502）。', 'on'],
  ['stream disconnected before completion: 语言模型中断了回答：The server had an error', 'on'],
  ['stream disconnected before completion: 语言模型中断了回答：Insufficient Balance', 'off'],
  ['无法连接账号服务（account.example），请检查网络或确认服务端已支持当前客户端。', 'on'],
  ['stream disconnected before completion: 语言模型返回错误（402）：Insufficient Balance', 'off'],
  ['stream disconnected before completion: 算力不足，请充值后继续。', 'off'],
])('a run that fails with %j leaves its rule %s', async (reason, state) => {
  vi.mocked(startAgentRun).mockRejectedValueOnce(new Error(reason));
  await make();
  await goTo('2026-03-05T09:00:00');
  await vi.waitFor(async () => expect((await only())?.enabled).toBe(state === 'on'));
  await goTo('2026-03-06T09:00:00');
  expect(startAgentRun).toHaveBeenCalledTimes(state === 'on' ? 2 : 1);
});

test('an update that is installed while a rule is at work leaves the rule on', async () => {
  const ended = vi.fn();
  vi.mocked(startAgentRun).mockImplementationOnce(async () => {
    const run = registerRun({ runId: 'cut-off', projectId: project.id });
    await once(run.stop.signal, 'abort');
    setTimeout(ended, 200);
    throwIfCancelled(run);
    return {} as never;
  });
  await make();
  await goTo('2026-03-05T09:00:00');
  await shutdownAgentProcesses();
  await vi.waitFor(() => expect(ended).toHaveBeenCalled());
  expect(await only()).toMatchObject({ enabled: true });
});

test('a conversation that is deleted ends what a rule has begun in it', async () => {
  vi.mocked(startAgentRun).mockImplementationOnce(async (_input, _page, options) => {
    await vi.waitFor(() => expect(options?.isCancelled?.()).toBe(true));
    throw new Error('用户已终止本次运行。');
  });
  await make();
  await goTo('2026-03-05T09:00:00');
  await endRunsWithoutPage(project.id, 'other');
  expect(await only()).toMatchObject({ enabled: true });
  await endRunsWithoutPage(project.id, conversationId);
  await vi.waitFor(async () => expect(await only()).toMatchObject({ enabled: false }));
});

test('what a rule’s run had written when its host was killed can be taken back', async () => {
  await make();
  await goTo('2026-03-05T09:00:00');
  const runId = (await only())?.lastRunId ?? '';
  await writeProjectFile(project.id, '第1章.md', '雾');
  await killAfterStep(project, runId, () =>
    writeFile(join(project.folderPath, '第1章.md'), '写坏了'),
  );
  await restart();
  await restart();
  const [asked, told, ...others] = await readConversation(project.id, conversationId);
  expect(asked).toMatchObject({ content: '写今天的一章', runId });
  expect(told?.events).toMatchObject([{ changes: [{ path: '第1章.md', previousContent: '雾' }] }]);
  expect(others).toEqual([]);
});
