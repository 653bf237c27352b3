import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page, Route } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { openSignInPage, signIn } from './signIn';
import { killHost, runStart, startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
let workbench: Workbench;

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

async function tell(page: Page, path: string, body: object = {}): Promise<Response> {
  const address = await page.evaluate(() => window.quenda?.siteBaseUrl);
  return fetch(`${address}/__control/${path}`, { method: 'POST', body: JSON.stringify(body) });
}

const control = async (page: Page, path: string, body?: object) =>
  expect((await tell(page, path, body)).status).toBe(204);

/** Signs in as one of the sample's friends. */
async function signInAs(account: string): Promise<void> {
  const { page } = workbench;
  const signInPage = await openSignInPage(workbench);
  const { url } = (await (await tell(page, 'approve', { account })).json()) as { url: string };
  await runStart({ ...options, args: [url] }).exited;
  await page.getByRole('button', { name: account }).waitFor();
  await signInPage.close();
}

const choose = async (page: Page, entry: string) => {
  await page.locator('.side-account').click();
  await page.getByRole('menuitem', { name: entry }).click();
};
const close = async (page: Page) => {
  // One that is still to open would not hear the key, and stay.
  await page.waitForFunction(() => document.activeElement?.closest('[role="dialog"]'));
  await page.keyboard.press('Escape');
};
const saying = (page: Page, text: string) => page.locator('.toast', { hasText: text });

/** What the service answers to a friend's code, and what it means. */
const refusals = {
  invite_code_invalid: '邀请码无效，请检查后重试',
  invite_code_self: '不能填写自己的邀请码',
  invite_already_redeemed: '你已经填写过邀请码',
  invite_new_user_only: '仅限活动开始后注册的新用户参与',
  invite_window_expired: '邀请码填写已过期',
  invite_campaign_disabled: '活动暂未开放',
  invite_device_limited: '该设备邀请次数已达上限，请联系客服',
  invite_code_required: '请输入邀请码',
};

test('an author checks in, earns, reads the account book and invites friends', async () => {
  workbench = await startWorkbench(options);
  const { page } = workbench;
  await signIn(workbench);
  await control(page, 'sample');
  await page.getByRole('img', { name: '今天还没签到' }).waitFor();
  const frozen = { status: 402, error: '算力账户已冻结', times: 2 };
  await control(page, 'fault', { path: '/api/credits/balance', ...frozen });
  await control(page, 'fault', { path: '/api/rewards', ...frozen, times: 1 });
  await choose(page, '算力加油站');
  await page.getByText('算力账户已冻结').waitFor();
  await page.getByRole('button', { name: '重试' }).last().click();
  await page.getByText('新手任务').waitFor();
  await page.getByRole('button', { name: '签到 +20' }).waitFor();
  await control(page, 'fault', { path: '/api/daily-checkin', status: 500, error: '稍后再来' });
  await page.getByRole('button', { name: '签到 +20' }).click();
  await page.getByText('稍后再来').waitFor();
  await page.getByRole('button', { name: '签到 +20' }).click();
  await page.getByRole('button', { name: '已签到 +20' }).waitFor();
  expect(await page.getByRole('img', { name: '今天还没签到' }).count()).toBe(0);

  await page.getByRole('button', { name: '算力明细' }).click();
  const rows = page.getByRole('table').getByRole('row');
  for (const pages of [1, 2]) {
    await until(`page ${pages}`, async () => (await rows.count()) > pages * 30 || undefined);
    await page.getByRole('button', { name: '加载更多' }).click();
  }
  await until('page 3', async () => (await rows.count()) > 80 || undefined);
  await close(page);

  await page.reload();
  const reminder = page.getByRole('button', { name: '邀请好友赚算力' });
  const [above, composer] = await Promise.all(
    [reminder, page.locator('.composer')].map((it) => it.boundingBox()),
  );
  expect((above?.y ?? 0) + (above?.height ?? 0)).toBeLessThan(composer?.y ?? 0);
  await page.getByRole('button', { name: '自动化' }).first().click();
  await reminder.click();
  await page.getByRole('button', { name: '复制邀请文案' }).click();
  await page.getByRole('button', { name: '已复制，去发给好友' }).waitFor();
  await page.getByRole('button', { name: '二维码' }).click();
  await page.getByRole('img', { name: '邀请二维码' }).waitFor();
  await page.getByText('我有好友的邀请码').click();
  await page.getByRole('textbox', { name: '8 位邀请码' }).fill(' AB12-CD34');
  for (const [error, text] of Object.entries(refusals)) {
    await control(page, 'fault', { path: '/api/invitations/redeem', status: 403, error });
    await page.getByRole('button', { name: '提交' }).click();
    await saying(page, text).waitFor();
  }
  await page.getByRole('button', { name: '不再提醒我' }).click();
});

test("a friend's code counts, and a sign-in that has ended says so", async () => {
  const { page } = workbench;
  await choose(page, '退出登录');
  await signInAs('老渡口');
  await choose(page, '邀请好友');
  await page.getByRole('button', { name: '二维码' }).click();
  const code = await page.locator('strong', { hasText: /^[A-Z0-9]{8}$/ }).innerText();
  await close(page);
  await control(page, 'fault', { path: '/api/feature-updates', status: 401, error: '请重新登录' });
  await choose(page, '版本更新');
  await page.getByRole('dialog').getByText('请重新登录').waitFor();
  await close(page);

  await signIn(workbench);
  await choose(page, '邀请好友');
  await page.getByText('我有好友的邀请码').click();
  await page.getByRole('textbox', { name: '8 位邀请码' }).fill(` ${code.toLowerCase()}`);
  await page.keyboard.press('Enter');
  await saying(page, '邀请码提交成功，已获得 200 算力').waitFor();
  await page.getByText('你已绑定好友，产生算力消耗后生效。').waitFor();
  await close(page);
});

const hasFocus = (element: Element) => element === document.activeElement;

test('an author changes name and picture, and sees what is new until it is read', async () => {
  const { page } = workbench;
  await choose(page, '个人信息');
  await page.getByRole('button', { name: '小巫师' }).click();
  await page.getByRole('textbox', { name: '昵称' }).fill('苏荇');
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByRole('button', { name: '苏荇' }).waitFor();
  await choose(page, '个人信息');
  await page.locator('input[type=file]').setInputFiles('public/icon.png');
  await page.getByRole('button', { name: '保存' }).click();
  await page.locator('.side-account img[src^="data:image/jpeg"]').waitFor();

  const announcement = {
    id: 'a',
    title: '周日维护',
    content: '两小时',
    buttonText: '详情',
    buttonUrl: 'https://example.com',
    targetPlatform: 'all',
  };
  await control(page, 'news', { announcements: [announcement] });
  await page.reload();
  await page.getByRole('dialog', { name: '周日维护' }).waitFor();
  // Enter means that it has been read, not that its link is wanted.
  const notice = page.getByRole('button', { name: '知道了' });
  await expect.poll(() => notice.evaluate(hasFocus)).toBe(true);
  await page.keyboard.press('Enter');
  await choose(page, '版本更新 1');
  await page.getByRole('heading', { name: '人物关系可以手动改了' }).waitFor();
  await close(page);
  await choose(page, '版本更新');
  await close(page);

  const withoutItems = async (route: Route) => {
    const json = { releases: [{ id: 'x', platform: 'web', version: '9', title: '缺了条目' }] };
    await route.fulfill({ response: await route.fetch(), json });
  };
  await page.route('**/api/feature-updates', withoutItems, { times: 1 });
  await choose(page, '版本更新');
  await page.getByRole('dialog').getByText('这里的内容暂时显示不出来').waitFor();
  await close(page);
  await choose(page, '版本更新');
  await page.getByRole('heading', { name: '人物关系可以手动改了' }).waitFor();
  await close(page);
});

const eventIds = (path: string, list: (value: never) => readonly string[]): readonly string[] =>
  existsSync(path) ? list(JSON.parse(readFileSync(path, 'utf8')) as never) : [];

test('usage events of a host that was killed arrive once, after a time without a network', async () => {
  const queue = join(userData, 'analytics', 'queue.json');
  const queued = () =>
    eventIds(queue, (events: readonly { eventId: string }[]) => events.map((e) => e.eventId));
  const before = queued();
  expect(before.length).toBeGreaterThan(5);
  killHost(userData);
  await workbench.stop().catch(() => {});

  workbench = await startWorkbench(options);
  const { page } = workbench;
  await page.locator('.side-account').waitFor();
  await page.evaluate(() => window.quenda?.setAnalyticsSendInDev(true));
  const flush = () => page.evaluate(() => window.quenda?.analyticsFlush());
  await page.context().setOffline(true);
  await expect
    .poll(async () => (await flush())?.remaining === queued().length && queued().length > 0)
    .toBe(true);
  expect(await flush()).toMatchObject({ accepted: 0 });
  // The service has them, and the answer gets lost: they are sent again, by this test or by the host itself.
  await control(page, 'fault', { path: '/api/analytics', dropAfter: 0 });
  const sentAgain = page.waitForResponse(
    async (response) =>
      response.url().includes('/api/analytics') &&
      (await response.json().catch(() => ({}))).duplicated > 0,
  );
  await page.context().setOffline(false);
  await until('the last event', async () => (await flush())?.remaining === 0 || undefined);
  await sentAgain;
  await expect.poll(queued).toEqual([]);
  const arrived = eventIds(
    join(userData, 'service', 'state.json'),
    (state: { readonly eventIds: readonly string[] }) => state.eventIds,
  );
  expect(arrived.filter((id) => before.includes(id))).toEqual(before);
});
