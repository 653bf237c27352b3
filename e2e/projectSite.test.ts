import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runCommand, teachModel } from './conversation';
import { dramaDocuments, novelDocuments, writeDocuments } from './sampleWorks';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let outside: string;

beforeAll(async () => {
  outside = mkdtempSync(join(tmpdir(), 'inkloom-site-'));
  await writeDocuments(join(outside, '雾渡长河'), novelDocuments(300));
  const picker = join(outside, 'picker');
  writeFileSync(picker, `#!/bin/sh\necho '${outside}/雾渡长河'\n`, { mode: 0o755 });
  workbench = await startWorkbench({
    env: { INKLOOM_PICKER: picker, INKLOOM_SERVICE_CONTROL: '1' },
  });
  await signIn(workbench);
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(outside, { recursive: true, force: true, maxRetries: 10 });
});

const button = (name: string | RegExp) => workbench.page.getByRole('button', { name });
const composer = () => workbench.page.getByRole('textbox', { name: '任务指令' });

test('a work opens on its overview, which leads on without taking a word', async () => {
  const { page } = workbench;
  await button('新建项目').first().click();
  await page.getByRole('menuitem', { name: '使用现有文件夹' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '选择文件夹' }).click();
  await page.getByText('《雾渡长河》').waitFor();
  await page.getByText('章节 300 章').waitFor();

  await composer().click();
  await page.keyboard.type('先写桥。');
  await button('制作封面').click();
  await expect.poll(() => composer().innerText()).toBe('先写桥。\n为《雾渡长河》做一张封面');

  await button(/去剧情大纲/).click();
  const details = button('卷2 详情');
  await details.click();
  const drawer = page.getByRole('dialog', { name: '卷2' });
  await drawer.getByText('这一卷还没有幕纲').waitFor();
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await expect.poll(() => details.evaluate((it) => it === document.activeElement)).toBe(true);
});

test('the chapter that is open stays open while the agent writes another', async () => {
  const { page } = workbench;
  await button('正文').click();
  const rail = page.getByRole('navigation', { name: '章节轨道' });
  await rail.locator('[aria-current]', { hasText: '第 300 章' }).waitFor();
  await rail.getByRole('button', { name: /^第 297 章/ }).click();
  const text = page.locator('.desk-text');
  await text.getByRole('heading', { name: '第297章 渡口297' }).waitFor();
  await text.evaluate((reader) => reader.scrollTo(0, 400));
  await page.evaluate(() => {
    const seen = { emptied: 0 };
    Object.assign(window, { seen });
    new MutationObserver(() => {
      const isWhole = document.querySelector('.desk .prose') && document.querySelector('.rail-row');
      if (!isWhole || document.querySelector('.site .skeleton')) seen.emptied += 1;
    }).observe(document.body, { childList: true, subtree: true });
  });

  await teachModel(workbench, '写第三百零一章', [
    { tools: [runCommand("printf '# 第301章 归潮\n雾散了。\n' > '正文/第301章 归潮.md'")] },
    { text: '写好了。' },
  ]);
  await composer().fill('写第三百零一章');
  await page.keyboard.press('Enter');
  await page.getByText('写好了。').waitFor();
  await rail.getByText('301 章 · 点章节切换').waitFor();
  await expect(rail.locator('[aria-current]').innerText()).resolves.toContain('第 297 章');
  expect(await text.evaluate(({ scrollTop }) => scrollTop)).toBe(400);
  expect(await page.evaluate(() => (window as unknown as { seen: object }).seen)).toEqual({
    emptied: 0,
  });

  await rail.getByRole('button', { name: /^第 296 章/ }).click();
  await text.getByRole('heading', { name: '第296章 渡口296' }).waitFor();
  await rail.getByRole('button', { name: /^第 297 章/ }).click();
  await text.getByRole('heading', { name: '第297章 渡口297' }).waitFor();
  const offset = () => text.evaluate(({ scrollTop }) => Math.abs(scrollTop - 400));
  await expect.poll(offset).toBeLessThan(2);
});

test('the keys reach every chapter, and words written by hand are counted on the way back', async () => {
  const { page } = workbench;
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await page.getByRole('navigation', { name: '章节轨道' }).locator('[aria-current]').focus();
  for (const [key, chapter] of [
    ['Home', '第 1 章'],
    ['End', '第 301 章'],
    ['ArrowUp', '第 300 章'],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(focused).toContain(chapter);
  }

  await button(/^概览$/).click();
  const words = async () => {
    const text = await page.locator('.site-body').innerText();
    return Number(/([0-9,]+)\s*字\s*累计产出字数/.exec(text)?.[1]?.replaceAll(',', ''));
  };
  const before = await words();
  const chapter = '正文/第301章 归潮.md';
  await page.keyboard.press('Control+Shift+F');
  await page.getByRole('textbox', { name: '筛选文件' }).fill('归潮');
  await page.locator(`.tree-row[title="${chapter}"]`).click();
  await button('查看预览').click();
  await button('查看源码').click();
  await page.getByRole('textbox', { name: chapter }).focus();
  await page.keyboard.insertText('灯灭了。');
  await page.getByRole('tab', { name: '项目总控' }).click();
  await expect.poll(words).toBe(before + 4);
});

test('a person is opened by key in the graph, and stays open while the documents change', async () => {
  const { page } = workbench;
  const tellOf = (motive: string) =>
    writeDocuments(join(outside, '雾渡长河'), {
      '人物库/卡恩.md': `# 卡恩\n\n- **身份**：灯匠\n- **动机**：${motive}\n`,
    });
  const rescan = () =>
    page.evaluate(async () => {
      const [work] = (await window.quenda?.listProjects()) ?? [];
      await window.quenda?.rescanProjectDomain(work?.id ?? '');
    });
  await button(/^人物谱系$/).click();
  const graph = page.getByRole('group', { name: '人物关系图 · 主角中心' });
  await graph.getByRole('button', { name: '洛恩 主角 · 守桥人' }).waitFor();
  await button(/^放大$/).click();
  await button('主角中心').focus();
  const person = graph.getByRole('button', { name: '卡恩 配角 · 灯匠' });
  const isFocused = () => person.evaluate((it) => it === document.activeElement);
  for (let steps = 0; steps < 10 && !(await isFocused()); steps++) await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  const drawer = page.getByRole('dialog', { name: '卡恩' });
  await drawer.getByText('找回自己的影子').waitFor();

  await tellOf('把影子还给河');
  await rescan();
  await drawer.getByText('把影子还给河').waitFor();
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await expect.poll(isFocused).toBe(true);
  await page.getByText('115%').waitFor();

  const box = await person.boundingBox();
  if (!box) throw new Error('The person is out of sight.');
  await page.mouse.move(box.x + 10, box.y + 10);
  await page.mouse.down();
  await page.mouse.move(box.x + 40, box.y + 20, { steps: 3 });
  await page.mouse.up();
  await expect.poll(() => person.boundingBox()).toMatchObject({ x: box.x + 30, y: box.y + 10 });
  expect(await drawer.isVisible()).toBe(false);
  await person.click();
  await drawer.waitFor();
});

test('a short drama shows what is planned and what is made of each episode', async () => {
  const { page } = workbench;
  const work = await page.evaluate(() =>
    window.quenda?.createProject({ name: '夜班电梯', scene: 'short-drama' }),
  );
  const script =
    '1-1 夜 内 电梯\n\n△ 电梯停在十三层半。\n△门**没**开。\n\n> 时长：80 秒\n\n林晚：谁？';
  await writeDocuments(work?.folderPath ?? '', {
    ...dramaDocuments,
    '05-剧本/EP001.md': `# 第1集\n${script}\n`,
  });
  await page.reload();
  await page.locator('.side-project', { hasText: '夜班电梯' }).locator('.side-row').first().click();
  await page.getByRole('tab', { name: '项目总控' }).click();
  await button(/^分集$/).click();
  await page.getByText('1 集 · 剧本 1 · 镜头意图 0 · 已审 1').waitFor();
  await button('补齐镜头意图').click();
  await expect.poll(() => composer().innerText()).toContain('补齐 EP001 的镜头意图表');
  await button('看剧本 ›').click();
  await page.getByText('电梯停在十三层半。').waitFor();
  expect(await page.locator('article').innerText()).not.toContain('△');
  await page
    .locator('article > section')
    .evaluate((text) => getSelection()?.selectAllChildren(text));
  await page.keyboard.press('Control+c');
  await composer().fill('');
  await page.keyboard.press('Control+v');
  expect(await composer().innerText()).toBe(script.replace('**没**', '没').replace('> ', ''));
  await composer().fill('');
  await page.getByRole('tab', { name: '镜头意图' }).click();
  await page.getByText('先有剧本，再让 Agent 拆 12-13 镜。').waitFor();

  // From the overview the search key leads to the documents.
  await page.keyboard.press('Control+Shift+F');
  const filter = page.getByRole('textbox', { name: '筛选文件' });
  await expect.poll(() => filter.evaluate((it) => it === document.activeElement)).toBe(true);
});
