import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  symlink,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { workIn } from '../../../e2e/sampleWorks';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { ProjectRecord } from '../../../shared/records/project';
import { type BusinessToolsInput, createBusinessCodexTools } from './codexBusinessTools';

const asked: { url?: string; headers: IncomingHttpHeaders; body: unknown }[] = [];
let answer: { status?: number; body: unknown };
const relay = createServer(async (request, response) => {
  asked.push({ url: request.url, headers: request.headers, body: await json(request) });
  response.writeHead(answer.status ?? 200).end(JSON.stringify(answer.body));
});

let folder: string;
let project: ProjectRecord;
let baseUrl: string;
beforeAll(async () => {
  await new Promise<void>((ready) => relay.listen(0, '127.0.0.1', ready));
  baseUrl = `http://127.0.0.1:${(relay.address() as AddressInfo).port}/v1`;
  folder = await mkdtemp(join(tmpdir(), 'inkloom-tools-'));
  project = workIn(join(folder, '雾渡'));
  await mkdir(project.folderPath);
});
beforeEach(() => {
  asked.length = 0;
});
afterAll(async () => {
  relay.closeAllConnections();
  relay.close();
  await rm(folder, { recursive: true, force: true });
});

const writer = (model: string, systemPrompt = '') => ({ model, systemPrompt });
const images = { enabled: true, available: true, model: 'painter' };
const offer = ({ access, ...more }: Partial<BusinessToolsInput> = {}) =>
  createBusinessCodexTools({
    access: { baseUrl, token: 'local', ...access },
    input: { imageGenerationEnabled: true, references: [] },
    project,
    signal: new AbortController().signal,
    onImages: () => {},
    ...more,
  });
const names = (turn?: Partial<BusinessToolsInput>) => offer(turn).map(({ name }) => name);
const call = async (name: string, args: JsonRecord, turn?: Partial<BusinessToolsInput>) =>
  offer(turn)
    .find((tool) => tool.name === name)
    ?.call(args);

const managed = {
  access: {
    baseUrl: '',
    token: '',
    writingTools: { body: writer('w1'), setting: writer('w2', '按设定写') },
    imageGeneration: images,
  },
};
const withWriting = () => ({ access: { ...managed.access, baseUrl, token: 'local' } });

test('a turn offers what its grant and its run make possible', () => {
  const everywhere = ['web_search', 'web_fetch', 'detect', 'jev'];
  const handler = async () => {};
  expect(names()).toEqual(everywhere);
  expect(names({ ...managed, managedTools: false })).toEqual(everywhere);
  expect(
    names({
      ...managed,
      ask: handler,
      subagent: handler,
      siteRead: handler,
      site: handler,
      goal: handler,
    }),
  ).toEqual([
    ...everywhere,
    'inkloom-write-setting',
    'inkloom-write-body',
    'inkloom_ask_user',
    'quenda_subagent_run',
    'inkloom_project_site_read',
    'inkloom_project_site_update',
    'inkloom_goal_create',
    'image_generate',
  ]);
  const noImages = { imageGenerationEnabled: false, references: [] };
  expect(names({ ...managed, input: noImages })).not.toContain('image_generate');
});

test('a search goes to the service as an operation of its own', async () => {
  answer = { body: { results: [] } };
  expect(await call('web_search', { query: ' 唐代渡口 ', count: 3 })).toEqual({ results: [] });
  await call('detect', { text: '正文' });
  expect(asked).toMatchObject([
    {
      url: '/v1/search',
      headers: { authorization: 'Bearer local' },
      body: { query: '唐代渡口', count: 3 },
    },
    { url: '/v1/detect', body: { text: '正文', segment: true } },
  ]);
  const operations = asked.map(({ headers }) => headers['x-inkloom-operation-id']);
  expect(new Set(operations).size).toBe(2);
});

test.each<[unknown, string]>([
  [{ error: '算力不足' }, '算力不足'],
  [{ error: { message: '请稍后' } }, '请稍后'],
  [{}, '业务工具请求失败（429）'],
])('a refusal of %j reaches the agent', async (body, message) => {
  answer = { status: 429, body };
  await expect(call('web_search', { query: '雾' })).rejects.toThrow(message);
});

test.each([' ', 'x'.repeat(129), undefined])('a query of %j is refused', async (query) => {
  await expect(call('web_search', { query })).rejects.toThrow(
    'query 必须为非空文本，最多 128 字符',
  );
});

test.each<[string, JsonRecord, string, string]>([
  [
    'inkloom-write-setting',
    { protocolVersion: 2, mode: 'character', context: '周浔' },
    '按设定写',
    '写人物卡与索引\n\n参考上下文：\n周浔',
  ],
  [
    'inkloom-write-setting',
    { protocolVersion: 2, context: '周浔', constraints: '三百字' },
    '按设定写',
    '按设定写\n\n参考上下文：\n周浔\n\n约束：\n三百字',
  ],
  [
    'inkloom-write-body',
    { brief: ' 第一章 ', constraints: { words: 2000 } },
    '你是中文网文作者',
    '第一章\n\n约束：\n{"words":2000}',
  ],
])('%s tells its model %j', async (name, args, system, user) => {
  answer = { body: { choices: [{ message: { content: '渡口起雾。' } }] } };
  expect(await call(name, args, withWriting())).toBe('渡口起雾。');
  expect(asked[0]?.body).toMatchObject({
    stream: false,
    messages: [
      { role: 'system', content: expect.stringContaining(system) },
      { role: 'user', content: user },
    ],
  });
});

test.each(['length', 'content_filter'])(
  'a chapter that ends for %s is no whole one',
  async (end) => {
    answer = { body: { choices: [{ message: { content: '渡口起' }, finish_reason: end }] } };
    const chapter = await call('inkloom-write-body', { brief: '写' }, withWriting());
    expect(chapter).toMatch(/^渡口起\n\n（写作模型没有写完/);
  },
);

test.each<[JsonRecord, string]>([
  [{ protocolVersion: 2, brief: '写', context: ' ' }, 'context 必填：按段标题装材料后再调用'],
  [{}, 'brief 必须为非空文本，最多 100000 字符'],
  [{ brief: '写' }, '写作模型未返回正文'],
])('writing with %j fails', async (args, message) => {
  answer = { body: { choices: [] } };
  await expect(call('inkloom-write-body', args, withWriting())).rejects.toThrow(message);
});

const drawn = (...urls: string[]) => ({
  choices: [{ message: { images: urls.map((url) => ({ image_url: { url } })) } }],
});
const dataUrl = (type: string, text: string) =>
  `data:image/${type};base64,${Buffer.from(text).toString('base64')}`;

test('pictures land in the project, drawn after references from it and from the message', async () => {
  const attachment = join(folder, '封面.JPG');
  await writeFile(attachment, 'a');
  await writeFile(join(project.folderPath, '渡口.png'), 'b');
  answer = { body: drawn(dataUrl('png', '一'), dataUrl('jpeg', '二')) };
  const onImages = vi.fn();
  const references = [{ kind: 'image' as const, label: '封面', path: attachment }];
  const result = await call(
    'image_generate',
    { prompt: '雾中渡口', referencePaths: ['渡口.png', attachment], aspectRatio: '3:4' },
    { ...withWriting(), input: { imageGenerationEnabled: true, references }, onImages },
  );
  expect(asked[0]?.body).toMatchObject({
    model: 'painter',
    messages: [
      {
        content: [
          { type: 'text', text: '雾中渡口' },
          { image_url: { url: dataUrl('png', 'b') } },
          { image_url: { url: dataUrl('jpeg', 'a') } },
        ],
      },
    ],
    image_config: { image_size: '2K', aspect_ratio: '3:4' },
  });
  const { files } = result as { files: { path: string; name: string }[] };
  expect(onImages).toHaveBeenCalledExactlyOnceWith(files);
  expect(files.map(({ path }) => path.replace(/[0-9a-f-]{36}/, '…'))).toEqual([
    '成品/图片/….png',
    '成品/图片/….jpg',
  ]);
  expect(await readFile(join(project.folderPath, files[1]?.path ?? ''), 'utf8')).toBe('二');
});

test.each<[string, JsonRecord, unknown]>([
  ['参考图过多', { referencePaths: Array(9).fill('a.png') }, {}],
  ['参考图路径无效', { referencePaths: [1] }, {}],
  ['参考图不属于当前项目或附件', { referencePaths: ['../secret.png'] }, {}],
  ['参考图不属于当前项目或附件', { referencePaths: ['link.png'] }, {}],
  ['不支持的参考图格式', { referencePaths: ['a.gif'] }, {}],
  ['参考图过大', { referencePaths: ['large.png'] }, {}],
  ['图片服务未返回图片', {}, drawn()],
  ['图片服务返回了不受支持的图片格式', {}, drawn('https://x/y.png')],
  ['图片服务返回了不受支持的图片格式', {}, drawn('data:image/png;base64,"')],
])('drawing fails with %s', async (message, args, body) => {
  await writeFile(join(folder, 'secret.png'), '');
  await writeFile(join(project.folderPath, 'a.gif'), '');
  await writeFile(join(project.folderPath, 'large.png'), '');
  await truncate(join(project.folderPath, 'large.png'), 20 * 1024 * 1024 + 1);
  await symlink(join(folder, 'secret.png'), join(project.folderPath, 'link.png')).catch(() => {});
  answer = { body };
  const drawing = call('image_generate', { prompt: '画', ...args }, withWriting());
  await expect(drawing).rejects.toThrow(message);
});

test('a link does not lead pictures out of the project', async () => {
  const outside = join(folder, 'outside');
  await mkdir(outside);
  const linked = { ...project, folderPath: join(folder, 'linked') };
  await mkdir(linked.folderPath);
  await symlink(outside, join(linked.folderPath, '成品'));
  const drawing = call('image_generate', { prompt: '画' }, { ...withWriting(), project: linked });
  await expect(drawing).rejects.toThrow('图片目录不能指向项目外部');
  expect(await readdir(outside)).toEqual([]);
});
