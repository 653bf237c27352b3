import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
let workbench: Workbench;

/** Starts the workbench with the data of the last time. */
async function restart(env: Record<string, string> = {}): Promise<Page> {
  await workbench?.stop();
  workbench = await startWorkbench({ userData, env });
  return workbench.page;
}

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const accountButton = (page: Page) => page.getByRole('button', { name: '本机作者' });

/** Nothing for what is no file, or has gone meanwhile. */
function readBytes(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.of();
  }
}

/** Those of the files in which a text stands in the open. */
function filesWith(text: string, paths: readonly string[]): readonly string[] {
  // Page storage keeps a text with Chinese characters in it as UTF-16.
  const forms = [Buffer.from(text), Buffer.from(text, 'utf16le')];
  return paths.filter((path) => {
    const content = readBytes(path);
    return forms.some((form) => content.includes(form));
  });
}

const dataFiles = () =>
  readdirSync(userData, { recursive: true, encoding: 'utf8' }).map((name) => join(userData, name));

const commandLines = () => readdirSync('/proc').map((name) => `/proc/${name}/cmdline`);

/** The token that the service gives out for the next sign-in; the pages never show it. */
const nextToken = async (page: Page): Promise<string> => {
  const response = await page.waitForResponse((answer) => answer.url().endsWith('/exchange'));
  return (await response.json()).token;
};

test('an author signs in, stays signed in with and without the service, and signs out', async () => {
  const page = await restart();
  const answer = nextToken(page);
  await signIn(workbench);
  await page.getByText('已到账 200 点算力').waitFor();
  await accountButton(page).click();
  await page.getByText('1,200').waitFor();
  expect(await page.evaluate(() => window.quenda?.getDesktopAuthState())).toMatchObject({
    status: 'signed-in',
  });
  const models = await page.evaluate(() => window.quenda?.getAiChatModels());
  expect(models?.models.map(({ name }) => name)).toEqual(['练习模型（未连接语言模型）']);
  const token = await answer;
  expect(token).toHaveLength(68);
  expect(filesWith(token, commandLines())).toEqual([]);
  expect(workbench.output()).not.toContain(token);

  await workbench.stop();
  expect(filesWith(token, dataFiles())).toEqual([]);

  const alone = await restart({ INKLOOM_ACCOUNT_BASE_URL: 'http://127.0.0.1:9' });
  await accountButton(alone).click();
  await alone.getByText('--', { exact: true }).waitFor();
  const failure = await alone.evaluate(() =>
    window.quenda?.getCreditBalance().catch((error: Error) => error.message),
  );
  expect(failure).toContain('无法连接账号服务（127.0.0.1:9）');

  const again = await restart();
  await accountButton(again).click();
  await again.getByRole('menuitem', { name: '退出登录' }).click();
  await again.getByRole('button', { name: '手机号登录' }).waitFor();
  await again.reload();
  await again.getByRole('button', { name: '手机号登录' }).waitFor();
});
