import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { quendaTable } from '../bridge/channels';
import { Browser } from '../host/desktop/chromium/browser';
import { runStart, startWorkbench, until, type Workbench } from './workbench';

const OBJECTS = ['quenda', 'dorvane', 'inkloomShell', 'inkloomAccountHost'];

const devLog = (userData: string): { message: string; data?: Record<string, unknown> }[] => {
  const folder = join(userData, 'logs', 'dev-debug');
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .flatMap((file) => readFileSync(join(folder, file), 'utf8').trim().split('\n'))
    .map((line) => JSON.parse(line));
};

const permission = (page: Page, name: string) =>
  page.evaluate(
    async (asked) => (await navigator.permissions.query({ name: asked as PermissionName })).state,
    name,
  );

describe('a running workbench', () => {
  let workbench: Workbench;
  let outside: Server;
  let outsideAddress: string;

  beforeAll(async () => {
    outside = createServer((request, response) => {
      const isRedirect = request.url === '/back';
      response.writeHead(isRedirect ? 302 : 200, {
        'Content-Type': 'text/html',
        ...(isRedirect ? { Location: 'inkloom://auth/callback?code=redirected' } : {}),
      });
      response.end('<title>outside</title>');
    });
    await new Promise<void>((resolve) => outside.listen(0, '127.0.0.1', resolve));
    outsideAddress = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
    // As on a machine that was never told a language.
    workbench = await startWorkbench({ env: { LC_ALL: 'C' } });
  });
  afterAll(async () => {
    await workbench?.stop();
    outside?.close();
  });

  test('its page has the bridge, and the host has heard that it is ready', async () => {
    const { page, userData } = workbench;
    const seen = await page.evaluate((objects) => {
      const globals = window as unknown as Record<string, unknown>;
      return {
        objects: objects.filter((name) => typeof globals[name] === 'object'),
        apiVersion: window.quenda?.apiVersion,
        bridgeVersion: window.inkloomShell?.info?.bridgeVersion,
        methods: Object.keys(window.quenda ?? {}),
      };
    }, OBJECTS);
    expect(seen).toMatchObject({ objects: OBJECTS, apiVersion: 1, bridgeVersion: 1 });
    expect(seen.methods).toEqual(expect.arrayContaining(Object.keys(quendaTable)));
    await until(
      'the ready call',
      () => devLog(userData).some((entry) => entry.message === 'page.ready') || undefined,
    );
  });

  test('a page that has lost its host says so, and shows no sample', async () => {
    const lost = await workbench.page.context().newPage();
    await lost.goto(workbench.page.url());
    await lost.getByText('没有连接到工作台').waitFor();
    expect(await lost.locator('#root').innerText()).toBe('');
    await lost.close();
  });

  test('a service that dies is there again, where the pages look for it', async () => {
    const { page, process: command } = workbench;
    const service = () =>
      `${spawnSync('ps', ['-A', '-o', 'pid=,ppid=,args=']).stdout}`
        .split('\n')
        .filter((line) => line.includes('service/main.mjs'))
        .map((line) => line.trim().split(/\s+/).map(Number))
        .find(([, parent]) => parent === command.pid)?.[0];
    const first = await until('the service', service);
    process.kill(first, 'SIGKILL');
    await until('the next service', () =>
      page.evaluate(() =>
        fetch(`${window.quenda?.siteBaseUrl}/api/app-config`).then(
          ({ ok }) => ok || undefined,
          () => undefined,
        ),
      ),
    );
    expect(service()).not.toBe(first);
  });

  test('calls reach the host; what cannot be had here says so', async () => {
    const { page } = workbench;
    expect(await page.evaluate(() => window.quenda?.getAppConfig())).toMatchObject({ values: {} });
    const refusals = await page.evaluate(async () => {
      const message = (error: Error) => error.message;
      return [
        await window.quenda?.checkAppUpdate().catch(message),
        await window.quenda?.setWindowTitleBarTheme('auto' as 'dark').catch(message),
      ];
    });
    expect(refusals).toEqual([
      expect.stringMatching(/^Error invoking remote method '\S+': Error: 当前环境不支持自动更新/),
      expect.stringMatching(/TypeError: Window appearance mode is invalid\.$/),
    ]);
  });

  test('a frame inside the page has no way to the host', async () => {
    const { page } = workbench;
    const seen = await page.evaluate(async (objects) => {
      const frame = document.createElement('iframe');
      frame.srcdoc = '<p>预览</p>';
      document.body.append(frame);
      await new Promise((resolve) => frame.addEventListener('load', resolve));
      const inside = frame.contentWindow as unknown as Record<string, unknown>;
      const names = Object.getOwnPropertyNames(inside).filter((name) => name.startsWith('_'));
      frame.remove();
      return [...objects.filter((name) => name in inside), ...names];
    }, OBJECTS);
    expect(seen).toEqual([]);
  });

  /** The page that the system's browser shows at an address with this end. */
  async function outsidePage(end: string): Promise<Page> {
    const found = await until('the outside page', () =>
      workbench.browser
        .contexts()[0]
        ?.pages()
        .find((candidate) => candidate.url().endsWith(end)),
    );
    await found.waitForLoadState();
    // Only one a second opens.
    await found.waitForTimeout(1000);
    return found;
  }

  test('a link to another site opens outside, without the bridge; the window stays', async () => {
    const { page } = workbench;
    const address = page.url();
    for (const target of ['_self', '_blank']) {
      await page.evaluate(
        ([href, where]) => {
          const link = Object.assign(document.createElement('a'), { href, target: where });
          document.body.append(link);
          link.click();
          link.remove();
        },
        [`${outsideAddress}/${target}`, target] as const,
      );
      const other = await outsidePage(target);
      expect(
        await other.evaluate((objects) => objects.filter((name) => name in window), OBJECTS),
      ).toEqual([]);
      await other.close();
    }
    expect(page.url()).toBe(address);
    expect(await page.evaluate(() => window.quenda?.apiVersion)).toBe(1);
  });

  test('so does a link in a page that the author looks at', async () => {
    const { page } = workbench;
    await page.evaluate((href) => {
      const frame = document.createElement('iframe');
      frame.sandbox.add('allow-popups', 'allow-scripts');
      frame.srcdoc = `<a href="${href}" target="_blank">来源</a>`;
      frame.id = 'preview';
      frame.style.cssText = 'position: fixed; top: 0; z-index: 9999';
      document.body.append(frame);
    }, `${outsideAddress}/preview`);
    await page.frameLocator('#preview').getByText('来源').click();
    await (await outsidePage('/preview')).close();
    await page.evaluate(() => document.getElementById('preview')?.remove());
  });

  test('our own pages may use the microphone and no camera; others have to ask', async () => {
    const { page } = workbench;
    expect(await permission(page, 'microphone')).toBe('granted');
    expect(await permission(page, 'camera')).toBe('denied');
    expect(await permission(page, 'geolocation')).toBe('denied');
    await page.evaluate((href) => window.open(href), `${outsideAddress}/listen`);
    const other = await outsidePage('/listen');
    expect(await permission(other, 'microphone')).toBe('prompt');
    await other.close();
  });

  test('no picture that a document names can end the workbench', async () => {
    const { page } = workbench;
    await page.evaluate(
      async (addresses) => {
        for (const src of addresses) {
          const picture = Object.assign(new Image(), { src });
          await new Promise((resolve) => picture.addEventListener('error', resolve));
        }
      },
      ['进度100%.png', `${'长'.repeat(300)}.png`, 'https://host.inkloom.invalid/'],
    );
    expect(await page.evaluate(() => window.quenda?.getAppConfig())).toMatchObject({ values: {} });
    expect(workbench.output()).not.toContain('Error');
  });

  test('the reload key asks the page, which reloads and finds its host again', async () => {
    const { page } = workbench;
    await page.evaluate(() => {
      (window as { before?: boolean }).before = true;
    });
    page.once('dialog', (question) => question.accept());
    await page.keyboard.press('F5');
    await page.waitForFunction(() => !('before' in window) && !document.getElementById('boot'));
    expect(await page.evaluate(() => window.inkloomShell?.info?.bridgeVersion)).toBe(1);
  });

  test('a dropped file has its path', async () => {
    const { page, userData } = workbench;
    const path = join(userData, '第一章.md');
    writeFileSync(path, '雾');
    const session = await page.context().newCDPSession(page);
    await page.evaluate(() => {
      document.addEventListener('dragover', (event) => event.preventDefault());
      document.addEventListener('drop', (event) => {
        event.preventDefault();
        const [file] = event.dataTransfer?.files ?? [];
        document.title = file ? (window.quenda?.getDroppedFilePath(file) ?? '') : '';
      });
    });
    const data = { items: [], files: [path], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
    }
    await page.waitForFunction((expected) => document.title === expected, path);
  });

  test('a second start hands its link over, and one from the browser arrives as well', async () => {
    const { page, userData } = workbench;
    await page.evaluate(() => {
      const links: string[] = [];
      Object.assign(window, { links });
      window.inkloomAccountHost?.onAccountCallback((link) => links.push(link));
      return window.inkloomAccountHost?.accountReady();
    });
    const arrived = (link: string) =>
      page.waitForFunction(
        (expected) => (window as unknown as { links: string[] }).links.includes(expected),
        link,
      );

    const second = runStart({ userData, args: ['inkloom://auth/callback?code=x'] });
    expect(await second.exited).toBe(0);
    expect(second.output()).not.toContain('正在');
    await arrived('inkloom://auth/callback?code=x');

    await page.evaluate((href) => window.open(href), `${outsideAddress}/back`);
    await arrived('inkloom://auth/callback?code=redirected');
  });
});

test('a page that opens a window goes on, and nobody is asked for what would stand in it', async () => {
  const asked: string[] = [];
  const site = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.end();
  });
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  const profile = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
  const program = process.env.INKLOOM_BROWSER ?? '';
  // No other tool may be connected: it would wake the page.
  const browser = new Browser({ program, profile, headless: true, background: '#000', args: [] });
  const { session } = await browser.openPage({ hidden: false });
  const run = (expression: string) =>
    session.send('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true });
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  await session.send('Page.navigate', { url });
  await expect.poll(async () => (await run('origin')).result.value).toBe(url);
  for (let windows = 0; windows < 10; windows += 1) {
    await run("void open('/window')");
    await run('new Promise((done) => setTimeout(done))');
  }
  await browser.close();
  site.close();
  expect(asked).not.toContain('/window');
  rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
});

test('a workbench that was killed leaves its place to the next one', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
  const first = await startWorkbench({ userData });
  const host = devLog(userData).map((entry) => (entry as unknown as { pid: number }).pid)[0];
  process.kill(host as number, 'SIGKILL');
  await first.stop();
  const second = await startWorkbench({ userData });
  expect(await second.page.evaluate(() => window.quenda?.apiVersion)).toBe(1);
  await second.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

test('what was typed a moment before the window closes stands in its file', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
  const { page, stop } = await startWorkbench({ userData });
  const { folderPath } = await page.evaluate(async () => {
    const host = window.quenda as NonNullable<typeof window.quenda>;
    const project = await host.createProject({ name: '雾渡' });
    const draft = { kind: 'document', name: '开头.md', startedFrom: '', text: '雾起。' } as const;
    window.addEventListener('pagehide', () => void host.keepDraft(project.id, draft));
    return project;
  });
  await stop();
  expect(readFileSync(join(folderPath, '开头.md'), 'utf8')).toBe('雾起。');
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

test('an installed workbench shows its own page files', async () => {
  const workbench = await startWorkbench({
    env: { INKLOOM_PACKAGED: '1', INKLOOM_DESKTOP_UI_URL: 'local' },
  });
  const seen = await workbench.page.evaluate(() => ({
    address: location.protocol,
    version: window.inkloomShell?.info?.bridgeVersion,
    font: [...document.fonts].some((font) => font.status === 'loaded'),
  }));
  expect(seen).toEqual({ address: 'file:', version: 1, font: true });
  const inFrame = await workbench.page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = 'file:///etc/passwd';
    document.body.append(frame);
    await new Promise((done) => setTimeout(done, 1000));
    return frame.contentDocument?.body.textContent ?? '';
  });
  expect(inFrame).not.toContain('root:');
  await workbench.stop();
});
