import { beforeEach, expect, test, vi } from 'vitest';
import { conversationKey, conversationOfKey } from '../../shared/conversationKey';
import type { RunEventPayload } from '../../shared/records/run';
import { listRevision } from './cloudFiles';
import {
  cloudConversationMessages,
  cloudRunContent,
  cloudRunEvents,
  withReferences,
} from './cloudMessages';
import { cloudProjectBridge } from './cloudProjects';
import type { CloudProjectSnapshot, CloudRun, CloudRunEvent } from './cloudRecords';
import { provideRequestForAuthor } from './cloudRequests';
import { type CloudRunError, cloudRunCharges, onCloudRunEvent } from './cloudRunState';

const PROJECT = 'cloud:u1:p1';
const CONVERSATION = 'cloud:u1:c1';

const run = (rest: Partial<CloudRun> = {}): CloudRun => ({
  id: 'r1',
  prompt: '继续',
  status: 'running',
  created_at: '2030-01-01T00:00:00.000Z',
  ...rest,
});

const snapshot = (
  runs: readonly CloudRun[],
  rest: Partial<CloudProjectSnapshot> = {},
): CloudProjectSnapshot => ({
  project: { name: '雾渡', scene: 'novel' },
  runs,
  events: [],
  ...rest,
});

const said = (sequence: number, text: string, itemId?: string): CloudRunEvent => ({
  run_id: 'r1',
  sequence,
  type: 'message',
  payload: { text, ...(itemId && { itemId }) },
});

test.each<[string, Partial<CloudRun>, readonly CloudRunEvent[], string]>([
  [
    'the answer, and why it failed',
    { status: 'failed', final_answer: '半章', failure_message: '断了' },
    [],
    '半章\n\n断了',
  ],
  [
    'what was said last of each thing',
    {},
    [said(1, 'a', 'x'), said(2, 'b'), said(3, 'c', 'x')],
    'c\n\nb',
  ],
  [
    'what was said before it failed, and why it did',
    { status: 'failed', failure_message: '断了' },
    [said(1, '先写一点。')],
    '先写一点。\n\n断了',
  ],
  ['the failure alone', { status: 'failed', failure_message: '断了' }, [], '断了'],
  ['its end', { status: 'cancelled' }, [], '任务已停止'],
  ['that it goes on', {}, [], '正在云端执行…'],
])('a run says %s', (_what, fields, events, text) => {
  expect(cloudRunContent(snapshot([run(fields)], { events }), run(fields))).toBe(text);
});

test('the steps of a run read as those of one on this machine', () => {
  const progress = (sequence: number, payload: object) =>
    ({ run_id: 'r1', sequence, type: 'progress', payload }) as CloudRunEvent;
  const stopped = run({ status: 'cancelled', completed_at: '2030-01-02' });
  const events = cloudRunEvents(
    snapshot([stopped], {
      eventsTruncated: true,
      events: [
        progress(1, { action: 'reasoning', text: '想' }),
        progress(2, { action: 'activity', status: 'failed', operation: '写', targets: ['a', 'b'] }),
        progress(3, { tool: '检索' }),
        progress(4, { action: 'reasoning', text: '' }),
        { ...said(5, '别的'), run_id: 'r2' },
      ],
      pendingAsk: { runId: 'r1', requestId: 'q', allowFreeform: true, questions: [] },
    }),
    stopped,
  );
  expect(events).toMatchObject([
    { type: 'warning' },
    { type: 'model-trace', items: [{ kind: 'thinking', text: '想' }] },
    { type: 'model-trace', items: [{ kind: 'tool-result', text: 'a\nb', status: 'error' }] },
    { type: 'tool', name: '检索', outputSummary: '执行中' },
    { type: 'ask-user', requestId: 'q' },
    { type: 'warning', code: 'run_cancelled_by_user', at: '2030-01-02' },
  ]);
  const asked = { ...stopped, prompt: withReferences('继续', ['正文/1.md']) };
  expect(cloudConversationMessages(snapshot([asked]), 'u1')).toMatchObject([
    { id: 'cloud:u1:r1-user', role: 'user', content: '继续' },
    { id: 'cloud:u1:r1', runId: 'cloud:u1:r1', presentationPhase: 'completed' },
  ]);
});

test('a revision is listed by folders, without the records about the work', () => {
  const artifacts = [
    '.inkloom/metrics/facts.json',
    '正文/1.md',
    '正文/卷二/2.md',
    '正文/卷二/3.md',
  ].map((path) => ({ path, bytes: 1 }));
  const paths = (folder: string, recursive = false) =>
    listRevision(artifacts, folder, recursive).map(({ path, kind }) => `${kind}:${path}`);
  expect(paths('')).toEqual(['directory:正文']);
  expect(paths('正文/')).toEqual(['file:正文/1.md', 'directory:正文/卷二']);
  expect(paths('正文', true)).toHaveLength(3);
});

test('the key of a cloud conversation names both', () => {
  expect(conversationOfKey(conversationKey(PROJECT, CONVERSATION))).toEqual({
    projectId: PROJECT,
    conversationId: CONVERSATION,
  });
  expect(conversationOfKey(conversationKey(PROJECT))).toEqual({ projectId: PROJECT });
});

type Request = { readonly method?: string; readonly body?: string };
const ask = vi.fn<(path: string, request: Request) => Promise<unknown>>();

beforeEach(() => {
  const entries = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => entries.set(key, value),
    removeItem: (key: string) => entries.delete(key),
  });
  ask.mockReset();
  provideRequestForAuthor(ask as never, async () => ({
    status: 'signed-in',
    user: { id: 'u1' } as never,
    expiresAt: '',
  }));
});

const refusedWith = (status: number) => Object.assign(new Error('不行'), { status });

const start = (instruction: string, clientRunId: string) =>
  cloudProjectBridge.startAgentRun?.({
    projectId: PROJECT,
    conversationId: CONVERSATION,
    clientRunId: `cloud:u1:${clientRunId}`,
    instruction,
    imageGenerationEnabled: false,
    language: 'zh-CN',
    skillNames: [],
    references: [],
    outputKind: 'assistant-response',
  });

const submittedKeys = () =>
  ask.mock.calls
    .filter(([path]) => path === '/api/writing/runs')
    .map(([, { body = '' }]) => JSON.parse(body).key);

test('a lost answer is repaired under the first key, and holds other messages back until it is', async () => {
  const lost = { accepted: false, submissionUnknown: true };
  ask.mockRejectedValueOnce(refusedWith(0));
  await expect(start('写', 'k1')).rejects.toMatchObject(lost satisfies Partial<CloudRunError>);
  await expect(start('别的', 'k2')).rejects.toThrow('上次提交结果未知');

  const told: RunEventPayload[] = [];
  const stop = onCloudRunEvent((payload) => told.push(payload));
  const done = run({ key: 'k1', status: 'succeeded', final_answer: '好' });
  const usage = [3, '4', null].map((points) => ({ run_id: 'r1', charged_points: points }));
  ask.mockResolvedValueOnce({ id: 'r1' }).mockResolvedValueOnce(snapshot([done], { usage }));
  expect(await start('写', 'k3')).toMatchObject({ runId: 'cloud:u1:r1', content: '好' });
  stop();
  expect(submittedKeys()).toEqual(['k1', 'k1']);
  expect(told.map(({ event }) => event.type)).toEqual(['assistant-snapshot']);
  expect(cloudRunCharges(['cloud:u1:r1', 'cloud:u1:r2'])).toEqual({ 'cloud:u1:r1': 7 });
});

test('a service that was asked since and knows of nothing lets other messages pass', async () => {
  ask.mockRejectedValueOnce(refusedWith(500));
  await expect(start('写', 'k1')).rejects.toThrow('不行');
  ask.mockResolvedValueOnce(snapshot([]));
  await cloudProjectBridge.readConversation?.(PROJECT, CONVERSATION);
  ask.mockRejectedValueOnce(refusedWith(400));
  await expect(start('写', 'k2')).rejects.toMatchObject({ submissionUnknown: false });
  ask.mockRejectedValueOnce(refusedWith(400));
  await expect(start('别的', 'k3')).rejects.toThrow('不行');
  expect(submittedKeys()).toEqual(['k1', 'k1', 'k3']);
});

test('a stop during the submission follows as soon as the run is taken', async () => {
  let accept = (_answer: unknown) => {};
  ask.mockReturnValueOnce(new Promise((resolve) => (accept = resolve)));
  const running = start('写', 'k1');
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  expect(await cloudProjectBridge.cancelAgentRun?.('cloud:u1:k1')).toMatchObject({
    cancelled: false,
    reason: '任务正在提交，受理后将停止',
  });
  ask.mockResolvedValueOnce({}).mockResolvedValueOnce(snapshot([run({ status: 'cancelled' })]));
  accept({ id: 'r1' });
  expect((await running)?.events?.at(-1)).toMatchObject({ code: 'run_cancelled_by_user' });
  expect(ask.mock.calls[1]?.[0]).toBe('/api/writing/runs/r1/cancel');
});

test('one question serves all who ask at the same time, and nobody sees another author’s works', async () => {
  ask.mockResolvedValue(snapshot([]));
  const read = () => cloudProjectBridge.readConversation?.(PROJECT, CONVERSATION);
  await Promise.all([read(), read()]);
  expect(ask).toHaveBeenCalledTimes(1);
  await read();
  expect(ask).toHaveBeenCalledTimes(2);
  await expect(cloudProjectBridge.listFiles?.('cloud:u2:p1')).rejects.toThrow('云项目属于其他账号');
  expect(ask).toHaveBeenCalledTimes(2);
});
