import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { gather } from '../scripts/gather.mjs';
import { publicText } from '../scripts/releaseKeys.mjs';
import { startService } from '../scripts/service.mjs';
import { signRelease } from '../scripts/signRelease';
import { DESKTOP_UI_URL } from '../shared/addresses';
import { startWorkbench, type Workbench } from './workbench';

const { privateKey } = generateKeyPairSync('ed25519');
let folder: string;
let service: Awaited<ReturnType<typeof startService>>;
let workbench: Workbench;

const published = (...path: string[]) => join(folder, 'service', 'desktop', ...path);
const publish = (version: string) => signRelease(process.cwd(), published(), version, privateKey);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-signed-'));
  service = await startService(process.cwd(), join(folder, 'service'));
  await gather(process.cwd(), join(folder, 'program'), { releaseKeys: [publicText(privateKey)] });
  await publish('1.0.0');
});
afterAll(async () => {
  await workbench?.stop();
  service?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

const start = () =>
  startWorkbench({
    entry: join(folder, 'program', 'app', 'out', 'host', 'index.mjs'),
    userData: join(folder, 'data'),
    env: { INKLOOM_PACKAGED: '1', INKLOOM_ACCOUNT_BASE_URL: service.address },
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
