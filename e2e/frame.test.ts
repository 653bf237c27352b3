import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import axe, { type AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let page: Page;

beforeAll(async () => {
  workbench = await startWorkbench();
  page = workbench.page;
  await page.getByRole('tablist', { name: '右侧面板标签页' }).waitFor();
});
afterAll(() => workbench?.stop());

const panelTabs = () => page.getByRole('tablist', { name: '右侧面板标签页' });
const tabTitles = () => panelTabs().getByRole('tab').allTextContents();
const widthOf = async (selector: string) =>
  Math.round((await page.locator(selector).boundingBox())?.width ?? 0);
const focusedName = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );

/** What someone who cannot see well, or not at all, would stumble over. */
async function barriers(): Promise<readonly string[]> {
  // A colour on its way to another one can be too faint for a moment.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.evaluate(() =>
    Promise.allSettled(document.getAnimations().map(({ finished }) => finished)),
  );
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate(
    (): Promise<AxeResults> =>
      (window as unknown as { axe: typeof axe }).axe.run(document, {
        runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa'],
      }),
  );
  await page.emulateMedia({ reducedMotion: null });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

describe.each(['light', 'dark'] as const)('in %s', (colorScheme) => {
  test('everything can be read and named', async () => {
    await page.emulateMedia({ colorScheme });
    const found = new Map([['工作区', await barriers()]]);
    await page.keyboard.press('Control+Comma');
    await page.getByRole('dialog').waitFor();
    found.set('设置', await barriers());
    await page.keyboard.press('Escape');
    for (const name of ['AI图书馆', 'skill市场', '每日情报', '自动化']) {
      await page.getByRole('button', { name }).first().click();
      await page.locator('.side-page[aria-busy]').waitFor({ state: 'detached' });
      found.set(name, await barriers());
    }
    await page.keyboard.press('Control+KeyN');
    await panelTabs().getByRole('tab', { name: '项目总控' }).click();
    const parts = page.getByRole('navigation', { name: '项目总控导航' }).getByRole('button');
    await parts.first().waitFor();
    for (const part of await parts.all()) {
      await part.click();
      found.set(await part.innerText(), await barriers());
    }
    await panelTabs().getByRole('tab', { name: '打开文件' }).click();
    expect([...found].filter(([, faults]) => faults.length > 0)).toEqual([]);
    expect(found.size).toBe(11);
  });
});

async function openFilesTab() {
  await page.getByRole('button', { name: '新建标签页' }).click();
  await page.getByRole('menuitem', { name: '文件' }).click();
}

describe('the tabs of the panel', () => {
  beforeAll(async () => {
    await openFilesTab();
    await page.locator('.tree-row[title="README.md"]').click();
  });

  test('change places by pointer', async () => {
    await expect.poll(tabTitles).toEqual(['项目总控', '打开文件', 'README.md']);
    const [from, to] = await Promise.all(
      ['README.md', '打开文件'].map((name) => page.getByRole('tab', { name }).boundingBox()),
    );
    if (!from || !to) throw new Error('The tabs are not there.');
    await page.mouse.move(from.x + 20, from.y + 10);
    await page.mouse.down();
    await page.mouse.move(to.x + 10, to.y + 10, { steps: 5 });
    await page.mouse.up();
    await expect.poll(tabTitles).toEqual(['项目总控', 'README.md', '打开文件']);
  });

  test('and by keys', async () => {
    await page.getByRole('tab', { name: 'README.md' }).focus();
    for (const key of ['Space', 'ArrowRight', 'Space']) await page.keyboard.press(key);
    await expect.poll(tabTitles).toEqual(['项目总控', '打开文件', 'README.md']);
    await page.keyboard.press('Delete');
    await expect.poll(tabTitles).toEqual(['项目总控', '打开文件']);
  });

  test('stay within reach of the wheel, however many there are', async () => {
    for (let count = 0; count < 4; count += 1) await openFilesTab();
    const strip = panelTabs();
    const startsAt = () => strip.evaluate(({ scrollLeft }) => scrollLeft);
    await expect.poll(startsAt).toBeGreaterThan(0);
    // What is left of the window's width may change; the active tab stays whole.
    await page.getByRole('button', { name: /收起右侧面板/ }).click();
    await page.getByRole('button', { name: /展开右侧面板/ }).click();
    await expect
      .poll(async () => {
        const [frame, tab] = await Promise.all([
          strip.boundingBox(),
          strip.getByRole('tab', { selected: true }).boundingBox(),
        ]);
        return frame && tab && frame.x + frame.width - tab.x - tab.width;
      })
      .toBeGreaterThanOrEqual(0);
    await strip.hover();
    await page.mouse.wheel(0, -2000);
    await expect.poll(startsAt).toBe(0);
    await page.getByRole('tab', { name: '打开文件' }).first().click({ button: 'right' });
    await page.getByRole('menuitem', { name: '关闭其他' }).click();
    await expect.poll(tabTitles).toEqual(['项目总控', '打开文件']);
  });
});

test('the name of a button goes once its menu opens: it would cover the first entry', async () => {
  const button = page.getByRole('button', { name: '新建标签页' });
  await button.hover();
  const name = page.locator('.tooltip');
  await name.waitFor();
  await button.click();
  await page.getByRole('menuitem', { name: '文件' }).waitFor();
  await expect.poll(() => name.count()).toBe(0);
  await page.keyboard.press('Escape');
});

test('a dialog is opened, used and left by keys alone, and gives the focus back', async () => {
  await page.getByRole('button', { name: '新建标签页' }).focus();
  await page.keyboard.press('Control+Comma');
  const dialog = page.getByRole('dialog', { name: '设置' });
  await dialog.waitFor();
  for (let i = 0; i < 20; i++) {
    await page.keyboard.press('Tab');
    expect(await dialog.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  }
  await dialog.getByRole('radio', { name: '跟随系统' }).focus();
  // The widget chooses while the key is down.
  await page.keyboard.press('ArrowLeft', { delay: 30 });
  await page.locator('html.dark').waitFor({ state: 'attached' });
  await page.keyboard.press('ArrowRight', { delay: 30 });
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
  await expect.poll(focusedName).toBe('新建标签页');
});

test('a dialog stays open under the second click of an author who clicks everything twice', async () => {
  const button = await page.getByRole('button', { name: '搜索', exact: true }).boundingBox();
  if (!button) throw new Error('The button is not there.');
  const session = await page.context().newCDPSession(page);
  const dialog = page.getByRole('dialog', { name: '搜索对话' });
  const begun = Date.now() / 1000;
  for (const clickCount of [1, 2]) {
    // However long the machine takes, the clicks are a fifth of a second apart.
    const place = { x: button.x + 10, y: button.y + 10, timestamp: begun + clickCount / 5 };
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await session.send('Input.dispatchMouseEvent', {
        type,
        ...place,
        button: 'left',
        clickCount,
      });
    }
    await dialog.waitFor();
  }
  expect(await dialog.getAttribute('data-state')).toBe('open');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
});

test('who chooses something by mouse while writing writes on in the same place', async () => {
  const field = page.getByRole('textbox', { name: '任务指令' });
  await field.click();
  await page.keyboard.type('灯旧');
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('button', { name: '写作专家' }).click();
  await page.getByRole('menuitemradio', { name: '自由模式' }).click();
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await page.keyboard.type('要');
  expect(await field.innerText()).toBe('灯要旧');
  await field.fill('');
});

test('a question keeps what was typed until it is answered', async () => {
  const projectId = await page.evaluate(async () => {
    const [project] = (await window.quenda?.listProjects()) ?? [];
    if (project) await window.quenda?.createConversation(project.id, { title: '开篇' });
    return project?.id;
  });
  expect(projectId).toBeTruthy();
  await page.reload();
  await page.getByRole('button', { name: /开篇/ }).first().click();
  // Who picks a conversation by mouse writes on there, and so does who has searched for it.
  await expect.poll(focusedName).toBe('任务指令');
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await expect.poll(focusedName).toBe('搜索对话');
  await page.keyboard.type('开篇');
  await page.keyboard.press('Enter');
  await expect.poll(focusedName).toBe('任务指令');
  await page.getByRole('button', { name: '对话菜单' }).focus();
  await page.keyboard.press('Enter');
  await expect.poll(focusedName).toBe('置顶对话');
  await page.keyboard.press('ArrowDown');
  await expect.poll(focusedName).toBe('重命名对话');
  await page.keyboard.press('Enter');
  const field = page.getByRole('textbox', { name: '对话名称' });
  await field.fill('第十二夜');

  // The Enter that takes a word over from the input method is no answer.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', { text: '雾', selectionStart: 1, selectionEnd: 1 });
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 229 };
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter });
  await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...enter });
  await session.send('Input.insertText', { text: '雾' });
  expect(await field.inputValue()).toBe('第十二夜雾');

  await page.keyboard.press('Enter');
  await field.waitFor({ state: 'hidden' });
  await page.getByRole('heading', { name: '第十二夜雾' }).waitFor();
  await expect.poll(focusedName).toBe('对话菜单');
});

test('in the search, Enter opens the conversation to which the keys have led', async () => {
  await page.evaluate(async () => {
    const [project] = (await window.quenda?.listProjects()) ?? [];
    for (const title of ['晚钟', '早潮']) {
      if (project) await window.quenda?.createConversation(project.id, { title });
    }
  });
  await page.reload();
  await panelTabs().waitFor();
  await page.keyboard.press('Control+KeyK');
  await page.getByRole('dialog').getByRole('button', { name: /^晚钟/ }).focus();
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: '晚钟' }).waitFor();
});

test('a window enlarged to twice its size shows the part in which its author is', async () => {
  await page.setViewportSize({ width: 640, height: 360 });
  await page.getByRole('textbox', { name: '任务指令' }).click();
  await page.keyboard.press('Control+KeyJ');
  await expect.poll(focusedName).toBe('打开文件');
  await expect.poll(() => widthOf('#right-panel')).toBe(420);
  await page.keyboard.press('Control+KeyJ');
  await expect.poll(focusedName).toBe('任务指令');
  // The button that hides the sidebar stands elsewhere then.
  await page.getByRole('button', { name: '隐藏左侧面板' }).press('Enter');
  await expect.poll(focusedName).toBe('显示左侧面板');
  await page.keyboard.press('Enter');
  await expect.poll(focusedName).toBe('隐藏左侧面板');
});

test('columns keep the widths that the author gave them', async () => {
  const drag = async (name: string, distance: number) => {
    const box = await page.getByRole('separator', { name }).boundingBox();
    if (!box) throw new Error(`There is no handle ${name}.`);
    const [x, y] = [box.x + box.width / 2, box.y + 300];
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + distance, y, { steps: 4 });
    await page.mouse.up();
  };
  await page.setViewportSize({ width: 1360, height: 900 });
  await page.getByRole('button', { name: /展开右侧面板/ }).click();
  await drag('调整左侧边栏宽度', 40);
  await drag('调整右侧边栏宽度', 60);
  const widths = async () => [await widthOf('.sidebar'), await widthOf('#right-panel')];
  await expect.poll(widths).toEqual([260, 500]);
  await page.reload();
  await page.getByRole('tablist', { name: '右侧面板标签页' }).waitFor();
  await expect.poll(widths).toEqual([260, 500]);
});

test('a window that is narrow for a moment comes back as it was, and its author writes on', async () => {
  await page.setViewportSize({ width: 1360, height: 860 });
  await expect.poll(() => widthOf('#right-panel')).toBe(500);
  const field = page.getByRole('textbox', { name: '任务指令' });
  await field.click();
  await page.keyboard.type('灯旧');
  await page.keyboard.press('ArrowLeft');
  await page.setViewportSize({ width: 800, height: 860 });
  await expect.poll(() => widthOf('#right-panel')).toBe(0);
  await page.keyboard.type('要');
  await page.setViewportSize({ width: 1360, height: 860 });
  await expect.poll(() => widthOf('#right-panel')).toBe(500);
  await page.keyboard.type('更');
  expect(await field.innerText()).toBe('灯要更旧');
  await field.fill('');
});

test('a key presses no button in place of a text that has gone, or of what a click has closed', async () => {
  const changePage = () => page.evaluate(() => document.body.append(document.createElement('i')));
  const folder = join(workbench.userData, 'quenda-workspace', 'projects', '未命名项目');
  writeFileSync(join(folder, '雾.md'), '雾浓。\n');
  await openFilesTab();
  await page.locator('.tree-row[title="雾.md"]').click();
  await page.getByRole('button', { name: '退出阅读视图' }).click();
  await page.locator('.ProseMirror').press('End');
  renameSync(join(folder, '雾.md'), join(folder, '雾.txt'));
  await page.keyboard.type('灯');
  await page.locator('#right-panel textarea').waitFor();
  await changePage();
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('BODY');
  await page.getByLabel('关闭标签页').last().click();
  await page.getByRole('tab', { name: '雾.txt' }).waitFor({ state: 'detached' });
  await page.keyboard.press('Shift');
  await changePage();
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('BODY');
});

test('the first code of the pages stays small', () => {
  const html = readFileSync(join('dist', 'index.html'), 'utf8');
  const first = readdirSync(join('dist', 'assets')).filter(
    (name) => name.endsWith('.js') && html.includes(name),
  );
  const size = first
    .map((name) => gzipSync(readFileSync(join('dist', 'assets', name))).length)
    .reduce((sum, length) => sum + length, 0);
  console.log(`首屏代码：${Math.round(size / 1024)} KB`);
  expect(size).toBeLessThan(215 * 1024);
});
