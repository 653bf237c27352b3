import { randomBytes } from 'node:crypto';
import {
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { workIn } from '../../e2e/sampleWorks';
import type { ProjectRecord } from '../../shared/records/project';
import type { RunReference } from '../../shared/records/run';
import { draftHandlers } from '../projects/drafts';
import { createProject } from '../projects/newProject';
import { projectStateRoot } from '../projects/stateRoots';
import { generatedImageFiles } from './generatedImages';
import {
  imagePathsFromReferences,
  prepareImageReferences,
  stageImageAttachment,
} from './imageAttachments';

let folder: string;
let project: ProjectRecord;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-images-'));
  project = workIn(join(folder, '雾渡'));
  await mkdir(project.folderPath);
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/** Noise, which no format can make small. */
const noise = (width: number, height: number) =>
  sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: '#0000' } });

let lastFile = 0;
const save = async (bytes: Uint8Array | string): Promise<string> => {
  const path = join(folder, `${++lastFile}.bin`);
  await writeFile(path, bytes);
  return path;
};
const attached = (path: string | undefined, label = '图'): RunReference => ({
  kind: 'image',
  label,
  path,
});
const prepare = async (...references: RunReference[]) =>
  prepareImageReferences(references, project, 'c1');

const gif = () => plain(3, 2).gif().toBuffer();
const webp = () => plain(3, 2).webp().toBuffer();

test('a pasted picture is kept as it is, under its true type', async () => {
  const bytes = await webp();
  const reference = await stageImageAttachment('wudu', { bytes, label: ' \n', mimeType: '' });
  expect(reference).toMatchObject({
    kind: 'image',
    label: '粘贴的图片.webp',
    mimeType: 'image/webp',
    byteSize: bytes.length,
    width: 3,
    height: 2,
  });
  expect(await readFile(reference.path as string)).toEqual(bytes);
  const jpeg = {
    bytes: await plain(1, 1).jpeg().toBuffer(),
    label: '封\n面',
    mimeType: 'image/JPG',
  };
  expect((await stageImageAttachment('wudu', jpeg)).label).toBe('封面');
});

test('staged pictures live for a week, and as long as their message is not sent', async () => {
  const { id } = await createProject({ name: '雾渡' });
  const bytes = await gif();
  const stage = () => stageImageAttachment(id, { bytes, label: '', mimeType: 'image/gif' });
  const old = new Date(Date.now() - 8 * 24 * 60 * 60_000);
  const [sent, unsent] = [await stage(), await stage()];
  for (const { path } of [sent, unsent]) await utimes(path as string, old, old);
  const draft = { kind: 'composer', name: `${id}:c`, text: '', references: [unsent] } as const;
  await draftHandlers.keepDraft(id, draft);
  const kept = [unsent, await stage(), await stage()].map(({ path }) => path);
  const staging = join(projectStateRoot(id), 'media', 'staging');
  expect((await readdir(staging)).map((name) => join(staging, name)).sort()).toEqual(kept.sort());
});

test.each<[string, string, () => Uint8Array | Promise<Uint8Array>, string]>([
  ['图片内容为空。', 'wudu', () => new Uint8Array(), ''],
  ['单张原始图片不能超过 25 MB。', 'wudu', () => new Uint8Array(25 * 1024 * 1024 + 1), ''],
  ['仅支持 JPEG、PNG、GIF 和 WebP 图片。', 'wudu', () => Buffer.from('第一章'), 'image/png'],
  ['图片声明格式与实际内容不一致。', 'wudu', gif, 'image/jpeg'],
  [
    '图片已损坏或无法解码。',
    'wudu',
    async () => (await noise(90, 90).jpeg().toBuffer()).subarray(0, 2_000),
    '',
  ],
  ['项目 ID 无效。', '..', gif, ''],
])('staging refuses with %s', async (message, projectId, bytes, mimeType) => {
  const staged = stageImageAttachment(projectId, { bytes: await bytes(), label: '', mimeType });
  await expect(staged).rejects.toThrow(message);
});

test('pictures that fit keep their bytes; other references pass', async () => {
  const [animated, still] = [await save(await gif()), await save(await webp())];
  const chapter: RunReference = { kind: 'file', label: '第一章.md', path: '第一章.md' };
  const prepared = await prepare(attached(animated), chapter, attached(still));
  expect(prepared[1]).toBe(chapter);
  expect(prepared).toMatchObject([{ mimeType: 'image/gif' }, {}, { mimeType: 'image/webp' }]);
  const [first, second] = imagePathsFromReferences(prepared);
  expect(first).toMatch(/wudu.media.c1.[0-9a-f-]{36}\.gif$/);
  expect(await readFile(first as string)).toEqual(await readFile(animated));
  expect(await readFile(second as string)).toEqual(await readFile(still));
  expect(await prepareImageReferences([chapter], project, '..')).toEqual([chapter]);
});

test('a large drawing becomes a JPEG of the longest side allowed, on white', async () => {
  const path = await save(await plain(3000, 1000).png().toBuffer());
  const [reference] = await prepare(attached(path));
  expect(reference).toMatchObject({ mimeType: 'image/jpeg', width: 2048, height: 683 });
  const { data } = await sharp(reference?.path).raw().toBuffer({ resolveWithObject: true });
  expect(data[0]).toBeGreaterThan(250);
});

test('the more pictures, the smaller each: together they stay under six MiB', async () => {
  const path = await save(await noise(1000, 800).png({ compressionLevel: 0 }).toBuffer());
  const [alone] = await prepare(attached(path));
  expect(alone).toMatchObject({ mimeType: 'image/png', width: 1000 });
  const five = await prepare(...Array<RunReference>(5).fill(attached(path)));
  expect(five.every(({ mimeType }) => mimeType === 'image/jpeg')).toBe(true);
  expect(five.reduce((sum, { byteSize = 0 }) => sum + byteSize, 0)).toBeLessThan(6 * 1024 * 1024);
  await expect(prepare(...Array<RunReference>(6).fill(attached(path)))).rejects.toThrow(
    '一次最多添加 5 张图片。',
  );
});

test('a photograph that was taken upright stays upright', async () => {
  const path = await save(
    await noise(2400, 1200).jpeg().withMetadata({ orientation: 6 }).toBuffer(),
  );
  expect(await prepare(attached(path))).toMatchObject([{ width: 1024, height: 2048 }]);
});

test.each<[string, () => Promise<string | undefined>]>([
  ['图片「图」没有文件路径。', async () => undefined],
  ['图片路径超出项目目录：../x.png', async () => '../x.png'],
  ['图片不是文件：图', async () => folder],
  ['图片不是文件：图', async () => join(folder, 'gone.png')],
  ['仅支持 JPEG、PNG、GIF 和 WebP 图片。', () => save('一个改名为 .png 的文本文件')],
  [
    '图片「图」超过 25 MB。',
    async () => {
      const path = await save('');
      await truncate(path, 30 * 1024 * 1024);
      return path;
    },
  ],
])('preparing refuses with %s', async (message, path) => {
  await expect(prepare(attached(await path()))).rejects.toThrow(message);
});

test('the pictures of a run are those that it left behind', async () => {
  await mkdir(join(project.folderPath, '成品'));
  await writeFile(join(project.folderPath, '成品', 'a.png'), '12345');
  const files = await generatedImageFiles(project, [
    { action: 'create', path: '成品/a.png' },
    { action: 'modify', path: '插图/封面.JPG' },
    { action: 'delete', path: '旧.png' },
    { action: 'create', path: '第一章.md' },
    { action: 'create', path: '图/.png' },
  ]);
  expect(files).toEqual([
    { path: '成品/a.png', name: 'a.png', mimeType: 'image/png', sizeBytes: 5 },
    { path: '插图/封面.JPG', name: '封面.JPG', mimeType: 'image/jpeg' },
  ]);
});
