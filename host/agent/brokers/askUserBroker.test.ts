import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { JsonRecord } from '../../../shared/jsonValues';
import { startAskUserToolBroker } from './askUserBroker';
import { brokerCall } from './fileQueue';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-questions-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

type Recorded = { readonly type: string; readonly requestId: string };

/** A run whose agent can ask. Each test has a queue of its own, so that they run side by side. */
function startRun(name: string, onEvent: (event: Recorded) => unknown = () => {}) {
  const brokerRoot = join(folder, name);
  const events: Recorded[] = [];
  const turn = new AbortController();
  const broker = startAskUserToolBroker({
    brokerRoot,
    runId: name,
    recordParentEvent: async (event) => {
      events.push(event);
      await onEvent(event);
    },
  });
  const caller = { runId: name, parentRunToken: 't' };
  return {
    brokerRoot,
    broker,
    events,
    turn,
    ask: (args: JsonRecord) => brokerCall(brokerRoot, caller, args, turn.signal),
    asked: () => vi.waitFor(() => expect(events.length).toBeGreaterThan(0)),
  };
}

const TEXT = { questions: [{ question: '谁？', type: 'text' }] };

test.concurrent('an answer given at once reaches the agent as it is, the log cleaned', async () => {
  const answers = [{ questionId: 'q1', answer: { via: 'freeform' as const, text: ' 周浔 ' } }];
  const run = startRun('answered', ({ type, requestId }) => {
    if (type === 'ask-user') expect(run.broker.answer(requestId, answers)).toBe(true);
  });
  expect(await run.ask(TEXT)).toMatchObject({ status: 'answered', answers });
  expect(run.events).toMatchObject([
    { type: 'ask-user', questions: [{ id: 'q1', question: '谁？' }], allowFreeform: true },
    { type: 'ask-user-answer', answers: [{ answer: { text: '周浔' } }] },
  ]);
  expect(run.broker.answer(run.events[0]?.requestId ?? '', answers)).toBe(false);
  await run.broker.stop();
});

test.concurrent('one card waits at a time, and a wrong one is refused', async () => {
  const run = startRun('busy');
  const first = run.ask(TEXT);
  await run.asked();
  expect(await run.ask(TEXT)).toMatchObject({ error: 'ask_user_busy' });
  run.broker.answer(run.events[0]?.requestId ?? '', []);
  expect(await first).toMatchObject({ status: 'answered' });
  expect(await run.ask({ questions: [] })).toMatchObject({ error: 'invalid_options' });
  expect(run.events).toHaveLength(1);
  await run.broker.stop();
});

test.concurrent('a forgotten card ends', async () => {
  const run = startRun('forgotten');
  expect(await run.ask({ ...TEXT, timeoutMs: 1_000 })).toMatchObject({ status: 'timeout' });
  expect(run.events.map(({ type }) => type)).toEqual(['ask-user', 'ask-user-timeout']);
  await run.broker.stop();
});

test('a night asleep takes no time to answer from an author', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const run = startRun('asleep');
  const question = run.ask(TEXT);
  await run.asked();
  // As when a machine wakes up: the clocks have gone on, and every timer that is due fires once.
  const { clock } = setTimeout as unknown as { readonly clock: { jump(ms: number): void } };
  clock.jump(8 * 60 * 60 * 1000);
  expect(run.broker.answer(run.events[0]?.requestId ?? '', [])).toBe(true);
  expect(await question).toMatchObject({ status: 'answered' });
  await run.broker.stop();
});

test.concurrent('a question that could not be recorded is asked again', async () => {
  let isFull = true;
  const run = startRun('full', ({ requestId }) => {
    if (isFull) {
      isFull = false;
      throw new Error('磁盘已满');
    }
    run.broker.answer(requestId, []);
  });
  expect(await run.ask(TEXT)).toMatchObject({ status: 'answered', answers: [] });
  await run.broker.stop();
});

test.concurrent('an answer that could not be recorded reaches the agent all the same', async () => {
  const answers = [{ questionId: 'q1', answer: { via: 'freeform' as const, text: '周浔' } }];
  const run = startRun('answered-full', ({ type, requestId }) => {
    if (type === 'ask-user-answer') throw new Error('磁盘已满');
    run.broker.answer(requestId, answers);
  });
  expect(await run.ask(TEXT)).toMatchObject({ status: 'answered', answers });
  expect(run.events.map(({ type }) => type)).toEqual(['ask-user', 'ask-user-answer']);
  await run.broker.stop();
});

test.concurrent('a run that stops takes its question back', async () => {
  const run = startRun('stopped');
  const question = run.ask(TEXT);
  await run.asked();
  run.turn.abort(new Error('停'));
  await expect(question).rejects.toThrow('停');
  await run.broker.stop();
  const left = await Promise.all(
    ['requests', 'responses', 'hosts'].map((name) => readdir(join(run.brokerRoot, name))),
  );
  expect(left).toEqual([[], [], []]);
});

test.concurrent('what dead runs left is cleared, what living ones ask stays', async () => {
  const root = join(folder, 'shared');
  const write = async (path: string, value: unknown, ageMs = 0) => {
    await mkdir(join(root, path, '..'), { recursive: true });
    await writeFile(join(root, path), JSON.stringify(value));
    const at = new Date(Date.now() - ageMs);
    await utimes(join(root, path), at, at);
  };
  await write('hosts/dead.json', {}, 100_000);
  await write('hosts/alive.json', {}, 30_000);
  await write('requests/1.json', { runId: 'dead' });
  await write('requests/2.json', { runId: 'alive' });
  await write('requests/3.json', 'torn');
  await write('responses/1.json', {}, 400_000);
  await write('responses/2.json', {}, 200_000);
  const { broker } = startRun('shared');
  await vi.waitFor(async () => {
    expect(await readdir(join(root, 'hosts'))).toEqual(['alive.json', 'shared.json']);
  });
  await broker.stop();
  expect(await readdir(join(root, 'requests'))).toEqual(['2.json']);
  expect(await readdir(join(root, 'responses'))).toEqual(['2.json']);
});
