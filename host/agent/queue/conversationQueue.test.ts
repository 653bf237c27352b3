import { beforeEach, describe, expect, test } from 'vitest';
import type { ConversationQueueCommand } from '../../../shared/records/messageQueue';
import type { AgentRunInput } from '../../../shared/records/run';
import { normalizeAgentRunInput } from '../run/runInput';
import { ConversationQueue } from './conversationQueue';

let stored: unknown;
let isDiskFull: boolean;
let announced: number;
let rewritten: string | undefined;
let queue: ConversationQueue;

const openQueue = () =>
  new ConversationQueue({
    read: async () => structuredClone(stored),
    write: async (state) => {
      if (isDiskFull) throw new Error('磁盘已满');
      stored = structuredClone(state);
    },
    changed: () => {
      announced += 1;
    },
    isRewritten: async ({ id }) => id === rewritten,
  });

beforeEach(() => {
  stored = null;
  isDiskFull = false;
  announced = 0;
  rewritten = undefined;
  queue = openQueue();
});

const input = (clientRunId: string, change: object = {}): AgentRunInput =>
  normalizeAgentRunInput({
    projectId: 'p',
    conversationId: 'c',
    clientRunId,
    instruction: ` 写 ${clientRunId} `,
    ...change,
  });
const send = (id: string, change?: object, owner = 'u') =>
  queue.command(owner, { type: 'enqueue', input: input(id, change) });
const tell = (command: ConversationQueueCommand) => queue.command('u', command);
const list = () => tell({ type: 'list' });
const resume = () => tell({ type: 'resume', projectId: 'p', conversationId: 'c' });
const done = async () => ({});

/** A run that goes on until it is told how to end. */
function openRun(id: string) {
  let end = (_error?: Error) => {};
  const started = new Promise<AgentRunInput>((resolve) => {
    ended = queue.run('u', id, (given) => {
      resolve(given);
      return new Promise((finish, fail) => {
        end = (error) => (error ? fail(error) : finish({}));
      });
    });
  });
  return { started, ended, end: (error?: Error) => end(error) };
}
let ended: Promise<unknown>;

describe('sending', () => {
  test('a message stands once, and never again after it is done', async () => {
    await send('1');
    const again = await send('1');
    expect(again).toMatchObject({ revision: 2, messages: [{ id: '1', status: 'queued' }] });
    expect(again.messages[0]?.input.instruction).toBe('写 1');
    await queue.run('u', '1', done);
    expect((await send('1')).messages).toEqual([]);
    expect(announced).toBe(5);
    expect((await list()).revision).toBe(5);
    expect(announced).toBe(5);
  });

  test.each([{ instruction: ' ' }, { projectId: '' }, { conversationId: undefined }])(
    'without %j there is nothing to send',
    async (change) => {
      await expect(send('1', change)).rejects.toThrow('待发消息不能为空');
    },
  );

  test('what could not be stored does not count', async () => {
    await send('1');
    isDiskFull = true;
    await expect(send('2')).rejects.toThrow('磁盘已满');
    isDiskFull = false;
    expect((await list()).messages).toHaveLength(1);
  });
});

describe('running', () => {
  test('one message after another in a conversation, two conversations side by side', async () => {
    await send('1');
    await send('2');
    await send('3', { conversationId: 'other' });
    await expect(queue.run('u', '2', done)).rejects.toThrow('请按消息顺序执行');
    const first = openRun('1');
    expect((await first.started).clientRunId).toBe('1');
    await expect(queue.run('u', '2', done)).rejects.toThrow('当前对话队列已暂停或正在执行');
    await expect(queue.run('u', '1', done)).rejects.toThrow('消息已被处理或需要手动确认');
    await queue.run('u', '3', done);
    first.end();
    await first.ended;
    await queue.run('u', '2', done);
    expect((await list()).messages).toEqual([]);
  });

  test('a run hears whether the next message of its conversation waits for it', async () => {
    await send('1');
    const heard: boolean[] = [];
    await queue.run('u', '1', async (_input, _sentAt, isAwaited) => {
      const hear = async () => heard.push(await isAwaited());
      await hear();
      await send('2', { conversationId: 'other' });
      await hear();
      await send('3');
      await hear();
      rewritten = '3';
      await hear();
      rewritten = undefined;
      await tell({ type: 'pause', projectId: 'p', conversationId: 'c' });
      await hear();
      return {};
    });
    expect(heard).toEqual([false, false, true, false, false]);
  });

  test('a conversation runs for one account at a time', async () => {
    await send('1');
    await send('2', {}, 'v');
    const first = openRun('1');
    await first.started;
    await expect(queue.run('v', '2', done)).rejects.toThrow('当前对话队列已暂停或正在执行');
    first.end();
    await first.ended;
    await queue.run('v', '2', done);
  });

  test('a failure pauses the conversation until the author has looked at it', async () => {
    await send('1');
    await send('2');
    const failing = queue.run('u', '1', () => Promise.reject(new Error('坏了')));
    await expect(failing).rejects.toThrow('坏了');
    const { messages, paused } = await list();
    expect(messages[0]?.status).toBe('interrupted');
    expect(paused).toEqual({ 'p:c': '上次执行未完成，请检查结果后重试或删除该条' });
    await expect(resume()).rejects.toThrow('请先检查未完成的消息');
    const [retried] = (await tell({ type: 'retry', id: '1' })).messages;
    expect(retried).toMatchObject({ id: '1', status: 'queued' });
    expect(retried?.input.clientRunId).not.toBe('1');
    await expect(queue.run('u', '1', done)).rejects.toThrow('已暂停');
    await resume();
    await queue.run('u', '1', done);
  });

  test('a message may take the place of an interrupted one, before all that wait', async () => {
    await send('1');
    await send('2');
    await queue.cancelRun('1');
    await tell({ type: 'enqueue', input: input('3'), insteadOf: '1' });
    await expect(tell({ type: 'enqueue', input: input('4'), insteadOf: '2' })).rejects.toThrow(
      '此消息不需要重试',
    );
    await resume();
    await queue.run('u', '3', done);
    await queue.run('u', '2', done);
    expect((await send('1')).messages).toEqual([]);
  });

  test('a run that ends or is stopped on a full disk has ended, and the conversation goes on', async () => {
    await send('0');
    const stopped = openRun('0');
    await stopped.started;
    isDiskFull = true;
    expect(await queue.cancelRun('0')).toBe(true);
    stopped.end(new Error('stopped'));
    await expect(stopped.ended).rejects.toThrow('stopped');
    isDiskFull = false;
    await tell({ type: 'remove', id: '0' });
    await resume();

    await send('1');
    const run = openRun('1');
    await run.started;
    isDiskFull = true;
    run.end();
    expect(await run.ended).toEqual({});
    isDiskFull = false;
    expect((await list()).messages).toEqual([]);
    await send('2');
    await queue.run('u', '2', done);
  });

  test('a stop is seen at once, and counts even when the run still ends well', async () => {
    await send('1');
    const run = openRun('1');
    await run.started;
    const cancelling = queue.cancelRun('1');
    expect(queue.isCancelled('1')).toBe(true);
    expect(await cancelling).toBe(true);
    expect(await list()).toMatchObject({
      messages: [{ status: 'running' }],
      paused: { 'p:c': '已停止任务，队列已暂停' },
    });
    run.end();
    await run.ended;
    expect((await list()).messages).toMatchObject([{ status: 'interrupted' }]);
    expect(queue.isCancelled('1')).toBe(false);
  });

  test('a waiting message can be stopped as well', async () => {
    await send('1');
    expect(await queue.cancelRun('1')).toBe(true);
    expect((await list()).messages).toMatchObject([{ status: 'interrupted' }]);
    expect(await queue.cancelRun('unknown')).toBe(false);
  });

  test('discarding waits for the run to end', async () => {
    await send('1');
    await send('2');
    await send('3', { conversationId: 'other' });
    const run = openRun('1');
    await run.started;
    let isDiscarded = false;
    const discarding = queue
      .discard('p', 'c', async (runId) => expect(runId).toBe('1'))
      .then(() => {
        isDiscarded = true;
      });
    await list();
    expect([isDiscarded, queue.isCancelled('1')]).toEqual([false, true]);
    run.end(new Error('stopped'));
    await expect(run.ended).rejects.toThrow('stopped');
    await discarding;
    expect((await list()).messages.map(({ id }) => id)).toEqual(['3']);
    expect((await send('1')).messages).toHaveLength(2);
  });
});

describe('changing what waits', () => {
  test('an edit names its skills and files anew and keeps the attachments', async () => {
    const attached = { kind: 'selection', id: 's', label: '段' };
    const named = { kind: 'file', id: 'queue:inline', label: 'a.md', path: 'a.md' };
    await send('1', { references: [named, attached], skillNames: ['old'] });
    const instruction = ' /goal /outline 看 @第 1 章.md，改 ';
    const { messages } = await queue.command('u', { type: 'edit', id: '1', instruction }, [
      '第 1 章.md',
    ]);
    expect(messages[0]?.input).toMatchObject({
      instruction: instruction.trim(),
      skillNames: ['outline'],
      references: [{ id: 'queue:inline', path: '第 1 章.md' }, attached],
    });
    await expect(tell({ type: 'edit', id: '1', instruction: ' ' })).rejects.toThrow('消息不能为空');
  });

  test('whoever answers instead brings their own rules', async () => {
    await send('1', { localExpertId: 'local-expert-1', allowedSkillNames: ['a'] });
    const expert = { expertId: 'editor', expertName: '责任编辑' };
    const { messages } = await tell({ type: 'hand-over', id: '1', expert });
    expect(messages[0]?.input).toEqual(input('1', { instruction: '写 1', ...expert }));
  });

  test('new models reach all that waits', async () => {
    await send('1', { model: 'a' });
    const first = await tell({ type: 'sync-models', model: 'b' });
    const second = await tell({ type: 'sync-models', model: 'b' });
    expect(first.messages[0]?.input.model).toBe('b');
    expect(second.revision).toBe(first.revision);
  });

  test('what runs, is gone or needs no help is left alone', async () => {
    await send('1');
    await expect(tell({ type: 'retry', id: '1' })).rejects.toThrow('此消息不需要重试');
    const run = openRun('1');
    await run.started;
    await expect(tell({ type: 'remove', id: '1' })).rejects.toThrow('消息已开始执行');
    run.end();
    await run.ended;
    await expect(tell({ type: 'remove', id: '1' })).rejects.toThrow('待发消息已不存在');
  });
});

describe('after a restart', () => {
  test('nothing goes on by itself', async () => {
    await send('1');
    await send('2', { conversationId: 'other' });
    openRun('1');
    await list();
    queue = openQueue();
    const { messages, paused } = await list();
    expect(messages.map(({ status }) => status)).toEqual(['interrupted', 'queued']);
    expect(Object.keys(paused)).toEqual(['p:c', 'p:other']);
    expect(stored).toMatchObject({ owners: { u: { paused } } });
  });

  test('a file of unknown form is left as it is', async () => {
    stored = { version: 2 };
    await expect(send('1')).rejects.toThrow('消息队列文件格式不受支持');
    expect(stored).toEqual({ version: 2 });
  });
});

test('a change of account pauses every conversation that has messages', async () => {
  await send('1');
  await send('2', { conversationId: 'other' }, 'v');
  await queue.pauseAll('登录状态已变化');
  expect((await list()).paused).toEqual({ 'p:c': '登录状态已变化' });
  expect((await queue.command('v', { type: 'list' })).paused).toEqual({
    'p:other': '登录状态已变化',
  });
});
