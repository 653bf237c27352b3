import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { handOver } from '../host/desktop/chromium/singleInstance.mjs';
import { gather } from '../scripts/gather.mjs';
import { publicText } from '../scripts/releaseKeys.mjs';
import { startService } from '../scripts/service.mjs';
import { signRelease } from '../scripts/signRelease';
import { DESKTOP_UI_URL } from '../shared/addresses';
import { signInByLink } from './signIn';
import { startWorkbench, until, type Workbench } from './workbench';

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
let folder: string;
let service: Awaited<ReturnType<typeof startService>>;
let workbench: Workbench;

const published = (...path: string[]) => join(folder, 'service', 'desktop', ...path);
const publish = (version: string) => signRelease(process.cwd(), published(), version, privateKey);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-signed-'));
  const env = { ...process.env, INKLOOM_SERVICE_CONTROL: '1' };
  service = await startService(process.cwd(), join(folder, 'service'), env);
  await gather(process.cwd(), join(folder, 'program'), { keys: [publicText(publicKey)] });
  await publish('1.0.0');
});
afterAll(async () => {
  await workbench?.stop();
  service?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const start = (data = 'data') =>
  startWorkbench({
    entry: join(folder, 'program', 'app', 'out', 'host', 'index.mjs'),
    userData: join(folder, data),
    env: {
      INKLOOM_PACKAGED: '1',
      INKLOOM_ACCOUNT_BASE_URL: service.address,
      INKLOOM_AUTHORIZATION_BASE_URL: 'https://account.inkloom.example',
      INKLOOM_SERVICE_KEY: service.key,
      INKLOOM_PATIENCE: '10',
    },
  });

const addressOf = (version: string) => `${DESKTOP_UI_URL}releases/${version}/index.html?desktop`;

/** As the reload key does, once the page has nothing against it. */
async function reload(): Promise<void> {
  const { page } = workbench;
  const loaded = page.waitForEvent('load');
  await page.evaluate(() => void window.inkloomShell?.reload());
  await loaded;
  await page.waitForFunction(() => !document.getElementById('boot'));
}

const failures = () => {
  const logs = join(folder, 'data', 'logs', 'dev-debug');
  return readdirSync(logs)
    .flatMap((name) => readFileSync(join(logs, name), 'utf8').trim().split('\n'))
    .map((line) => JSON.parse(line))
    .filter(({ message }) => message === 'load.remote-error')
    .map(({ data }) => data.error);
};

test('pages of a signed release run as the program’s own, and a spoilt one leaves them in place', async () => {
  workbench = await start();
  const { page } = workbench;
  expect(page.url()).toBe(addressOf('1.0.0'));
  const seen = await page.evaluate(async () => ({
    objects: ['quenda', 'dorvane', 'inkloomShell', 'inkloomAccountHost'].filter(
      (name) => name in window,
    ),
    bridge: window.inkloomShell?.info?.bridgeVersion,
    microphone: (await navigator.permissions.query({ name: 'microphone' })).state,
  }));
  expect(seen).toEqual({
    objects: ['quenda', 'dorvane', 'inkloomShell', 'inkloomAccountHost'],
    bridge: 1,
    microphone: 'granted',
  });
  await page.getByRole('button', { name: '手机号登录' }).first().waitFor();

  await publish('2.0.0');
  const manifest = readFileSync(published('manifest.json'), 'utf8');
  writeFileSync(published('manifest.json'), manifest.replace('"bridgeMax":1', '"bridgeMax":9'));
  await reload();
  expect(page.url()).toBe(addressOf('1.0.0'));
  expect(failures()).toEqual(['网页发布签名无效']);

  writeFileSync(published('manifest.json'), manifest);
  await reload();
  expect(page.url()).toBe(addressOf('2.0.0'));

  // Without a network, the release that ran last opens from the disk.
  rmSync(published(), { recursive: true });
  await workbench.stop();
  workbench = await start();
  expect(workbench.page.url()).toBe(addressOf('2.0.0'));
  expect(failures().slice(1)).toEqual(['无法取得网页版本信息']);
});

const CHAPTER = '第一章.md';
const CHANGED_ON_DISK = '磁盘文件已更新';

async function openChapter(name = CHAPTER): Promise<void> {
  const { page } = workbench;
  const button = (label: string) => page.getByRole('button', { name: label, exact: true });
  await page.locator('.side-account').waitFor();
  if (await button('展开右侧面板').isVisible()) await button('展开右侧面板').click();
  const show = button('显示文件列表');
  // The list may come by itself before the press.
  if (await show.isVisible()) await show.click({ timeout: 5000 }).catch(() => {});
  await page.locator(`.tree-row[title="${name}"]`).click();
  await page.getByRole('button', { name: /阅读视图$/ }).waitFor();
  if (await button('退出阅读视图').isVisible()) await button('退出阅读视图').click();
  await page.locator('.ProseMirror p').waitFor();
}

const otherWork = () => workbench.page.getByRole('button', { name: '归舟', exact: true });
const composer = () => workbench.page.getByRole('textbox', { name: '任务指令' });

/** Answers which pages the settings name. */
async function chooseAppearance(name: '深色' | '浅色'): Promise<string> {
  await workbench.page.keyboard.press('Control+Comma');
  const dialog = workbench.page.getByRole('dialog', { name: '设置' });
  await dialog.getByRole('radio', { name }).click();
  await dialog.getByRole('tab', { name: '应用更新' }).click();
  const pages = await dialog.locator('.setting-what', { hasText: '界面版本' }).innerText();
  await dialog.getByRole('button', { name: '完成' }).click();
  return pages;
}

const setPet = (enabled: boolean) =>
  workbench.page.evaluate((on) => window.quenda?.setPetEnabled(on), enabled);

/** What the author has chosen and typed, as it stands in the window. */
async function look() {
  const { page } = workbench;
  await openChapter();
  await page.locator('.file-chip', { hasText: CHANGED_ON_DISK }).waitFor();
  return {
    isDark: await page.evaluate(() => document.documentElement.classList.contains('dark')),
    isUnfolded: await otherWork().getAttribute('aria-expanded'),
    message: await composer().innerText(),
    chapter: await page.locator('.ProseMirror').innerText(),
  };
}

let before: Awaited<ReturnType<typeof look>>;

test('an author finds everything again when other pages open', async () => {
  await workbench?.stop();
  rmSync(published(), { recursive: true, force: true });
  workbench = await start('author');
  expect(workbench.page.url()).toMatch(/^file:/);
  const { userData } = workbench;
  await signInByLink(workbench, service.address, (link) => handOver(userData, [link]));
  const file = await workbench.page.evaluate(async (name) => {
    await window.quenda?.createProject({ name: '归舟' });
    const project = await window.quenda?.createProject({ name: '雾渡' });
    if (!project) throw new Error('no bridge');
    await window.quenda?.writeFile(project.id, name, '雾。');
    await window.quenda?.createConversation(project.id, { title: '开篇' });
    return `${project.folderPath}/${name}`;
  }, CHAPTER);
  await workbench.page.reload();
  await openChapter();
  await workbench.page.locator('.ProseMirror p').click();
  await workbench.page.keyboard.press('End');
  await workbench.page.keyboard.insertText('他说。');
  // Now the words wait until their author has settled which text counts.
  writeFileSync(file, '雾浓。');
  await composer().fill('写到渡口');
  await otherWork().click();
  expect(await chooseAppearance('深色')).toContain('内置页面');
  before = await look();
  expect(before).toEqual({
    isDark: true,
    isUnfolded: 'false',
    message: '写到渡口',
    chapter: '雾。他说。',
  });

  await publish('3.0.0');
  await workbench.stop();
  workbench = await start('author');
  expect(workbench.page.url()).toBe(addressOf('3.0.0'));
  expect(await look()).toEqual(before);
});

test('and again when the first ones return, with what has changed meanwhile', async () => {
  await composer().fill('写过渡口');
  await setPet(true);
  const pet = await until('the pet', () =>
    workbench.page
      .context()
      .pages()
      .find((page) => page.url().endsWith('/pet.html')),
  );
  await pet.locator('html.dark').waitFor({ state: 'attached' });
  expect(await chooseAppearance('浅色')).toContain('3.0.0');
  await pet.locator('html:not(.dark)').waitFor({ state: 'attached' });
  await setPet(false);

  rmSync(published(), { recursive: true });
  rmSync(join(folder, 'author', 'page-releases'), { recursive: true });
  await workbench.stop();
  workbench = await start('author');
  expect(workbench.page.url()).toMatch(/^file:/);
  expect(await look()).toEqual({ ...before, isDark: false, message: '写过渡口' });
});

test('pictures that a text names on other machines are asked of the web, and never as files', async () => {
  const { page } = workbench;
  const asked = new Set<string>();
  page.on('request', (request) => asked.add(request.url()));
  await page.evaluate(async () => {
    const projects = (await window.quenda?.listProjects()) ?? [];
    const { id = '' } = projects.find(({ name }) => name === '雾渡') ?? {};
    const text = '![](//nas.example/a.png)\n\n雾 ![](file://nas.example/b.png)';
    await window.quenda?.writeFile(id, '图.md', text);
  });
  await page.reload();
  await openChapter('图.md');
  await page.locator('.ProseMirror img[src$="b.png"]').waitFor({ state: 'attached' });
  await page.locator('.ProseMirror').press('Control+A');
  await page.locator('.ProseMirror').press('Control+C');
  const elsewhere = [...asked].filter((url) => url.includes('nas.example')).sort();
  expect(elsewhere).toEqual(['https://nas.example/a.png', 'https://nas.example/b.png']);
});
