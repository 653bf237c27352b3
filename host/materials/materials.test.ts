import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ProjectRecord } from '../../shared/records/project';
import { openTestSite, packTexts } from '../testing/testSite';

const site = await openTestSite();
const home = `${site.address}materials-registry.json`;
const mirror = `${site.address}mirror/materials-registry.json`;
process.env.QUENDA_MATERIAL_HUB_URL = home;
process.env.QUENDA_MATERIAL_HUB_FALLBACK_URLS = `${home},${mirror}`;

// The addresses are read once, when these load.
const { createProject } = await import('../projects/newProject');
const { listMaterials, refreshMaterials } = await import('./materialRegistry');
const { useMaterial: takeMaterial } = await import('./useMaterial');

afterAll(site.close);

let project: ProjectRecord;
beforeEach(async () => {
  project = await createProject({ name: '雾渡' });
  site.asked.splice(0);
});

async function materialOf(files: Record<string, string>, change: object = {}) {
  const { bytes, digest } = await packTexts(files);
  site.offer('city.zip', bytes);
  const offered = { version: '1.0.0', packageUrl: 'city.zip', checksum: `SHA256:${digest}` };
  return { id: 'city', latest: '9', folderName: '古城', versions: [{ ...offered, ...change }] };
}

const FILES = { 'top/material.json': '{"id":"city"}', 'top/街市.md': '卖饼' };

test('a material of a mirror is copied under its name, beside what is there', async () => {
  site.offer('mirror/materials-registry.json', { materials: [await materialOf(FILES)] });
  site.offer('materials-registry.json', { materials: {} });
  expect(await listMaterials(project.id)).toEqual([]);
  for (const copiedPath of ['古城', '古城 copy']) {
    expect(await takeMaterial(project.id, 'city', '3')).toMatchObject({
      copiedPath,
      material: { name: 'city', version: '1.0.0' },
    });
  }
  expect(await readFile(join(project.folderPath, '古城 copy', '街市.md'), 'utf8')).toBe('卖饼');
  expect(site.asked.filter((path) => path.endsWith('.json'))).toHaveLength(2);
  expect(await listMaterials(project.id)).toMatchObject([{ id: 'city', latestVersion: '9' }]);
  await expect(refreshMaterials(project.id, `${home} `)).rejects.toThrow(
    '远程素材库暂时不可用：Invalid material registry',
  );
});

test.each<[string, Record<string, string>, object, string]>([
  ['another checksum', FILES, { checksum: 'a' }, '素材包校验失败，请刷新素材库后重试。'],
  ['nothing to know it by', { 'a/b/material.json': '{}' }, {}, '素材包缺少 material.json。'],
  ['another id', { 'material.json': '{"id":"x"}' }, { checksum: undefined }, '素材包 ID 与'],
])('a package with %s is refused', async (_what, files, change, message) => {
  site.offer('materials-registry.json', { materials: [await materialOf(files, change)] });
  await expect(takeMaterial(project.id, 'city')).rejects.toThrow(message);
  await expect(takeMaterial(project.id, 'town')).rejects.toThrow('素材 town 不存在。');
  await expect(takeMaterial(project.id, '../city')).rejects.toThrow('Invalid material id: ../city');
});
