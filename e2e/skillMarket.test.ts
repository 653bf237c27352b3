import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
let workbench: Workbench;
afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const button = (name: string) => workbench.page.getByRole('button', { name, exact: true });
const dialog = () => workbench.page.getByRole('dialog');
const inDialog = (name: string) => dialog().last().getByRole('button', { name, exact: true });

async function openMarket(source: '官方技能' | '社区技能') {
  await button('skill市场').click();
  await workbench.page.getByRole('radio', { name: source }).click();
}

const openMyExperts = () =>
  workbench.page
    .getByRole('navigation', { name: '技能与专家' })
    .getByRole('button', { name: '我的专家' })
    .click();

const publish = async (id: string, version: string) => {
  const service = await workbench.page.evaluate(() => window.quenda?.siteBaseUrl);
  await fetch(`${service}/__control/latest`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ id, version }),
  });
};

/** Asks for the open skill in a message. The model answers only when its instructions reach it. */
async function useSkill(name: string, words: string, instructions: string) {
  const { page } = workbench;
  const answer = `照「${words}」做了。`;
  await teachModel(workbench, instructions, [{ text: answer }]);
  await inDialog('在对话中使用').click();
  const field = page.getByRole('textbox', { name: '任务指令' });
  await expect.poll(() => field.textContent()).toContain(name);
  await field.press('End');
  await page.keyboard.type(words);
  await page.keyboard.press('Enter');
  await page.locator('.msg-ai').getByText(answer).waitFor();
}

test('a skill from the market reaches the agent, gets its new version, and goes again', async () => {
  workbench = await startWorkbench(options);
  await signIn(workbench);
  const { page } = workbench;
  await openMarket('官方技能');
  await button('刷新').click();
  await button('知道了').click();
  await page.getByRole('textbox', { name: '搜索技能' }).fill('钩子');
  await page.getByRole('button', { name: /章末钩子/ }).click();
  await useSkill('章末钩子', '看看第三章', '写下读者此刻最想知道的一件事');

  await openMarket('社区技能');
  await button('刷新目录').click();
  await page.getByRole('button', { name: /对白打磨/ }).click();
  await inDialog('安装').click();
  await inDialog('卸载').waitFor();
  await useSkill('对白打磨', '改第一场', '他这会儿想从对方那里得到什么');
  await workbench.stop();

  workbench = await startWorkbench(options);
  await publish('dialogue-polish', '1.1.0');
  await openMarket('社区技能');
  await button('刷新目录').click();
  await workbench.page.getByRole('button', { name: /对白打磨/ }).click();
  await inDialog('更新').click();
  await dialog().getByText('版本：1.1.0').waitFor();
  await useSkill('对白打磨', '改第二场', '称呼变了就是关系变了');

  await openMarket('社区技能');
  await workbench.page.getByRole('button', { name: /对白打磨/ }).click();
  await inDialog('卸载').click();
  await workbench.page.getByText('影响 0 个本地专家').waitFor();
  await inDialog('卸载').click();
  await inDialog('安装后可用').waitFor();
});

test('an expert of the author stands in the menu of the composer and speaks in the next run', async () => {
  const { page } = workbench;
  await page.keyboard.press('Escape');
  await openMyExperts();
  await button('新建专家').first().click();
  await page.getByRole('textbox', { name: '名称' }).fill('外婆');
  const prompt = '你七十岁，听了一辈子评书，听不懂就直说。';
  await page.getByRole('textbox', { name: '系统提示词' }).fill(prompt);
  await page.getByRole('checkbox', { name: '章末钩子' }).click();
  await inDialog('保存').click();
  await page.getByRole('switch', { name: '外婆 在对话栏常驻' }).click();

  await teachModel(workbench, prompt, [{ text: '这句我听不懂。' }]);
  await page.keyboard.press('ControlOrMeta+n');
  await page.getByTitle('选择对话模式').click();
  await page.getByRole('menuitemradio', { name: /外婆/ }).click();
  await page.getByRole('textbox', { name: '任务指令' }).click();
  await page.keyboard.type('听听这段');
  await page.keyboard.press('Enter');
  await page.locator('.msg-ai').getByText('这句我听不懂。').waitFor();
});

test('a deleted expert leaves no pin behind, and new conversations begin without them', async () => {
  const modeOf = () => workbench.page.getByTitle('选择对话模式');
  const beginAnew = async (words: string) => {
    const { page } = workbench;
    const answer = `照「${words}」写好了。`;
    await teachModel(workbench, words, [{ text: answer }]);
    await page.keyboard.press('ControlOrMeta+n');
    await expect.poll(() => modeOf().textContent()).toBe('写作专家');
    await page.getByRole('textbox', { name: '任务指令' }).click();
    await page.keyboard.type(words);
    await page.keyboard.press('Enter');
    await page.locator('.msg-ai').getByText(answer).waitFor();
  };
  await button('skill市场').click();
  await openMyExperts();
  await button('删除').first().click();
  await inDialog('删除').click();
  // Keys that lead elsewhere wait for the dialog, behind which the list is empty already.
  await dialog().waitFor({ state: 'detached' });
  await workbench.page.getByText('还没有自己的专家').waitFor();
  const pins = () => workbench.page.evaluate(() => localStorage.getItem('inkloom.expertPins'));
  expect(await pins()).not.toContain('local-expert-');

  await beginAnew('写一场雨');
  await workbench.stop();
  workbench = await startWorkbench(options);
  await workbench.page.getByText('听听这段').first().click();
  await expect.poll(() => modeOf().textContent()).toBe('专家不可用，请重新选择');
  await beginAnew('再写一场雪');
});
