import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { SkillRecord } from '../../../shared/records/skill';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { openTestSite, packTexts } from '../../testing/testSite';
import { compareCommunityVersions } from './communityVersions';

const site = await openTestSite();
process.env.QUENDA_SKILL_HUB_URL = `${site.address}registry.json`;

// The address is read once, when these load.
const { collectSkills } = await import('../skillSources');
const { listSkills } = await import('../skillList');
const { resolveSkillInstructions } = await import('../resolveSkills');
const { checkCatalogue, communityFolder, refreshCommunityCatalog } = await import(
  './communityCatalogue'
);
const { installCommunitySkill, listCommunitySkills, uninstallCommunitySkill } = await import(
  './communitySkills'
);
const { withCommunitySkillsUsage } = await import('./communityUse');

afterAll(site.close);

const FILES = { 'SKILL.md': '---\nname: talk\nversion: "1.0.0"\n---\n写对白' };

async function entryOf(id: string, latest: string, files: Record<string, string> = FILES) {
  const { bytes, digest } = await packTexts(files);
  const packageUrl = `community/${id}/${latest}/${id}.zip`;
  site.offer(packageUrl, bytes);
  const checksum = `sha256-${digest}`;
  const version = { version: latest, checksum, packageSize: bytes.length, packageUrl };
  return { id, displayName: '对白', latest, versions: [version] };
}

async function publish(...skills: object[]) {
  site.offer('community-registry.json', { schemaVersion: 1, skills });
  await refreshCommunityCatalog();
}

const find = async (id = 'talk'): Promise<SkillRecord | undefined> =>
  (await listCommunitySkills()).find((skill) => skill.id === id);
const packages = () => readdir(join(communityFolder(), 'packages')).catch(() => []);
const textOf = async (name = 'community/talk') =>
  (await resolveSkillInstructions([name], await collectSkills()))[0]?.text;

beforeEach(async () => {
  await uninstallCommunitySkill('talk');
});

test('versions stand in their order', () => {
  const inOrder =
    '1.0.0-2 1.0.0-10 1.0.0-alpha 1.0.0-alpha.1 1.0.0-alpha.beta 1.0.0 1.0.1-alpha 1.0.1'.split(
      ' ',
    );
  expect([...inOrder].reverse().sort(compareCommunityVersions)).toEqual(inOrder);
});

test('a skill is installed for all projects, updated, and removed', async () => {
  await publish(await entryOf('talk', '1.0.0'));
  expect(await find()).toMatchObject({ installed: false, path: '', latestVersion: '1.0.0' });
  await expect(installCommunitySkill('talk', true)).rejects.toThrow('请先安装该 Skill。');
  await Promise.all([installCommunitySkill('talk'), installCommunitySkill('talk')]);
  expect(await find()).toMatchObject({ installed: true, version: '1.0.0', updateAvailable: false });
  expect(await textOf()).toContain('写对白');
  expect(await textOf('对白改第一场')).toContain('写对白');

  const manifest = JSON.stringify({ id: 'talk', version: '1.1.0', tags: ['对白'] });
  await publish(await entryOf('talk', '1.1.0', { 'skill.json': manifest, 'SKILL.md': '新写法' }));
  expect((await find())?.updateAvailable).toBe(true);
  await withCommunitySkillsUsage(async () => {
    await withCommunitySkillsUsage(() => installCommunitySkill('talk', true));
    // The run may still be reading the first version.
    expect(await packages()).toHaveLength(2);
  });
  expect(await packages()).toHaveLength(1);
  expect(await find()).toMatchObject({ version: '1.1.0', tags: ['对白'], name: '对白' });
  expect(await textOf()).toBe('新写法');

  await publish();
  expect(await find()).toMatchObject({ installed: true, catalogUnavailable: true });
  await uninstallCommunitySkill('talk');
  expect([await find(), await packages()]).toEqual([undefined, []]);
});

test('a run begins while a package is on its way', async () => {
  const entry = await entryOf('talk', '1.0.0');
  const { bytes } = await packTexts(FILES);
  let arrive = () => {};
  const asked = new Promise<void>((resolve) => {
    site.offer('community/talk/1.0.0/talk.zip', (response) => {
      arrive = () => response.end(bytes);
      resolve();
    });
  });
  await publish(entry);
  const installing = installCommunitySkill('talk');
  await asked;
  expect(await withCommunitySkillsUsage(async () => 'ran')).toBe('ran');
  arrive();
  await installing;
  expect((await find())?.installed).toBe(true);
});

test.each<[string, Record<string, string>, object, string]>([
  ['another version', { 'SKILL.md': '---\nname: talk\n---\n' }, {}, '与目录不匹配'],
  ['another size', FILES, { packageSize: 1 }, '完整性校验失败'],
  ['another checksum', FILES, { checksum: `sha256-${'0'.repeat(64)}` }, '完整性校验失败'],
  [
    'too many files',
    Object.fromEntries(Array.from({ length: 5001 }, (_, i) => [`${i}`, ''])),
    {},
    '规模超过限制',
  ],
  ['a skill further down', { 'a/SKILL.md': 'x' }, {}, '与目录不匹配'],
])('a package with %s is refused and leaves nothing', async (_what, files, change, message) => {
  const entry = await entryOf('talk', '1.0.0', files);
  await publish({
    ...entry,
    versions: entry.versions.map((version) => ({ ...version, ...change })),
  });
  await expect(installCommunitySkill('talk')).rejects.toThrow(message);
  expect(await packages()).toEqual([]);
  expect(await readdir(communityFolder())).not.toContain('staging');
});

test('a download that breaks off leaves nothing', async () => {
  const entry = await entryOf('talk', '1.0.0');
  site.offer('community/talk/1.0.0/talk.zip', (response) => {
    response.writeHead(200, { 'Content-Length': 1000 }).write('PK');
    setTimeout(() => response.destroy(), 20);
  });
  await publish(entry);
  await expect(installCommunitySkill('talk')).rejects.toThrow('下载中断');
  expect(await readdir(communityFolder())).not.toContain('staging');
});

test('one bad entry refuses the whole catalogue, and the last good one stays', async () => {
  const good = await entryOf('talk', '1.0.0');
  const [version] = good.versions;
  await publish(good);
  const change = (fields: object) => ({ ...good, versions: [{ ...version, ...fields }] });
  for (const [entry, message] of [
    [{ ...good, id: 'constructor' }, '无效的社区 Skill ID。'],
    [{ ...good, displayName: 1 }, '社区展示信息格式无效。'],
    [good, '社区目录存在重复 ID。'],
    [{ ...good, id: 'b', latest: '2.0.0' }, '社区版本元数据无效。'],
    [{ ...change({ checksum: version?.checksum.toUpperCase() }), id: 'b' }, '社区版本元数据无效。'],
    [{ ...change({ packageSize: 0 }), id: 'b' }, '社区版本元数据无效。'],
    [{ ...good, id: 'b' }, '社区包地址不属于公司目录。'],
    [
      { ...change({ packageUrl: 'https://elsewhere.example/community/b/1.0.0/b.zip' }), id: 'b' },
      '社区包地址不属于公司目录。',
    ],
    [{ ...change({ packageUrl: 'community/b/1.0.0/../../x.zip' }), id: 'b' }, '社区包地址'],
  ] as const) {
    expect(() => checkCatalogue({ schemaVersion: 1, skills: [good, entry] })).toThrow(message);
  }
  await expect(publish({ ...good, id: '' })).rejects.toThrow();
  expect(await find()).toBeDefined();
});

test('a catalogue of today is good enough, and those who ask together get one answer', async () => {
  await publish(await entryOf('talk', '1.0.0'));
  site.asked.splice(0);
  await refreshCommunityCatalog(false);
  expect(site.asked).toEqual([]);
  const [first, second] = await Promise.all([refreshCommunityCatalog(), refreshCommunityCatalog()]);
  expect(first).toBe(second);
  expect(site.asked).toHaveLength(1);
  const cache = join(communityFolder(), 'catalog.json');
  const { registry } = JSON.parse(await readFile(cache, 'utf8'));
  await writeJsonFileAtomically(cache, { fetchedAt: '2026-01-01T00:00:00.000Z', registry });
  await refreshCommunityCatalog(false);
  expect(site.asked).toHaveLength(2);
});

test('damaged records take no skill from the others, and are never written over', async () => {
  await publish(await entryOf('talk', '1.0.0'));
  await installCommunitySkill('talk');
  await writeFile(join(communityFolder(), 'catalog.json'), '{');
  expect(await find()).toMatchObject({ installed: true, catalogUnavailable: true });
  const index = join(communityFolder(), 'installed.json');
  const sound = await readFile(index, 'utf8');
  await writeFile(index, '{"schemaVersion":2}');
  expect((await listSkills()).length).toBeGreaterThan(0);
  await withCommunitySkillsUsage(async () => {});
  for (const change of [installCommunitySkill, uninstallCommunitySkill]) {
    await expect(change('talk')).rejects.toThrow('社区安装记录损坏');
  }
  await writeFile(index, sound);
  expect(await textOf()).toContain('写对白');
});
