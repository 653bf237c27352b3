import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let page: Page;
let projectId: string;

beforeAll(async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  page = workbench.page;
  await signIn(workbench);
  projectId = await page.evaluate(async () => {
    const { id = '' } = (await window.quenda?.createProject({ name: '渡口' })) ?? {};
    await window.quenda?.writeFile(id, '正文/第1章.md', '雾很大。\n');
    return id;
  });
});
afterAll(() => workbench?.stop());

const button = (name: string | RegExp) => page.getByRole('button', { name });
const field = () => page.getByRole('textbox', { name: '任务指令' });
const lastReply = () => page.locator('.msg-ai').last();

/** Opens a conversation in which so much was said. */
async function openLongTalk(title: string, turns: number) {
  const id = await page.evaluate(
    async ([work, name]) => (await window.quenda?.createConversation(work, { title: name }))?.id,
    [projectId, title] as const,
  );
  const log = join(workbench.userData, '.quenda/projects', projectId, 'conversations');
  mkdirSync(log, { recursive: true });
  const lines = Array.from({ length: 2 * turns }, (_, index) => ({
    type: 'message',
    id: `${index}`,
    role: index % 2 ? 'assistant' : 'user',
    createdAt: new Date().toISOString(),
    content: index % 2 ? '雾从河心起来。\n\n'.repeat(1 + (index % 17)) : `第 ${index / 2 + 1} 问`,
  }));
  writeFileSync(
    join(log, `${id}.jsonl`),
    `${lines.map((line) => JSON.stringify(line)).join('\n')}\n`,
  );
  await page.reload();
  await button(title).click();
}

test('a mark at the edge leads to its turn, however much lies between', async () => {
  await openLongTalk('长谈', 30);
  for (const number of [3, 20]) {
    await button(new RegExp(`^第 ${number} 轮对话`)).click();
    const top = () =>
      page.evaluate((index) => {
        const thread = document.querySelector('.thread');
        const turn = thread?.querySelector(`[data-turn="${index}"]`);
        return (
          (turn?.getBoundingClientRect().top ?? 0) - (thread?.getBoundingClientRect().top ?? 0)
        );
      }, number - 1);
    await expect.poll(top).toBeCloseTo(16, 0);
  }
});

test('in a long sitting the turns far above leave the page, and the end stays in view', async () => {
  await openLongTalk('久坐', 61);
  const turns = page.locator('.turn');
  await expect.poll(() => turns.count()).toBe(60);
  await teachModel(workbench, '再来', [{ text: '又一句。' }]);
  for (const last of [61, 62]) {
    await field().fill('再来');
    await page.keyboard.press('Enter');
    await page.locator(`[data-turn="${last}"]`).getByText('又一句。').waitFor();
    await expect.poll(() => turns.count()).toBe(60);
  }
  await button('停止任务').waitFor({ state: 'detached' });
  const hidden = () =>
    page
      .locator('.thread')
      .evaluate((thread) => thread.scrollHeight - thread.scrollTop - thread.clientHeight);
  await expect.poll(hidden).toBeLessThan(2);
});

test('undo takes back what was added as one edit, and brings back no words from elsewhere', async () => {
  const drafted = () => field().evaluate((element) => element.textContent);
  await page.keyboard.press('Control+N');
  await field().click();
  await page.keyboard.type('旧');
  await page.keyboard.press('Backspace');
  await page.locator('.guide-case').first().click();
  await expect.poll(drafted).toContain('我想用这个点子');
  await page.keyboard.press('Control+Z');
  expect(await drafted()).toBe('');

  await page.keyboard.type('灯');
  await button('插入文件引用').click();
  await page.getByRole('option').first().waitFor();
  await page.keyboard.press('Escape');
  expect(await drafted()).toBe('灯');
  await page.keyboard.press('Backspace');

  const undoAll = async () => {
    for (const key of ['Control+Z', 'Control+Z', 'Control+Z']) await page.keyboard.press(key);
  };
  await button('久坐').click();
  await page.getByRole('heading', { name: '久坐' }).waitFor();
  await field().click();
  await undoAll();
  expect(await drafted()).toBe('');
  await page.keyboard.type('再来');
  await page.keyboard.press('Enter');
  await expect.poll(drafted).toBe('');
  await undoAll();
  expect(await drafted()).toBe('');
  await button('停止任务').waitFor({ state: 'detached' });
});

test('a long text is pasted and undone as one edit, and the next message begins where the last one ends', async () => {
  const paste = (text: string) =>
    field().evaluate((element, words) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', words);
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    }, text);
  const drafted = () => field().evaluate((element) => element.textContent);
  await teachModel(workbench, '大纲', [{ text: '看过了。' }]);
  await page.keyboard.press('Control+N');
  await field().click();
  await page.keyboard.type('看');
  await paste('雾从河心起来。\n'.repeat(3000));
  expect((await drafted())?.match(/雾/g)).toHaveLength(3000);
  await page.keyboard.press('Control+Z');
  expect(await drafted()).toBe('看');

  await paste(' @正文/第1章.md 和');
  await page.keyboard.type('大纲@1章');
  await page.getByRole('option', { name: /第1章/ }).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.keyboard.type('再写一句');
  const sent = page.locator('.msg-user').last();
  await sent.getByRole('button', { name: '第1章.md' }).nth(1).waitFor();
  expect(await drafted()).toBe('再写一句');
  await page.keyboard.type('。');
  expect(await drafted()).toBe('再写一句。');
  await button('停止任务').waitFor({ state: 'detached' });
});

test('the end of a reply leaves its reader where he reads', async () => {
  const text = Array.from({ length: 80 }, (_, at) => `第 ${at} 段${'，雾从河心起来'.repeat(9)}`);
  await teachModel(workbench, '长篇', [{ text: text.join('\n\n'), delayMs: 10 }]);
  await field().fill('写长篇');
  await page.keyboard.press('Enter');
  await lastReply().getByText('第 40 段').waitFor();
  const thread = page.getByRole('region', { name: '任务线程' });
  await thread.hover();
  await page.mouse.wheel(0, -300);
  /** What stands in the first line of the view, and how high. */
  const firstLine = () =>
    thread.evaluate((element) => {
      const { top } = element.getBoundingClientRect();
      const { left = 0 } =
        [...element.querySelectorAll('.msg-text')].at(-1)?.getBoundingClientRect() ?? {};
      const place = document.caretRangeFromPoint(left + 1, top + 1);
      return [place?.startContainer.textContent?.slice(0, 6), place?.getBoundingClientRect().top];
    });
  let paragraph: string | number | undefined;
  // The wheel moves the view for a while.
  const isAtRest = async () => {
    const before = paragraph;
    [paragraph] = await firstLine();
    return paragraph === before && /^第 \d/.test(String(paragraph));
  };
  await expect.poll(isAtRest, { interval: 200 }).toBe(true);
  await button('停止任务').waitFor({ state: 'detached' });
  await lastReply().getByText('第 79 段').waitFor();
  expect((await firstLine())[0]).toBe(paragraph);
});
