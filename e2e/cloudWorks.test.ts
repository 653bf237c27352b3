import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Fault } from '../service/control';
import { teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
const userData = mkdtempSync(join(tmpdir(), 'inkloom-cloud-'));
const start = () => startWorkbench({ userData, env: { INKLOOM_SERVICE_CONTROL: '1' } });

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const button = (name: string) => workbench.page.getByRole('button', { name, exact: true });
const reply = (text: string) => workbench.page.locator('.msg-ai').getByText(text);

async function send(text: string) {
  await workbench.page.getByRole('textbox', { name: '任务指令' }).fill(text);
  await workbench.page.keyboard.press('Enter');
}

/** Begins a work that lies in the cloud. */
async function beginWork(idea: string) {
  const { page } = workbench;
  await button('新建项目').first().click();
  await page.getByRole('menuitem', { name: '新建空白项目' }).click();
  await page.getByRole('combobox', { name: '项目保存位置' }).click();
  await page.getByRole('option', { name: /云端/ }).click();
  await page.getByRole('textbox').first().fill(idea);
  await page.keyboard.press('Control+Enter');
}

/** What the host keeps of the messages that nobody has sent yet. */
function keptWords(): string {
  const folder = join(userData, '.quenda', 'cloud');
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const drafts = names.filter((name) => name.endsWith('.json'));
  return drafts.map((name) => readFileSync(join(folder, name), 'utf8')).join('');
}

async function breakNext(fault: Fault) {
  const service = await workbench.page.evaluate(() => window.quenda?.siteBaseUrl);
  await fetch(`${service}/__control/fault`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(fault),
  });
}

const ask = (question: string, options: readonly string[]) => ({
  name: 'ask_author',
  arguments: { question, options },
});
const write = (path: string, content: string) => ({
  name: 'write_file',
  arguments: { path, content },
});

test('a work in the cloud is written there, beside those of this machine', async () => {
  workbench = await start();
  let { page } = workbench;
  await signIn(workbench);
  await teachModel(workbench, '写第一章', [
    { text: '先问一件事。', tools: [ask('伞是谁的？', ['父亲', '陌生人'])] },
    { tools: [write('第一章.md', '# 旧伞\n\n雨停了。\n')] },
    { text: '第一章写好了。' },
  ]);
  await teachModel(workbench, '慢慢写', [{ text: '写完了。', delayMs: 600_000 }]);
  await teachModel(workbench, '写第二章', [{ text: '第二章写好了。', delayMs: 1000 }]);
  await teachModel(workbench, '写第三章', [{ text: '第三章写好了。', delayMs: 600_000 }]);

  await beginWork('写第一章');
  await page.getByText('父亲', { exact: true }).click();
  await page.getByRole('button', { name: /提交/ }).click();
  await reply('第一章写好了。').waitFor();

  await send('慢慢写');
  await reply('正在云端执行…').waitFor();
  await button('停止任务').click();
  await reply('任务已停止').first().waitFor();

  // The service does its work, and the answer is lost.
  await breakNext({ path: '/api/writing/runs', dropAfter: 0 });
  await send('写第二章');
  await page.getByRole('dialog', { name: '云任务状态需确认' }).waitFor();
  await button('知道了').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('textbox', { name: '任务指令' }).press('Enter');
  await reply('第二章写好了。').waitFor();
  expect(await page.locator('.msg-ai').count()).toBe(3);

  await send('写第三章');
  await reply('正在云端执行…').waitFor();
  await page.getByRole('textbox', { name: '任务指令' }).fill('还没写完的话');
  await expect.poll(keptWords).toContain('还没写完的话');

  // The service ends with the program, and goes on with it: by then it has forgotten what it was taught.
  await workbench.stop();
  workbench = await start();
  ({ page } = workbench);
  await page.getByRole('button', { name: '写第一章' }).last().click();
  const field = page.getByRole('textbox', { name: '任务指令' });
  await expect.poll(() => field.textContent()).toContain('还没写完的话');
  await reply('练习章节写好了。').waitFor();

  await page.getByRole('button', { name: /展开右侧面板/ }).click();
  expect(await page.locator('.msg-ai').count()).toBe(4);
  // The service searches no texts.
  const filter = page.getByRole('textbox', { name: '筛选文件' });
  await filter.fill('雨停了');
  await page.getByText('没有匹配的文件。').waitFor();
  expect(await page.getByText('在内容中查找').count()).toBe(0);
  await filter.fill('');
  await page.locator('.tree-row[title="第一章.md"]').click();
  await page.getByText('雨停了。').waitFor();
  // An open document follows its agent, also while that is still at work.
  await teachModel(workbench, '改成雪', [
    { tools: [write('第一章.md', '# 旧伞\n\n雪停了。\n')] },
    { text: '改好了。', delayMs: 600_000 },
  ]);
  await send('改成雪');
  await page.getByText('雪停了。').waitFor();
  await button('停止任务').click();
  await reply('任务已停止').last().waitFor();
  const saved = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        HTMLAnchorElement.prototype.click = function () {
          resolve(`${this.download} ${this.protocol}`);
        };
      }),
  );
  await button('下载').click();
  expect(await saved).toBe('第一章.md blob:');

  const work = page.getByRole('button', { name: '写第一章' }).first();
  await work.click({ button: 'right' });
  expect(await page.getByRole('menuitem').allTextContents()).toEqual(['重命名', '删除']);
  await page.getByRole('menuitem', { name: '重命名' }).click();
  await page.getByRole('textbox', { name: '项目名称' }).fill('旧伞');
  await button('保存').click();
  await button('旧伞').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除' }).click();
  await page.getByText('它会从云端永久删除').waitFor();
  await button('删除').click();
  await button('旧伞').first().waitFor({ state: 'detached' });
  await button('未命名项目').first().waitFor();
});

test('a session that ends in the middle of a sentence takes none of its words', async () => {
  const { page } = workbench;
  await beginWork('写一个渡口');
  await reply('练习章节写好了。').waitFor();
  const field = page.getByRole('textbox', { name: '任务指令' });
  await field.click();
  // The open conversation asks by itself whether something is new.
  await breakNext({ path: '/api/writing', status: 401 });
  let typed = '';
  const type = async () => {
    await page.keyboard.insertText('雾');
    typed += '雾';
    await page.waitForTimeout(100);
  };
  while (await page.locator('.side-account').isVisible()) await type();
  for (let more = 0; more < 5; more += 1) await type();
  await page.getByRole('dialog', { name: '登录 Inkloom' }).waitFor();
  await signIn(workbench);
  // On a computer without works of its own, whoever signs in gets copies of those in the cloud.
  await button('知道了').click();
  await expect.poll(() => field.textContent()).toBe(typed);
});
