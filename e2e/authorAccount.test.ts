import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { signIn } from './signIn';
import { killHost, startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
let workbench: Workbench;

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

async function control(page: Page, path: string, body: object = {}): Promise<void> {
  const address = await page.evaluate(() => window.quenda?.siteBaseUrl);
  const { status } = await fetch(`${address}/__control/${path}`, {
    method: 'POST',
    body: JSON.stringify(body),
  });
  expect(status).toBe(204);
}

const choose = async (page: Page, entry: string) => {
  await page.locator('.side-account').click();
  await page.getByRole('menuitem', { name: entry }).click();
};
const close = (page: Page) => page.keyboard.press('Escape');

test('an author checks in, earns, reads the account book and invites friends', async () => {
  workbench = await startWorkbench(options);
  const { page } = workbench;
  await signIn(workbench);
  await control(page, 'sample');
  await page.getByRole('img', { name: '今天还没签到' }).waitFor();
  await page.getByRole('button', { name: '算力加油站' }).click();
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

  await choose(page, '邀请好友');
  await page.getByRole('button', { name: '复制邀请文案' }).click();
  await page.getByRole('button', { name: '已复制，去发给好友' }).waitFor();
  await page.getByRole('button', { name: '二维码' }).click();
  await page.getByRole('img', { name: '邀请二维码' }).waitFor();
  await page.getByText('我有好友的邀请码').click();
  await page.getByRole('textbox', { name: '8 位邀请码' }).fill(' AB12-CD34');
  const refusals = {
    invite_device_limited: '该设备邀请次数已达上限',
    invite_window_expired: '已过期',
  };
  for (const [error, text] of Object.entries(refusals)) {
    await control(page, 'fault', { path: '/api/invitations/redeem', status: 403, error });
    await page.getByRole('button', { name: '提交' }).click();
    await page.getByText(text).waitFor();
  }
  await page.getByRole('button', { name: '不再提醒我' }).click();
});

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

  const announcement = { id: 'a', title: '周日维护', content: '两小时', targetPlatform: 'all' };
  await control(page, 'news', { announcements: [announcement] });
  await page.reload();
  await page.getByRole('dialog', { name: '周日维护' }).waitFor();
  await page.getByRole('button', { name: '知道了' }).click();
  await choose(page, '版本更新 1');
  await page.getByRole('heading', { name: '人物关系可以手动改了' }).waitFor();
  await close(page);
  await choose(page, '版本更新');
  await close(page);
});

const eventIds = (path: string, list: (value: never) => readonly string[]): readonly string[] =>
  existsSync(path) ? list(JSON.parse(readFileSync(path, 'utf8')) as never) : [];

test('usage events that were queued when the host was killed arrive once', async () => {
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
  // The service has them, and the answer gets lost: they are sent again.
  await control(page, 'fault', { path: '/api/analytics', dropAfter: 0 });
  await page.evaluate(() => window.quenda?.setAnalyticsSendInDev(true));
  const flush = () => page.evaluate(() => window.quenda?.analyticsFlush());
  let duplicated = 0;
  await until('the last event', async () => {
    const answer = await flush();
    duplicated += answer?.duplicated ?? 0;
    return answer?.remaining === 0 || undefined;
  });
  expect(duplicated).toBeGreaterThan(0);
  expect(queued()).toEqual([]);
});
