import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runCommand, teachModel, waitFor } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let page: Page;
/** What the author picks lies here, and the program that picks it for them. */
let desk: string;

beforeAll(async () => {
  desk = mkdtempSync(join(tmpdir(), 'inkloom-desk-'));
  const picker = join(desk, 'picker.sh');
  writeFileSync(picker, `#!/bin/sh\necho '${join(desk, 'SKILL.md')}'\n`);
  chmodSync(picker, 0o755);
  const env = { INKLOOM_SERVICE_CONTROL: '1', INKLOOM_PICKER: picker };
  workbench = await startWorkbench({ env });
  page = workbench.page;
  await signIn(workbench);
  await page.evaluate(() => window.quenda?.createProject({ name: '雾渡' }));
  await page.reload();
  await page.getByText('雾渡').first().click();
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(desk, { recursive: true });
});

const button = (name: string | RegExp) => page.getByRole('button', { name });
const field = () => page.getByRole('textbox', { name: '任务指令' });
const lastReply = () => page.locator('.msg-ai').last();

const skillText = (text: string) =>
  `---\nname: 渡口方言表\ndescription: 换成渡口的说法\n---\n${text}\n`;

/** The agent finds the folder that it was given among the work's own. */
const draft = (text: string) =>
  runCommand(`cd skill-drafts/* && cat > SKILL.md <<'END'\n${skillText(text)}END`);

async function say(words: string, reply: string) {
  await page.keyboard.type(words);
  await page.keyboard.press('Enter');
  await lastReply().getByText(reply).waitFor();
}

test('the agent drafts a skill, and its author installs what the latest preview shows', async () => {
  await teachModel(workbench, '渡口人说话', [
    { tools: [draft('称呼按辈分。')] },
    { text: '写了一版。' },
  ]);
  await teachModel(workbench, '闻苇生气', [
    { tools: [draft('生气时更书面。')] },
    { text: '加上了。' },
  ]);
  await button('skill市场').click();
  await button('创建技能').first().click();
  await field().getByText('我想创建一个技能').waitFor();
  await say('渡口人说话', '写了一版。');
  await button('预览并安装').waitFor();
  await say('闻苇生气', '加上了。');
  await button('预览并安装').waitFor();
  expect(await button('预览并安装').count()).toBe(1);
  await page.getByText('这份技能草稿正在修订或已有更新').waitFor();

  // What is stopped takes nothing away.
  await teachModel(workbench, '再想想', waitFor('sleep 600'));
  await page.keyboard.type('再想想');
  await page.keyboard.press('Enter');
  await button('停止').first().click();

  await button('预览并安装').click();
  await button('查看技能指令').click();
  await page.getByRole('dialog').getByText('生气时更书面。').waitFor();
  await button('确认安装').click();
  await page.getByText('技能已安装').waitFor();
  await teachModel(workbench, '谢谢', [{ text: '不客气。' }]);
  await field().click();
  await say('谢谢', '不客气。');
  await page.getByText('技能已安装').waitFor();
  expect(await lastReply().getByText('技能已安装').count()).toBe(0);

  await teachModel(workbench, '骂他一句', [{ text: '客官请自重。' }]);
  await field().click();
  await page.keyboard.type('没写完');
  await button('使用技能').click();
  await button('放弃草稿并继续').click();
  await field().getByText('渡口方言表').waitFor();
  // Its name ends where the author sees it end.
  await page.keyboard.press('Backspace');
  await say('2次骂他一句', '客官请自重。');
  await page.locator('.side-row', { hasText: '雾渡' }).hover();
  await button('在雾渡中新建对话').click();
  await page.locator('.home-hello').waitFor();
  await page.locator('.composer').getByText('写作专家').waitFor();
});

test('a file of the author’s takes the place of an installed skill, which can be removed', async () => {
  writeFileSync(join(desk, 'SKILL.md'), skillText('见[称呼](references/称呼.md)'));
  const skills = await page.evaluate(() => window.quenda?.listSkills());
  const { path = '' } = skills?.find(({ source }) => source === 'user') ?? {};
  writeFileSync(join(path, 'SKILL.md'), skillText('在文件夹里改过。'));
  await button('skill市场').click();
  await button('我的技能').click();
  await button('导入技能').first().click();
  await button('选择文件').first().click();
  await page.getByText('引用文件缺失：references/称呼.md').waitFor();
  writeFileSync(join(desk, 'SKILL.md'), '---\nname: 写坏了');
  await button('选择文件夹').click();
  await page.getByRole('alert').getByText('SKILL.md：YAML 元数据未闭合').waitFor();
  await page.getByLabel('冲突处理').click();
  await page.getByRole('option', { name: '更新：渡口方言表' }).click();
  await page.getByText('改过的内容会被换掉').waitFor();
  await button('确认更新 / 恢复').click();
  await page.getByText('从本机导入 · 仅保存在本机').waitFor();
  await button('查看技能指令').click();
  await page.getByRole('dialog').getByText('见[称呼](references/称呼.md)').waitFor();
  await button('移除').click();
  await button('确认移除').click();
  await page.getByText('还没有自己的技能').waitFor();

  await page.reload();
  await page.locator('.msg-user', { hasText: '骂他一句' }).getByTitle('已移除').waitFor();
});
