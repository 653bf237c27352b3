import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runCommand, teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, until, type Workbench } from './workbench';

let workbench: Workbench;
let page: Page;
/** Where the work of this test lies. */
let folder: string;

beforeAll(async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  page = workbench.page;
  await signIn(workbench);
});
afterAll(() => workbench?.stop());

const button = (name: string | RegExp) => page.getByRole('button', { name });
const field = () => page.getByRole('textbox', { name: '任务指令' });
const hasFocus = () => field().evaluate((element) => element === document.activeElement);
const lastReply = () => page.locator('.msg-ai').last();
const chapter = () => readFileSync(join(folder, '正文/第1章.md'), 'utf8');

const patch = (change: string) => ({
  name: 'apply_patch',
  arguments: { input: `*** Begin Patch\n${change}\n*** End Patch\n` },
});

/** Takes back what the last reply changed, or puts it in again. */
async function confirm(name: '撤销' | '重新应用') {
  await lastReply().getByRole('button', { name }).click();
  await page.getByRole('dialog').getByRole('button', { name }).click();
  await page.getByRole('dialog').getByRole('button', { name: '知道了' }).click();
  // Whoever works by keyboard goes on beside the button, which leaves its place to the opposite one.
  const opposite = name === '撤销' ? '重新应用' : '撤销';
  await lastReply().getByRole('button', { name: opposite }).waitFor();
  await lastReply().locator(':focus').waitFor();
}

/** Types as with an input method: the letters first, then the word that they stand for. */
async function compose(letters: string, word: string) {
  const input = await page.context().newCDPSession(page);
  for (let end = 1; end <= letters.length; end += 1) {
    const text = letters.slice(0, end);
    await input.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end });
  }
  // The key that ends the composition is no order to send.
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...enter });
  await input.send('Input.insertText', { text: word });
  await input.detach();
}

test('a new work begins with a sentence', async () => {
  await teachModel(workbench, '渡口', [
    { text: '我来起个头。', tools: [patch('*** Add File: 正文/第1章.md\n+雾很大。')] },
    { text: '第一章起好了。', delayMs: 20 },
  ]);
  const open = async () => {
    await button('新建项目').first().click();
    await page.getByRole('menuitem', { name: '新建空白项目' }).click();
  };
  await open();
  await page.getByRole('textbox').fill('写一个渡口的故事');
  // Whoever looks up something in another work finds the words again.
  await button('返回工作区').click();
  await page.reload();
  await open();
  // After a reload this page is fetched first, and keys are nobody's until it is there.
  await page.locator('textarea:focus').waitFor();
  await page.keyboard.press('Control+Enter');
  // Whoever goes on at once is still on the page that is about to close.
  await page.keyboard.insertText('灯要旧');
  await lastReply().getByText('第一章起好了。').waitFor();
  await lastReply().getByText('已编辑 1 个文件').waitFor();
  folder = await page.evaluate(
    async () => (await window.quenda?.listProjects())?.[0]?.folderPath ?? '',
  );
  expect(chapter()).toBe('雾很大。\n');
  expect(await page.locator('.msg-user').innerText()).toContain('写一个渡口的故事');
  expect(await field().innerText()).toBe('灯要旧');
  await expect.poll(hasFocus).toBe(true);
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.press('Delete');
});

test('a message names a file, is asked about, and its changes can be taken back', async () => {
  const question = {
    id: 'q',
    question: '灯由谁来提？',
    type: 'single',
    options: [
      { id: 'a', label: '闻苇' },
      { id: 'b', label: '老桨' },
    ],
  };
  await teachModel(workbench, '提灯', [
    { tools: [{ name: 'mcp__inkloom__inkloom_ask_user', arguments: { questions: [question] } }] },
    { tools: [patch('*** Update File: 正文/第1章.md\n@@\n 雾很大。\n+老桨提着灯。')] },
    { text: '按你说的改好了。' },
  ]);
  await field().click();
  await compose('rang', '让');
  await page.keyboard.type(' @1');
  await page.getByRole('option', { name: /第1章/ }).waitFor();
  await page.keyboard.press('Enter');
  await compose('tideng', '里有人提灯');
  expect(await page.locator('.msg-user').count()).toBe(1);
  await page.keyboard.press('Enter');

  await button('老桨').click();
  await button('提交').click();
  await lastReply().getByText('按你说的改好了。').waitFor();
  expect(await page.locator('.msg-user').last().getByRole('button').innerText()).toBe('第1章.md');
  expect(chapter()).toBe('雾很大。\n老桨提着灯。\n');

  await confirm('撤销');
  await until('the old text', () => chapter() === '雾很大。\n');
  await confirm('重新应用');
  await until('the new text', () => chapter() !== '雾很大。\n');
  await lastReply().getByRole('button', { name: '审查' }).click();
  await page.getByRole('tab', { name: '审查', selected: true }).waitFor();
  const texts = page.locator('.diff-row > span');
  await texts.first().dragTo(texts.last(), { sourcePosition: { x: 8, y: 13 } });
  expect((await page.evaluate(() => String(getSelection()))).trim()).toBe('雾很大。');
});

test('an answer outlasts the pages, and also the run that has asked for it', async () => {
  const question = { id: 'q', question: '船上还有谁？', type: 'text' };
  await teachModel(workbench, '上船', [
    { tools: [{ name: 'mcp__inkloom__inkloom_ask_user', arguments: { questions: [question] } }] },
  ]);
  await field().fill('写上船');
  await page.keyboard.press('Enter');
  const answer = page.getByPlaceholder('请输入');
  await answer.fill('一个不说话的孩子');
  await until('the kept answer', () =>
    page.evaluate(async () => {
      const [project] = (await window.quenda?.listProjects()) ?? [];
      return (await window.quenda?.readDrafts(project?.id ?? '', 'answers'))?.length === 1;
    }),
  );
  await page.reload();
  await until('the answer', async () => (await answer.inputValue()) === '一个不说话的孩子');
  await page.evaluate(async () => {
    const queue = await window.quenda?.conversationQueueCommand({ type: 'list' });
    await window.quenda?.cancelAgentRun(queue?.messages[0]?.input.clientRunId ?? '');
  });
  await field().getByText('船上还有谁？ 一个不说话的孩子').waitFor();
  await field().fill('');
});

test('a chapter that the agent writes anew gives the author’s words of the meantime back', async () => {
  const anew =
    "until grep -q 船来了 正文/第1章.md; do sleep 0.1; done; printf '全新的一章。' > 正文/第1章.md";
  await teachModel(workbench, '重写', [{ tools: [runCommand(anew)] }, { text: '重写好了。' }]);
  await page.locator('.msg-ai').getByText('正文/第1章.md').last().click();
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror p').last().waitFor();
  await field().fill('重写第1章');
  await page.keyboard.press('Enter');
  await button('停止').first().waitFor();
  await page.locator('.ProseMirror p').last().click();
  await page.keyboard.press('End');
  await page.keyboard.insertText('船来了。');
  await lastReply().getByText('重写好了。').waitFor();
  await page.getByText('磁盘文件已更新').waitFor();
  expect(chapter()).toBe('全新的一章。');
  expect(await page.locator('.ProseMirror').innerText()).toContain('船来了。');
  await button('载入').click();
  await page.locator('.ProseMirror').getByText('全新的一章。').waitFor();
  // An undo brings back what is asked about as before, and is written over nothing.
  await page.locator('.ProseMirror').press('Control+z');
  await page.getByText('磁盘文件已更新').waitFor();
  await page.locator('.ProseMirror').getByText('船来了。').waitFor();
  expect(chapter()).toBe('全新的一章。');
  await page.locator('.ProseMirror').press('Control+Shift+z');
  await page.getByText('已自动保存').waitFor();
});

test('the agent goes on with the words that were typed while its question waited', async () => {
  const question = { id: 'q', question: '几点了？', type: 'text' };
  await teachModel(workbench, '报时', [
    { tools: [{ name: 'mcp__inkloom__inkloom_ask_user', arguments: { questions: [question] } }] },
    { tools: [runCommand('cp 正文/第1章.md 所见.txt')] },
    { text: '记下了。' },
  ]);
  await field().fill('报时');
  await page.keyboard.press('Enter');
  const answer = page.getByPlaceholder('请输入');
  await answer.fill('三更');
  await page.locator('.ProseMirror p').last().click();
  await page.keyboard.press('End');
  await page.keyboard.insertText('灯灭了。');
  await button('提交').click();
  await lastReply().getByText('记下了。').waitFor();
  expect(readFileSync(join(folder, '所见.txt'), 'utf8')).toContain('灯灭了。');
});

test('a reply that broke off keeps what it had said and the way back, and the next message is answered', async () => {
  const before = chapter();
  await teachModel(workbench, '慢慢', [
    { tools: [runCommand('printf 写坏了 > 正文/第1章.md')] },
    { text: '雾从河心起来，'.repeat(2000), delayMs: 50 },
  ]);
  await teachModel(workbench, '快些', [{ tools: [runCommand('ls')] }, { text: '这就好。' }]);
  await field().fill('慢慢写');
  await page.keyboard.press('Enter');
  await lastReply().getByText('雾从河心起来，雾从').waitFor();
  await button('停止任务').click();
  await lastReply().getByText('已结束本次对话。').waitFor();
  await expect.poll(hasFocus).toBe(true);
  expect(chapter()).toBe('写坏了');
  await confirm('撤销');
  await until('the old text', () => chapter() === before);
  await field().fill('快些写');
  await page.keyboard.press('Enter');
  await lastReply().getByText('这就好。').waitFor();

  await teachModel(workbench, '三个点子', [{ text: '第一个点子：雾。', error: '模型累了。' }]);
  await teachModel(workbench, '第一个', [{ text: '那就写雾。' }]);
  await field().fill('给我三个点子');
  await page.keyboard.press('Enter');
  await lastReply().getByText('本次已产出的内容').waitFor();
  await lastReply().getByText('第一个点子：雾。').last().waitFor();
  await field().fill('要第一个');
  await page.keyboard.press('Enter');
  await lastReply().getByText('那就写雾。').waitFor();
  expect(await page.getByRole('region', { name: '待发消息队列' }).count()).toBe(0);
});

test('a queue that stands still shows with which message it would go on', async () => {
  const queue = page.getByRole('region', { name: '待发消息队列' });
  await teachModel(workbench, '数灯', [{ text: '一盏，又一盏，'.repeat(2000), delayMs: 50 }]);
  await field().fill('数灯');
  await page.keyboard.press('Enter');
  await lastReply().getByText('一盏，又一盏，').waitFor();
  const waiting = ['删掉第一段', '写桥', '写岸'];
  for (const message of waiting) {
    await field().fill(message);
    await page.keyboard.press('Enter');
    await queue.getByText(message).waitFor();
  }
  await button('停止任务').click();
  await button('跳过未完成的，继续发送').waitFor();
  const shown = ['数灯', '删掉第一段', '写岸'];
  expect(await queue.locator('.queue-row .grow').allInnerTexts()).toEqual(shown);
  for (const message of [...waiting, '数灯']) await button(`删除待发消息：${message}`).click();
});

const asking = {
  tools: [
    {
      name: 'mcp__inkloom__inkloom_ask_user',
      arguments: { questions: [{ id: 'q', question: '灯是什么颜色？', type: 'text' }] },
    },
  ],
};

test('a question waits for whoever writes the next message', async () => {
  await teachModel(workbench, '问问', [asking, { text: '记下了。' }]);
  await field().fill('问问颜色');
  await page.keyboard.press('Enter');
  let typed = '';
  const type = async () => {
    await compose('deng', '灯');
    await page.keyboard.type('a');
    typed += '灯a';
  };
  const isAsking = page.locator('.side-row').getByText('待确认');
  while (!(await isAsking.isVisible())) await type();
  for (let more = 0; more < 5; more += 1) await type();
  expect(await field().innerText()).toBe(typed);

  await page.getByPlaceholder('请输入').waitFor();
  // What is typed without looking is no answer, and Enter sends none.
  await page.keyboard.type('b');
  await page.keyboard.press('Enter');
  await page.getByPlaceholder('请输入').fill('旧铜色');
  await page.keyboard.press('Enter');
  await lastReply().getByText('记下了。').waitFor();
  await field().fill('');
});

test('a question takes no letters from whoever writes elsewhere, and outlives a reload', async () => {
  await teachModel(workbench, '问问', [asking, { text: '记下了。' }]);
  await field().fill('问问颜色');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+Shift+F');
  const filter = page.getByRole('textbox', { name: '筛选文件' });
  await filter.press('1');
  await page.getByPlaceholder('请输入').waitFor();
  await page.keyboard.type('章');
  expect(await filter.inputValue()).toBe('1章');
  await page.reload();
  await page.getByPlaceholder('请输入').fill('旧铜色');
  await page.keyboard.press('Enter');
  await lastReply().getByText('记下了。').waitFor();
});

test('a name with a blank stays whole in a draft that waits, and in its message when the file is gone', async () => {
  const name = '第2章 雾里的船.md';
  writeFileSync(join(folder, '正文', name), '船来了。\n');
  await teachModel(workbench, '读一遍', [{ text: '读完了。' }]);
  await field().click();
  await page.keyboard.type('@雾里');
  await page.getByRole('option', { name: /第2章/ }).waitFor();
  await page.keyboard.press('Enter');
  await compose('du', '读一遍');
  await until('the kept draft', () =>
    page.evaluate(async () => {
      const [project] = (await window.quenda?.listProjects()) ?? [];
      const drafts = await window.quenda?.readDrafts(project?.id ?? '', 'composer');
      return drafts?.some(({ text }) => text.endsWith('读一遍'));
    }),
  );
  await page.reload();
  await field().getByText(name, { exact: true }).waitFor();
  await field().press('Enter');
  await lastReply().getByText('读完了。').waitFor();

  rmSync(join(folder, '正文', name));
  await page.reload();
  await lastReply().getByText('读完了。').waitFor();
  expect(await page.locator('.msg-user').last().getByRole('button').innerText()).toBe(name);
});

test('a message that waits for the library shows in its field, and once in its conversation', async () => {
  await teachModel(workbench, '旧案', [{ text: '参考过了。' }]);
  const service = await page.evaluate(() => window.quenda?.siteBaseUrl);
  const fault = { path: '/api/rank/books', delayMs: 2000, times: 2 };
  await fetch(`${service}/__control/fault`, { method: 'POST', body: JSON.stringify(fault) });
  await field().fill('参考 @图书馆/没有的旧案 写开头');
  await field().press('Enter');
  const sending = '正在发送：参考 《没有的旧案》 写开头';
  await page.locator(`[data-placeholder="${sending}"]`).waitFor();
  await page.keyboard.type('下一句');
  await page.getByText(sending).waitFor();
  await lastReply().getByText('参考过了。').waitFor();
  expect(await page.getByText(sending).count()).toBe(0);
  expect(await page.locator('.msg-user', { hasText: '没有的旧案' }).count()).toBe(1);
  expect(await field().innerText()).toBe('下一句');
});

test('a reply without end and a damaged one take nothing else along, also after a reload', async () => {
  const loop = `${'1. '.repeat(2000)}完`;
  await teachModel(workbench, '念经', [{ text: loop }]);
  await field().fill('念经');
  await page.keyboard.press('Enter');
  await lastReply().getByText(loop.slice(-40)).waitFor();
  await button('停止任务').waitFor({ state: 'detached' });

  const [projectId, conversationId] = await page.evaluate(async () => {
    const [project] = (await window.quenda?.listProjects()) ?? [];
    const [newest] = (await window.quenda?.listConversations(project?.id ?? '')) ?? [];
    return [project?.id ?? '', newest?.id ?? ''];
  });
  const records = join(workbench.userData, '.quenda', 'projects', projectId, 'conversations');
  const damaged = { type: 'message', id: 'x', role: 'assistant', content: '半截' };
  const line = JSON.stringify({ ...damaged, events: [{ type: 'file-change' }] });
  appendFileSync(join(records, `${conversationId}.jsonl`), `${line}\n`);
  await page.reload();
  await page.getByText('这里的内容暂时显示不出来').waitFor();
  await page.getByText(loop.slice(-40)).waitFor();
  await field().fill('还能写。');
});
