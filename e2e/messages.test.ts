import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  conversationIn,
  openConversation,
  readQueue,
  runCommand,
  teachModel,
  waitFor,
} from './conversation';
import { signIn } from './signIn';
import { startWorkbench, until, type Workbench } from './workbench';

let workbench: Workbench;

beforeAll(async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  await signIn(workbench);
  await workbench.page.evaluate(() => {
    const heard: unknown[] = [];
    Object.assign(window, { heard });
    window.quenda?.onAgentRunEvent(({ event }) => heard.push(event));
  });
});
afterAll(() => workbench?.stop());

interface Listener {
  readonly heard: { readonly type: string; readonly requestId?: string }[];
}

/** Forgets the events so far, and answers how to wait for the next one of a kind. */
async function listen() {
  const { page } = workbench;
  await page.evaluate(() => (window as unknown as Listener).heard.splice(0));
  return (type: string) =>
    page.waitForFunction(
      (wanted) => (window as unknown as Listener).heard.some((event) => event.type === wanted),
      type,
    );
}

test('a message is worked on in the author’s folder and answered', async () => {
  const conversation = await openConversation(workbench, '雾渡');
  const patch = '*** Begin Patch\n*** Add File: 正文/第1章.md\n+雾很大。\n*** End Patch\n';
  await teachModel(workbench, '写开头', [
    { text: '我来写。', tools: [{ name: 'apply_patch', arguments: { input: patch } }] },
    { tools: [runCommand('cat 正文/第1章.md')] },
    { text: '第一章写好了。', delayMs: 50 },
  ]);
  const heard = await listen();
  const reply = conversation.run(await conversation.queue('写开头'));
  await heard('assistant-delta');
  expect(await reply).toBe('第一章写好了。');

  const chapter = join(conversation.project.folderPath, '正文', '第1章.md');
  expect(readFileSync(chapter, 'utf8')).toBe('雾很大。\n');
  const [, answer] = await conversation.messages();
  expect(answer?.events).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ type: 'read', paths: ['正文/第1章.md'] }),
      expect.objectContaining({
        type: 'file-change',
        changes: [expect.objectContaining({ action: 'create', path: '正文/第1章.md' })],
      }),
    ]),
  );
  expect((await readQueue(workbench)).messages).toEqual([]);
});

test('a model that repeats a refused call is stopped, and the thread says why', async () => {
  const conversation = await openConversation(workbench, '原地打转');
  const call = { name: 'rename_chapter', arguments: { from: 1, to: 2 } };
  await teachModel(workbench, '改章名', Array(1000).fill({ tools: [call], delayMs: 100 }));
  const id = await conversation.queue('改章名');
  await conversation.run(id);
  const [, answer] = await conversation.messages();
  expect(answer?.failure?.errorCode).toBe('run_stopped_by_guard');
  expect(answer?.content).toContain('同一个动作连续重复 3 次');
  await conversation.resume({ type: 'remove', id });
});

test('the agent asks, the author answers, and the work goes on', async () => {
  const conversation = await openConversation(workbench, '问路');
  const questions = [{ id: 'who', question: '谁是主角？', type: 'text' }];
  const ask = { name: 'mcp__inkloom__inkloom_ask_user', arguments: { questions } };
  await teachModel(workbench, '写人物', [{ tools: [ask] }, { text: '知道了。' }]);
  const heard = await listen();
  const id = await conversation.queue('写人物');
  const reply = conversation.run(id);
  await heard('ask-user');
  writeFileSync(join(conversation.project.folderPath, '人物小传.md'), '周浔怕水。');
  const reception = await workbench.page.evaluate(async (runId) => {
    const events = (window as unknown as Listener).heard;
    const requestId = events.find((event) => event.requestId)?.requestId ?? '';
    const answer = { via: 'freeform', text: '周浔' } as const;
    return window.quenda?.answerAskUserQuestion(runId, requestId, [{ questionId: 'who', answer }]);
  }, id);
  expect(reception).toEqual({ accepted: true, reason: '' });
  expect(await reply).toBe('知道了。');
  const events = (await conversation.messages()).at(-1)?.events ?? [];
  const step = events.flatMap((event) => (event.type === 'model-trace' ? event.items : []))[1];
  expect(step).toMatchObject({ toolName: 'inkloom_ask_user', status: 'success' });
  expect(step?.output).toContain('周浔');
  expect(step?.output).toContain('人物小传.md');
});

test('a stop at any moment ends the work and leaves the conversation usable', async () => {
  const conversation = await openConversation(workbench, '归舟');
  const written = (name: string) => existsSync(join(conversation.project.folderPath, name));
  await teachModel(workbench, '慢慢写', waitFor('echo 1 > early.md; sleep 600; echo 2 > late.md'));
  await teachModel(workbench, '快快写', [
    { tools: [runCommand('echo 1 > early.md; echo 2 > late.md')] },
    { text: '写完了。' },
  ]);

  const moments: [string, () => unknown][] = [
    ['at once', () => {}],
    ['while a command runs', () => until('the command', () => written('early.md'))],
  ];
  for (const [moment, comes] of moments) {
    const id = await conversation.queue('慢慢写');
    const reply = conversation.run(id);
    await comes();
    expect(await conversation.stop(id), moment).toMatchObject({ cancelled: true });
    // Stopped at once, the message may not even have begun.
    expect(await reply).toMatch(/RunCancelledError: Run cancelled: |消息已被处理/);
    expect(written('late.md'), moment).toBe(false);
    expect((await readQueue(workbench)).messages).toMatchObject([{ id, status: 'interrupted' }]);
    await conversation.resume({ type: 'remove', id });
  }

  const heard = await listen();
  const id = await conversation.queue('快快写');
  const reply = conversation.run(id);
  await heard('generate');
  // The work may be over before the stop arrives.
  const isStopped = (await conversation.stop(id))?.cancelled;
  await reply;
  const { messages } = await readQueue(workbench);
  expect(messages).toMatchObject(isStopped ? [{ id, status: 'interrupted' }] : []);
  await conversation.resume(isStopped ? { type: 'remove', id } : undefined);
  // The next prompt repeats what was stopped: the last lesson that fits it has to be its own.
  await teachModel(workbench, '你好', [{ text: '在。' }]);
  expect(await conversation.run(await conversation.queue('你好'))).toBe('在。');
});

test('a work is deleted only after its run has ended', async () => {
  const conversation = await openConversation(workbench, '弃稿');
  await teachModel(workbench, '一直写', waitFor('sleep 600'));
  const heard = await listen();
  const reply = conversation.run(await conversation.queue('一直写'));
  await heard('model-trace');
  const { id, folderPath } = conversation.project;
  const heardByAgent = () =>
    `${spawnSync('grep', ['-rl', '一直写', join(workbench.userData, 'codex')]).stdout}`;
  expect(heardByAgent()).not.toBe('');
  await workbench.page.evaluate((projectId) => window.quenda?.deleteProject(projectId), id);
  expect(existsSync(folderPath)).toBe(false);
  expect(heardByAgent()).toBe('');
  expect(await reply).toContain('Run cancelled');
  expect((await readQueue(workbench)).messages).toEqual([]);
});

test('signing out stops what is at work and pauses what waits', async () => {
  const conversation = await openConversation(workbench, '长夜');
  await teachModel(workbench, '一直写', waitFor('sleep 600'));
  const heard = await listen();
  const id = await conversation.queue('一直写');
  const reply = conversation.run(id);
  await heard('model-trace');
  await workbench.page.evaluate(() => window.quenda?.signOutDesktopAuth());
  expect(await reply).toContain('Run cancelled');
  await signIn(workbench);
  const { messages, reasons } = await readQueue(workbench);
  expect(messages).toMatchObject([{ id, status: 'interrupted' }]);
  expect(reasons).toContain('登录状态已变化，请登录后恢复队列');
});

test('what two conversations wrote by commands at one time can be found, and taken back', async () => {
  const { page } = workbench;
  const first = await openConversation(workbench, '双桨');
  const { project } = first;
  const second = conversationIn(
    workbench,
    project,
    await page.evaluate(async (id) => {
      const conversation = await window.quenda?.createConversation(id, {});
      return conversation?.id ?? '';
    }, project.id),
  );
  const chapter = join(project.folderPath, '第1章.md');
  const extra = join(project.folderPath, '番外.md');
  writeFileSync(chapter, '林晚来了。');
  // Each sees what the other has done before it ends.
  const rename = 'sed -i s/林晚/林婉/ 第1章.md; until [ -e 番外.md ]; do sleep 0.1; done';
  const write = 'until grep -q 林婉 第1章.md; do sleep 0.1; done; echo 雾 > 番外.md';
  await teachModel(workbench, '把名字改过来', [
    { tools: [runCommand(rename)] },
    { text: '改好了。' },
  ]);
  await teachModel(workbench, '写番外', [{ tools: [runCommand(write)] }, { text: '写好了。' }]);
  const messages = [await first.queue('把名字改过来'), await second.queue('写番外')] as const;
  await Promise.all([first.run(messages[0]), second.run(messages[1])]);

  await page.reload();
  await page.getByText('把名字改过来').first().click();
  const card = page.getByRole('region', { name: '本次涉及的文件' });
  await card.getByRole('button', { name: '另有 2 个文件' }).click();
  await card.getByText('第1章.md').click();
  await page.locator('.review-file.is-focus-path').getByText('林婉来了。').waitFor();
  for (const name of ['第1章.md', '番外.md']) {
    await card.getByRole('button', { name: `撤销 ${name}` }).click();
    await page.getByRole('dialog').getByRole('button', { name: '撤销' }).click();
    await page.getByRole('dialog').getByRole('button', { name: '知道了' }).click();
  }
  expect(readFileSync(chapter, 'utf8')).toBe('林晚来了。');
  expect(existsSync(extra)).toBe(false);
});
