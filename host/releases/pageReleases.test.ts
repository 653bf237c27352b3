import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { joinManifest, textToSign } from '../../shared/signedManifest';
import { digestOf } from './keptFiles';
import { createPageReleases } from './pageReleases';

const DIRECTORY = 'https://pages.example/desktop/';
const maker = generateKeyPairSync('ed25519');
const stranger = generateKeyPairSync('ed25519');
const publicKeyOf = ({ publicKey }: typeof maker) =>
  publicKey.export({ format: 'der', type: 'spki' }).toString('base64');

type Answer = string | ((response: ServerResponse) => void);
let site: Map<string, Answer>;
let asked: string[];
const server = createServer((request, response) => {
  asked.push(request.url ?? '');
  const answer = site.get(request.url ?? '');
  if (typeof answer === 'function') answer(response);
  else response.writeHead(answer === undefined ? 404 : 200).end(answer);
});
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

const root = mkdtempSync(join(tmpdir(), 'inkloom-releases-'));
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(root, 'program-'));
  site = new Map();
  asked = [];
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
  rmSync(root, { recursive: true, force: true });
});

/** Puts a release on the site; its first page holds its version. */
function publish(
  version: string,
  { day = Number(version), key = maker.privateKey, contract = 'ours' } = {},
): void {
  const files = { 'index.html': `page ${version}`, 'assets/font.js': 'the same in all' };
  const signed = textToSign({
    version,
    bridgeMin: 1,
    bridgeMax: 1,
    capabilities: [],
    contract,
    entry: `releases/${version}/index.html`,
    publishedAt: new Date(Date.UTC(2026, 0, day)).toISOString(),
    files: Object.fromEntries(
      Object.entries(files).map(([path, text]) => [path, digestOf(Buffer.from(text))]),
    ),
  });
  const signature = sign(null, Buffer.from(signed), key).toString('base64');
  site.set('/manifest.json', joinManifest(signed, signature));
  for (const [path, text] of Object.entries(files)) site.set(`/releases/${version}/${path}`, text);
}

/** What a start of the program finds, and why it finds nothing better. The first release runs. */
async function start({ patienceMs = 60_000, builtOn = 0 } = {}) {
  const failures: string[] = [];
  const releases = createPageReleases({
    directory: DIRECTORY,
    keys: [publicKeyOf(generateKeyPairSync('ed25519')), publicKeyOf(maker)],
    contract: 'ours',
    builtAt: Date.UTC(2026, 0, builtOn),
    folder,
    fetch: (request, options) => fetch(String(request).replace(DIRECTORY, address), options),
    tellFailure: (error) => failures.push((error as Error).message),
    patienceMs,
  });
  const { value: release } = await releases.find().next();
  if (release) await releases.noteStarted(release);
  const page = release && (await releases.readFile(release.files.get('index.html') ?? ''));
  return { page: page?.toString(), failures };
}

const never = () => {};

test.each<[string, string, () => void]>([
  [
    'a changed byte',
    '网页文件「index.html」与发布清单不符',
    () => site.set('/releases/3/index.html', 'page 4'),
  ],
  [
    'a huge file',
    '网页文件「index.html」过大',
    () => site.set('/releases/3/index.html', 'x'.repeat(33 * 1024 * 1024)),
  ],
  ['a missing file', '无法取得网页文件「index.html」', () => site.delete('/releases/3/index.html')],
  ['an older release', '网页发布比已有的页面旧', () => publish('1')],
  ['pages for another host', '网页版本与客户端不兼容', () => publish('3', { contract: 'another' })],
  ['a wrong key', '网页发布签名无效', () => publish('3', { key: stranger.privateKey })],
  [
    'a changed manifest',
    '网页发布签名无效',
    () => site.set('/manifest.json', String(site.get('/manifest.json')).replace('"3"', '"4"')),
  ],
  [
    'a redirect',
    'fetch failed',
    () => {
      site.set('/elsewhere', site.get('/manifest.json') ?? '');
      site.set('/manifest.json', (answer) =>
        answer.writeHead(302, { Location: '/elsewhere' }).end(),
      );
    },
  ],
  ['a silent server', '网页未能及时下载', () => site.set('/manifest.json', never)],
  ['a slow file', '网页未能及时下载', () => site.set('/releases/3/index.html', never)],
  [
    'a manifest without end',
    '网页版本信息过大',
    () => site.set('/manifest.json', ' '.repeat(262_145)),
  ],
  ['no network', '无法取得网页版本信息', () => site.clear()],
])('%s ends at the last release that ran, or at the local pages', async (_what, reason, spoil) => {
  const isSlow = reason === '网页未能及时下载';
  const patienceMs = isSlow ? 300 : 60_000;
  publish('2');
  expect(await start()).toEqual({ page: 'page 2', failures: [] });
  publish('3');
  spoil();
  expect(await start({ patienceMs })).toEqual({ page: 'page 2', failures: [reason] });
  rmSync(folder, { recursive: true });
  const fresh = await start({ patienceMs, builtOn: 2 });
  expect(fresh).toEqual({ page: undefined, failures: [reason] });
});

test('a download that takes too long goes on and serves the next start', async () => {
  publish('2');
  // Its patience ends in the middle of the download, however long the way there takes.
  const patience = new AbortController();
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(patience.signal);
  let finish = () => {};
  site.set('/releases/2/index.html', (answer) => {
    finish = () => answer.end('page 2');
    patience.abort();
  });
  expect(await start()).toEqual({ page: undefined, failures: ['网页未能及时下载'] });
  timeout.mockRestore();
  finish();
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('fetched.json'));
  site.clear();
  expect((await start()).page).toBe('page 2');
});

test('what lies on the disk is checked at each start, and only what is missing is fetched', async () => {
  publish('2');
  await start();
  const page = join(folder, 'files', digestOf(Buffer.from('page 2')));
  writeFileSync(page, 'page !');
  asked = [];
  expect(await start()).toEqual({ page: 'page 2', failures: [] });
  expect(asked).toEqual(['/manifest.json', '/releases/2/index.html']);

  publish('3');
  asked = [];
  await start();
  expect(asked).toEqual(['/manifest.json', '/releases/3/index.html']);
  expect(readdirSync(join(folder, 'files'))).toHaveLength(2);

  writeFileSync(join(folder, 'files', digestOf(Buffer.from('page 3'))), 'page !');
  site.clear();
  const { page: none, failures } = await start();
  expect(none).toBeUndefined();
  expect(failures).toContain('保存的网页文件不完整');
});

test('pages that came with the program later than a release take its place', async () => {
  publish('2');
  await start();
  const failures = ['网页发布比已有的页面旧'];
  expect(await start({ builtOn: 3 })).toEqual({ page: undefined, failures });
});
