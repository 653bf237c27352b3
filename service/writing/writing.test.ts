import { randomUUID } from 'node:crypto';
import { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import type { ModelStep } from '../testModel';
import {
  address,
  CHALLENGE,
  call,
  codeOf,
  listen,
  signIn,
  startService,
  VERIFIER,
} from '../testService';

// Nobody waits a quarter of a minute for a model here.
vi.mock('node:timers/promises', async (load) => {
  const real = await load<typeof import('node:timers/promises')>();
  const pause: typeof real.setTimeout = (ms, ...rest) =>
    real.setTimeout(ms === 15_000 ? 0 : ms, ...rest);
  return { ...real, setTimeout: pause };
});

/** Signs in as an author does who has works here already. */
async function signInWithWorks(): Promise<string> {
  const state = 'w'.repeat(43);
  await call('/api/desktop-auth/start', { body: { state, codeChallenge: CHALLENGE } });
  const approved = await fetch(`${address}/desktop-auth/approve`, {
    method: 'POST',
    headers: { Origin: address },
    body: new URLSearchParams({ state, account: 'sample' }),
  });
  const link = /inkloom:[^"]+/.exec(await approved.text())?.[0].replaceAll('&amp;', '&') ?? '';
  const exchange = { state, code: codeOf(link), codeVerifier: VERIFIER };
  return (await call('/api/desktop-auth/exchange', { body: exchange })).body.token;
}

const teach = (when: string, steps: readonly ModelStep[]) =>
  call('/__control/script', { body: { when, steps } });

const writeChapter = (path: string, content: string) => ({
  name: 'write_file',
  arguments: { path, content },
});

/** A conversation in a work of the author's, and how it stands. */
async function openWork(token: string, named?: string) {
  const { projects } = (await call('/api/writing/projects', { token })).body;
  const { id: projectId } =
    projects.find(({ name }: { name: string }) => name === named) ??
    (await call('/api/writing/projects', { token, body: { name: '雾渡', scene: 'novel' } })).body;
  const path = `/api/writing/projects/${projectId}`;
  const conversation = { name: '开篇', key: randomUUID() };
  const { id: conversationId } = (
    await call(`${path}/conversations`, { token, body: conversation })
  ).body;
  const read = async () => (await call(`${path}?conversation=${conversationId}`, { token })).body;
  return {
    token,
    read,
    send: (prompt: string, key = randomUUID(), expertId?: string) =>
      call('/api/writing/runs', {
        token,
        body: { projectId, conversationId, key, prompt, expertId },
      }),
    /** The last run, once it has ended. */
    ended: () =>
      vi.waitFor(async () => {
        const run = (await read()).runs.at(-1);
        expect(run.status).not.toBe('running');
        return run;
      }),
    readFile: (file: string, query = '') =>
      call(`/api/writing/artifacts?${new URLSearchParams({ projectId, path: file })}${query}`, {
        token,
      }),
  };
}

const FACTS = '.inkloom/metrics/facts.json';
const DOMAIN = '.inkloom/metrics/domain.json';

test('everybody may see the beginnings, and only an author works', async () => {
  expect((await call('/api/writing/zero-state')).status).toBe(200);
  expect((await call('/api/writing/projects')).status).toBe(401);
});

test('an author who began in the browser finds two works, with pictures, numbers and people', async () => {
  // All of it on one day.
  vi.setSystemTime(new Date());
  const token = await signInWithWorks();
  expect(await signInWithWorks()).not.toBe(token);
  expect((await call('/api/writing/projects', { token })).body.projects).toHaveLength(2);
  expect((await call('/api/writing/projects', { token: await signIn() })).body.projects).toEqual(
    [],
  );

  const work = await openWork(token, '渡口伞匠');
  expect((await work.readFile('封面.png')).body).toEqual({ content: null });
  for (const query of ['&image=1', '&download=1']) {
    const { headers, body } = await work.readFile('封面.png', query);
    expect([headers.get('Content-Type'), body.slice(1, 4)]).toEqual(['image/png', 'PNG']);
  }

  const { revision } = (await work.read()).project;
  expect(revision.artifacts.map(({ path }: { path: string }) => path)).toEqual([
    DOMAIN,
    FACTS,
    '人物库/人物.md',
    '正文/第001章 旧伞.md',
    '正文/第002章 来客.md',
    '封面.png',
    'README.md',
  ]);

  const readRecord = async (path: string) => JSON.parse((await work.readFile(path)).body.content);
  expect(await readRecord(FACTS)).toMatchObject({ chapters: { count: 2 }, runs: { count: 1 } });
  expect(await readRecord(DOMAIN)).toMatchObject({
    pages: { characters: { roles: [{ name: '闻苇' }] }, manuscript: { chapter: { number: 2 } } },
  });
  await teach('写第三章', [
    { tools: [writeChapter('正文/第003章 过河.md', '# 第003章 过河\n\n船来了。\n')] },
    { text: '写好了。' },
  ]);
  await work.send('写第三章');
  await work.ended();
  const facts = await readRecord(FACTS);
  expect(facts).toMatchObject({ chapters: { count: 3 }, today: { runs: 2 } });
  expect(facts.changes[0]).toMatchObject({ text: '写第三章' });

  const drama = await openWork(token, '半夜来电');
  const { body } = await drama.readFile(FACTS);
  expect(JSON.parse(body.content)).toMatchObject({ drama: { scripted: 1 } });
  vi.useRealTimers();
});

test('a language model reads what it needs, and is told what became of each step', async () => {
  const asked: string[] = [];
  const calls = [
    { name: 'read_page', arguments: JSON.stringify({ url: `${address}/library/none/index.md` }) },
    { name: 'read_file', arguments: '{"path":"README.md"}' },
    { name: 'write_file', arguments: '{"path":"../外面.md","content":"不"}' },
    { name: 'write_file', arguments: '{"path":"README.md","text":"雾。"}' },
    { name: 'write_file', arguments: '{"path":"README.md","content":"雾。"}' },
    { name: 'read_file', arguments: '{"path":"README.md","back":1}' },
    { name: 'read_file', arguments: '{"path":"README.md\\n没有.md"}' },
    // However often a text is written over, the first stays.
    ...['一', '二', '三', '四', '五'].map((content) => ({
      name: 'write_file',
      arguments: JSON.stringify({ path: 'README.md', content }),
    })),
    { name: 'read_file', arguments: '{"path":"README.md","back":9}' },
    { name: 'read_file', arguments: '{"path":"README.md","back":5}' },
  ];
  const url = await listen(async (request, response) => {
    asked.push(await new Response(Readable.toWeb(request) as ReadableStream).text());
    const called = calls[asked.length - 1];
    const tool_calls = [{ id: `${asked.length}`, function: called }];
    const message = called ? { content: '先看看。', tool_calls } : { content: '看完了。' };
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }));
  });
  await startService({ model: { url, key: '', name: '写手', seesImages: false } });
  const work = await openWork(await signIn());
  await work.send('看看 README', randomUUID(), 'expert-editor');
  expect(await work.ended()).toMatchObject({ final_answer: '看完了。', expert_name: '责任编辑' });
  expect(asked[0]).toContain('作者要求动手时才改正文');
  const { messages } = JSON.parse(asked.at(-1) ?? '');
  const told = messages.filter(({ role }: { role: string }) => role === 'tool');
  expect(told.map(({ content }: { content: string }) => content)).toEqual([
    '网页返回错误（404）。',
    '# 雾渡\n',
    '做不到。',
    '做不到。',
    '写好了。',
    '# 雾渡\n',
    '【README.md】\n雾。\n\n【没有.md】\n没有这个文件。',
    ...Array(5).fill('写好了。'),
    '没有更早的内容，最早的是 5。',
    '# 雾渡\n',
  ]);
});

test('words that a model’s service refuses stop their own message, and none after it', async () => {
  const url = await listen(async (request, response) => {
    const asked = await new Response(Readable.toWeb(request) as ReadableStream).text();
    response.statusCode = asked.includes('血祭') ? 400 : 200;
    const message = { content: asked.includes('写开头') ? '记得。' : '好。' };
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }));
  });
  await startService({ model: { url, key: '', name: '写手', seesImages: false } });
  const work = await openWork(await signIn());
  for (const [prompt, status] of [
    ['写开头', 'succeeded'],
    ['写血祭', 'failed'],
    ['写渡口', 'succeeded'],
  ] as const) {
    await work.send(prompt);
    expect(await work.ended()).toMatchObject({ prompt, status });
  }
  expect(await work.ended()).toMatchObject({ final_answer: '记得。' });
});

test('a goal goes on when its model was busy for a moment, and pays once for each chapter', async () => {
  const write = (path: string, content: string) => {
    const called = { name: 'write_file', arguments: JSON.stringify({ path, content }) };
    return { tool_calls: [{ id: path, function: called }] };
  };
  const answers = [
    write('1.md', '船来了。'),
    null,
    { content: '第一章好了。' },
    // It says nothing else from here on.
    { content: '好了。' },
  ];
  const asked: string[] = [];
  const url = await listen(async (request, response) => {
    asked.push(await new Response(Readable.toWeb(request) as ReadableStream).text());
    const message = answers.length > 1 ? answers.shift() : answers[0];
    response.statusCode = message ? 200 : 429;
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify(message ? { choices: [{ message, finish_reason: 'stop' }] } : {}));
  });
  await startService({ model: { url, key: '', name: '写手', seesImages: false } });
  const work = await openWork(await signIn());
  await work.send('/goal 写一本书');
  expect(await work.ended()).toMatchObject({ status: 'succeeded', final_answer: '好了。' });
  expect(asked).toHaveLength(6);
  expect(asked[3]).toContain('第一章好了。');
  expect(asked[3]).toContain('已经写过：1.md');
  expect(asked[3]).not.toContain('船来了。');

  // Whoever only talks is answered once. The next run knows what was written for the goal before it.
  await work.send('结尾再说吧');
  expect(await work.ended()).toMatchObject({ status: 'succeeded' });
  expect(asked).toHaveLength(7);
  expect(asked[6]).toContain('已经写过：1.md');
});

test('a text shows while it is written, and what stood there at its end is where the next goes on', async () => {
  const asked: { readonly content: string }[][] = [];
  const url = await listen(async (request, response) => {
    const body = await new Response(Readable.toWeb(request) as ReadableStream).json();
    asked.push((body as { messages: { content: string }[] }).messages);
    response.setHeader('Content-Type', 'text/event-stream');
    const say = (content: string) =>
      response.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
    say('船从');
    say('雾里来。');
    // The second answer breaks off, the others go on for ever.
    if (asked.length === 2) response.end();
  });
  await startService({ model: { url, key: '', name: '写手', seesImages: false } });
  const work = await openWork(await signIn());
  const { id } = (await work.send('写开头')).body;
  const texts = async () => (await work.read()).events.map(({ payload }: never) => payload);
  await vi.waitFor(async () =>
    expect(await texts()).toEqual([{ itemId: '0', text: '船从雾里来。' }]),
  );
  await call(`/api/writing/runs/${id}/cancel`, { token: work.token, body: {} });
  expect(await work.ended()).toMatchObject({ status: 'cancelled' });

  await work.send('继续');
  expect(await work.ended()).toMatchObject({ status: 'failed', final_answer: null });
  expect(asked[1]?.slice(1).map(({ content }) => content)).toEqual([
    '写开头',
    '船从雾里来。',
    '继续',
  ]);
  expect(await texts()).toHaveLength(2);
});

test('a goal is pursued round after round, until its author says that it is reached', async () => {
  const report = (done: number, reached: boolean) => ({
    name: 'report_goal',
    arguments: { done, total: 2, reached },
  });
  await teach('两章', [
    { tools: [writeChapter('1.md', '一'), report(1, false)] },
    { text: '第一章好了。' },
    { tools: [writeChapter('2.md', '二'), report(2, true)] },
    { text: '两章都好了。' },
  ]);
  const work = await openWork(await signIn());
  expect((await work.send('/goal')).status).toBe(409);
  expect((await work.send('/goal 写两章')).body).toEqual({ id: expect.any(String) });
  expect(await work.ended()).toMatchObject({ final_answer: '两章都好了。' });
  expect((await work.read()).goal).toMatchObject({
    objective: '写两章',
    status: 'awaiting_confirmation',
    completionPending: true,
    metrics: { chapters: 2, total: 2 },
  });
  expect((await work.send('/goal 另一个')).status).toBe(409);
  // A kind word neither ends the goal nor asks for more.
  await teach('不错', [{ text: '谢谢。' }]);
  await work.send('写得不错，先到这里吧');
  expect(await work.ended()).toMatchObject({ final_answer: '谢谢。' });
  expect((await work.read()).goal).toMatchObject({
    status: 'awaiting_confirmation',
    completionPending: true,
  });
  const key = randomUUID();
  expect((await work.send('确认完成', key)).body).toEqual({ status: 'completed' });
  const { goal, runs } = await work.read();
  expect([goal, runs.at(-1).final_answer]).toEqual([null, '目标已完成。']);
  expect((await work.send('/goal', key)).body).toEqual({ id: runs.at(-1).id });
});

test('a goal that gets no further waits for its author, who can end it', async () => {
  const token = await signIn();
  await teach('写书', [{ text: '先想想。' }]);
  const work = await openWork(token);
  await work.send('/goal 写书');
  await work.ended();
  const { goal } = await work.read();
  expect(goal).toMatchObject({ status: 'awaiting_confirmation', completionPending: false });
  const settle = (action: string) =>
    call(`/api/writing/goals/${goal.id}/action`, { token, body: { action } });
  expect((await settle('complete')).status).toBe(409);
  expect((await settle('cancel')).body).toEqual({ status: 'cancelled' });
  expect((await work.read()).goal).toBeNull();
});

test('a question waits for its author, however often the service ends, and the answer is not forgotten', async () => {
  const question = {
    name: 'ask_author',
    arguments: '{"question":"谁开口？","options":["伞匠","来客"]}',
  };
  const answers: readonly object[] = [
    { tool_calls: [{ id: '1', function: question }] },
    { content: '开头写好了。' },
    { content: '第二章写好了。' },
  ];
  const asked: string[] = [];
  const url = await listen(async (request, response) => {
    asked.push(await new Response(Readable.toWeb(request) as ReadableStream).text());
    const message = answers[asked.length - 1];
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }));
  });
  const model = { url, key: '', name: '写手', seesImages: false };
  await startService({ model });
  const work = await openWork(await signIn());
  const { id } = (await work.send('写开头')).body;
  const open = () =>
    vi.waitFor(async () => {
      const { pendingAsk } = await work.read();
      expect(pendingAsk).toMatchObject({ runId: id, questions: [{ question: '谁开口？' }] });
      return pendingAsk.requestId;
    });
  const requestId = await open();
  for (let ends = 0; ends < 3; ends += 1) {
    await startService({ model });
    expect(await open()).toBe(requestId);
  }
  const chosen = [{ questionId: '1', answer: { via: 'option', optionId: '2' } }];
  const answer = { token: work.token, body: { requestId, answers: chosen } };
  expect((await call(`/api/writing/runs/${id}/answer`, answer)).body).toEqual({ accepted: true });
  expect(await work.ended()).toMatchObject({ final_answer: '开头写好了。' });
  await work.send('写第二章');
  await work.ended();
  expect(asked).toHaveLength(3);
  for (const request of asked.slice(1)) expect(request).toContain('作者的回答：来客');
});

test('a run that the end of the service cut off goes on with the next one, and is given up when it gets nowhere', async () => {
  const token = await signIn();
  const slowly = [{ text: '写完了。', delayMs: 600_000 }];
  await teach('慢慢写', [{ tools: [writeChapter('1.md', '一')] }, ...slowly]);
  const work = await openWork(token);
  const { id } = (await work.send('慢慢写')).body;
  await vi.waitFor(async () => expect((await work.read()).events).toHaveLength(2));
  await startService();
  expect(await work.ended()).toMatchObject({ id, status: 'succeeded' });
  expect((await work.read()).runs).toHaveLength(1);

  const url = await listen(() => {});
  const model = { url, key: '', name: 'silent', seesImages: false };
  await startService({ model });
  await work.send('再写一章');
  await startService({ model });
  expect((await work.read()).runs.at(-1).status).toBe('running');
  await startService({ model });
  expect(await work.ended()).toMatchObject({ status: 'failed' });
});
