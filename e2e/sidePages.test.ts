import { afterAll, expect, test } from 'vitest';
import type { Fault } from '../service/control';
import { teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
afterAll(() => workbench?.stop());

const button = (name: string | RegExp) =>
  workbench.page.getByRole('button', { name, exact: typeof name === 'string' });
const field = (name: string) => workbench.page.getByRole('textbox', { name });

async function send(answer: string, prompt: string) {
  await teachModel(workbench, prompt, [{ text: answer }]);
  await field('任务指令').press('Enter');
  await workbench.page.locator('.msg-ai').getByText(answer).waitFor();
}

const OWN =
  '　　渡口的灯灭了。老姚头摸黑数钱，数到第三遍，少了一枚。“谁拿的？”没有人应，只有鱼在桶里翻身。\n';
const MECHANICAL =
  '　　他仿佛看见了一丝希望的微光。她不禁感到了某种莫名的温暖。空气仿佛凝固在了这个瞬间。他深吸一口气缓缓睁开双眼。\n';

test('a book from the library and a text that reads as a machine’s both reach the agent', async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  await signIn(workbench);
  const { page } = workbench;

  await button('AI图书馆').click();
  await button('男频').click();
  await button('志怪').click();
  await button('女频').click();
  await button(/她把王府改成了客栈/).waitFor();
  await field('搜索书名或作者').fill('驿丞');
  await field('搜索书名或作者').press('Enter');
  await page.getByText('这一组筛选下还没有书').waitFor();
  await button('男频').click();
  await button(/长夜驿/).click();
  await button('引用到草稿').click();
  await button('知道了').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await send('读过骨架了。', '/library/5/index.md，先 curl 读完再动笔');

  await button('AI工具箱').click();
  await button('zuAI检测').click();
  await field('检测正文').fill(OWN.repeat(21) + MECHANICAL.repeat(18) + OWN.repeat(10));
  await button('立即检测').click();
  await button(/AI 特征/).click();
  const selected = () =>
    field('检测正文').evaluate((text: HTMLTextAreaElement) =>
      text.value.slice(text.selectionStart, text.selectionEnd),
    );
  const worst = await selected();
  expect(worst.startsWith(MECHANICAL.trim())).toBe(true);
  expect(worst.endsWith(MECHANICAL.trim())).toBe(true);

  await button('优化 AI 味').click();
  await page.getByRole('dialog').getByRole('button').first().click();
  await expect.poll(() => field('任务指令').textContent()).toContain('优化这段正文');
  await send('改好了。', '机器腔不是某几个词');
});

async function injectFault(fault: Fault) {
  const service = await workbench.page.evaluate(() => window.quenda?.siteBaseUrl);
  await fetch(`${service}/__control/fault`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(fault),
  });
}

test('a verdict that is lost on its way is paid once', async () => {
  const { page } = workbench;
  await button('zuAI检测').click();
  await field('检测正文').fill(OWN.repeat(10));
  // The page itself shows what is left a moment later.
  const credit = () =>
    page.evaluate(async () => (await window.quenda?.getCreditBalance())?.available ?? 0);
  await button('立即检测').click();
  await page.getByText('本次消耗 20 点', { exact: true }).waitFor();
  const before = await credit();
  await injectFault({ path: '/api/detect', dropAfter: 1 });
  await button('立即检测').click();
  await page.getByText(/^无法连接账号服务/).waitFor();
  expect(await credit()).toBe(before - 20);
});

test('what the service failed to answer is asked for again, with all that belongs to it', async () => {
  const { page } = workbench;
  const fail = (path: string, times: number) => injectFault({ path, status: 500, times });

  await fail('/api/rank/', 2);
  await button('AI图书馆').click();
  await button('重试').click();
  await button('志怪').waitFor();

  await fail('/daily/', 1);
  await button(/每日情报/).click();
  await button('重试').click();
  await page.locator('iframe').contentFrame().getByText('今天的难题').waitFor();
});

test('a dialog whose code could not be read says so, and the next opening reads it again', async () => {
  const { page } = workbench;
  const code = /SettingsDialog-.*\.js/;
  await page.route(code, (route) => route.abort());
  await page.reload();
  await page.locator('.side-account').waitFor();
  const openSettings = () => page.keyboard.press('ControlOrMeta+,');
  await openSettings();
  const failure = page.getByRole('dialog', { name: '暂时打不开' });
  await failure.waitFor();
  await page.keyboard.press('Escape');
  await failure.waitFor({ state: 'detached' });
  await page.unroute(code);
  await page.waitForTimeout(1000);
  await openSettings();
  await page.getByRole('dialog', { name: '设置' }).waitFor();
});
