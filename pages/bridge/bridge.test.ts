import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { isCloudId } from '../../shared/isCloudId';
import { parseCloudId, projectCapabilities } from '../cloud/cloudIds';
import { appConfigFrom } from './appConfig';
import { bridge } from './bridge';
import { type PageAccountClient, provideAccountClient } from './targets';

const CLOUD = 'cloud:u1:p1';

/** A host that answers with the name of what was called. */
const host = (...methods: readonly string[]) =>
  Object.fromEntries(methods.map((method) => [method, vi.fn(async () => method)]));

const openIn = (objects: Readonly<Record<string, unknown>>) =>
  vi.stubGlobal('window', { ...objects, localStorage: undefined });

beforeEach(() => openIn({}));
afterEach(() => vi.unstubAllGlobals());

describe('who serves a call', () => {
  test('the host, also one that comes later; the older object where there is no newer', async () => {
    openIn({ dorvane: host('listFiles') });
    expect(await bridge.listFiles('book')).toBe('listFiles');
    openIn({ quenda: host('readFile') });
    expect(await bridge.readFile('book', 'a.md')).toBe('readFile');
  });

  test('a host that knows no news of a file yet gives the file itself, never the sample', async () => {
    openIn({ quenda: host('readFile') });
    expect(await bridge.awaitFileNews('book', 'a.md', 'known')).toMatchObject({ file: 'readFile' });
  });

  test('the cloud, for everything with a cloud id; what it lacks never reaches the host', async () => {
    const quenda = host('writeFile', 'getUserPreference', 'getRunUsage');
    openIn({ quenda });
    await expect(bridge.writeFile(CLOUD, 'a.md', '')).rejects.toThrow('云项目不支持此本机操作');
    expect(quenda.writeFile).not.toHaveBeenCalled();
    expect(await bridge.getUserPreference('a')).toBe('getUserPreference');
    expect(await bridge.getRunUsage([CLOUD])).toEqual({});
    expect(quenda.getRunUsage).not.toHaveBeenCalled();
  });

  test('the account client, where the host lets the page hold the account', async () => {
    const quenda = host('getCreditBalance', 'startDesktopAuthLogin', 'listFiles');
    const client = host('getCreditBalance', 'startDesktopAuthLogin', 'getFeatureUpdates');
    provideAccountClient(client as unknown as PageAccountClient);
    openIn({ quenda });
    expect(await bridge.startDesktopAuthLogin('wechat')).toMatchObject({ status: 'error' });
    expect(await bridge.getFeatureUpdates()).toEqual([]);
    openIn({ quenda, inkloomAccountHost: {} });
    await bridge.getCreditBalance();
    await bridge.startDesktopAuthLogin('wechat');
    expect(client.getCreditBalance).toHaveBeenCalled();
    expect(client.startDesktopAuthLogin).toHaveBeenCalledWith('wechat');
    expect(quenda.startDesktopAuthLogin).not.toHaveBeenCalled();
    expect(await bridge.listFiles('book')).toBe('listFiles');
  });
});

describe('without a host', () => {
  test('the sample work can be changed, and what needs a machine says so', async () => {
    const [project] = await bridge.listProjects();
    if (!project) throw new Error('There is no sample work.');
    expect(await bridge.renameProject(project.id, '  ')).toMatchObject({ name: project.name });
    const first = await bridge.createConversation(project.id, { title: '开篇' });
    await bridge.createConversation(project.id);
    await bridge.deleteConversationBatch(project.id, [first.id, first.id]);
    expect(await bridge.listConversations(project.id)).toMatchObject([{ title: '新对话' }]);
    await expect(bridge.getDataDirectory()).rejects.toThrow('浏览器预览模式');
    expect(await bridge.getAiChatModels()).toBeNull();
  });

  test('nobody is left without an expert', async () => {
    openIn({ quenda: { listExperts: async () => [] } });
    expect(await bridge.listExperts()).toMatchObject([{ id: 'expert-writer' }]);
  });
});

test('a picture that is too large is refused before it is read', async () => {
  openIn({ quenda: host('stageImageAttachment') });
  const image = (size: number) => {
    const read = vi.fn(async () => new ArrayBuffer(0));
    return {
      read,
      file: { size, name: '渡口.png', type: '', arrayBuffer: read } as unknown as File,
    };
  };
  const [fits, tooLarge] = [image(26_214_400), image(26_214_401)];
  await bridge.stageImageAttachment('book', fits.file);
  expect(fits.read).toHaveBeenCalled();
  await expect(bridge.stageImageAttachment('book', tooLarge.file)).rejects.toThrow('25 MB');
  expect(tooLarge.read).not.toHaveBeenCalled();
});

test('ids of the cloud', () => {
  expect(parseCloudId(CLOUD)).toEqual({ owner: 'u1', id: 'p1' });
  for (const id of ['cloud::p1', 'cloud:u1', 'cloud:u1:goal:r1', 'book']) {
    expect(() => parseCloudId(id)).toThrow('云端标识无效');
  }
  expect([isCloudId('my-book'), projectCapabilities('my-book').editFiles]).toEqual([false, true]);
  expect(projectCapabilities(CLOUD).editFiles).toBe(false);
});

test('the configuration keeps plain values and addresses that a browser may open', () => {
  const config = appConfigFrom({
    values: { a: 1, b: [2], feedback_url: 'javascript:alert(1)' },
    tutorialUrl: ' https://a.cn/x ',
  });
  expect(config.values).toEqual({ a: 1, feedback_url: 'javascript:alert(1)' });
  expect(config.feedbackUrl).toMatch(/^https:\/\/account\./);
  expect(config.tutorialUrl).toBe('https://a.cn/x');
  expect(appConfigFrom({ values: ['a'] }).values).toEqual({});
});
