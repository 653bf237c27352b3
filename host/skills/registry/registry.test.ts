import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import { projectStateRootOf } from '../../projects/stateRoots';
import { openTestSite, packTexts } from '../../testing/testSite';

const site = await openTestSite();
const home = `${site.address}registry.json`;
process.env.QUENDA_SKILL_HUB_URL = home;
process.env.QUENDA_SKILL_HUB_FALLBACK_URLS = `, ${site.address}mirror/registry.json ,`;

// The addresses are read once, when these load.
const { createProject } = await import('../../projects/newProject');
const { withCommunitySkillsUsage } = await import('../community/communityUse');
const { getSkillConfig, setLocalSkillsPath } = await import('../skillConfig');
const { listSkills } = await import('../skillList');
const { installRemoteSkill } = await import('./installRemoteSkill');
const { refreshRemoteSkills } = await import('./registryFile');
const { versionsFolder } = await import('./remoteSkills');
const { syncRemoteSkills } = await import('./syncRemoteSkills');

// Others on this machine unpack packages too.
const temporary = await mkdtemp(join(tmpdir(), 'inkloom-registry-'));
process.env.TMPDIR = temporary;

afterAll(async () => {
  site.close();
  await rm(temporary, { recursive: true, force: true });
});

let project: ProjectRecord;
let count = 0;
beforeEach(async () => {
  project = await createProject({ name: `雾渡${count++}` });
  site.asked.splice(0);
});

const configPath = () => join(projectStateRootOf(project.id), 'skills', 'config.json');

/** Puts a skill on the site, and answers its entry of the registry. */
async function publish(
  id: string,
  versions: readonly string[],
  change: { files?: Record<string, string>; checksum?: string; latest?: string } = {},
) {
  const offered = versions.map(async (version) => {
    const manifest = JSON.stringify({ id, version, displayName: `技能${id}` });
    const files = change.files ?? { 'top/skill.json': manifest, 'top/SKILL.md': `写 ${version}` };
    const { bytes, digest } = await packTexts(files);
    site.offer(`${id}-${version}.zip`, bytes);
    const checksum = change.checksum ?? `SHA256:${digest.toUpperCase()}`;
    return { version, packageUrl: `${id}-${version}.zip`, checksum };
  });
  return { id, latest: change.latest ?? versions.at(-1), versions: await Promise.all(offered) };
}

const offer = (...skills: object[]) => site.offer('registry.json', { updatedAt: '今天', skills });

test('a skill is offered, installed, brought up to date, and shared with other projects', async () => {
  offer(await publish('outline', ['1.0.0']));
  expect(await refreshRemoteSkills(project.id)).toMatchObject({ hubUrl: home, skillCount: 1 });
  const find = async () => (await listSkills(project.id)).find(({ id }) => id === 'outline');
  expect(await find()).toMatchObject({ installed: false, latestVersion: '1.0.0' });

  const { skill } = await installRemoteSkill(project.id, 'outline');
  expect(skill).toMatchObject({ name: '技能outline', version: '1.0.0', updateAvailable: false });
  expect(await getSkillConfig(project.id)).toMatchObject({
    installed: { outline: '1.0.0' },
    lockedVersions: { outline: '1.0.0' },
  });

  const other = await createProject({ name: '别的书' });
  await installRemoteSkill(other.id, 'outline');
  offer(await publish('outline', ['1.0.0', '1.1.0']), await publish('hook', ['1.0.0']));
  expect(await syncRemoteSkills(project.id)).toMatchObject({
    installedCount: 1,
    updatedCount: 1,
    failed: [],
  });
  expect(await find()).toMatchObject({ installed: true, version: '1.1.0', updateAvailable: false });
  // The other project still names the first version.
  expect((await readdir(versionsFolder('outline'))).sort()).toEqual(['1.0.0', '1.1.0']);
  await withCommunitySkillsUsage(() => syncRemoteSkills(other.id));
  expect(await readdir(versionsFolder('outline'))).toHaveLength(2);
  offer(await publish('outline', ['1.2.0']));
  await syncRemoteSkills(project.id);
  await syncRemoteSkills(other.id);
  expect(await readdir(versionsFolder('outline'))).toEqual(['1.2.0']);
  expect(await syncRemoteSkills(other.id)).toMatchObject({ installedCount: 0, updatedCount: 0 });
});

test('the first address that answers counts, and is remembered unless it is the usual one', async () => {
  site.offer('registry.json', (response) => response.writeHead(500).end());
  await expect(refreshRemoteSkills(project.id, ` ${home} `)).rejects.toThrow(/已尝试.*500/);
  expect(site.asked).toEqual(['registry.json']);
  site.offer('mirror/registry.json', { skills: [] });
  await refreshRemoteSkills(project.id);
  const mirror = `${site.address}mirror/registry.json`;
  expect((await getSkillConfig(project.id)).hubUrl).toBe(mirror);

  offer();
  await refreshRemoteSkills(project.id, home);
  expect(JSON.parse(await readFile(configPath(), 'utf8')).hubUrl).toBe('');
  for (const former of ['mirror.inkloom.example', 'storage.inkloom.example']) {
    const hubUrl = `https://${former}/skills/registry.json`;
    await writeFile(configPath(), JSON.stringify({ hubUrl }));
    expect((await getSkillConfig(project.id)).hubUrl).toBe(home);
  }

  site.asked.splice(0);
  site.offer('registry.json', { skills: {} });
  await expect(refreshRemoteSkills(project.id)).rejects.toThrow('must contain a skills array');
  expect(site.asked).toEqual(['registry.json']);
});

test.each<[string, Parameters<typeof publish>[2], string]>([
  ['another checksum', { checksum: 'a'.repeat(64) }, 'Checksum mismatch'],
  ['no checksum', { checksum: '' }, 'no installable versions'],
  ['another id', { files: { 'SKILL.md': '---\nname: y\n---\n' } }, 'does not match requested id'],
  ['a skill too far down', { files: { 'a/b/SKILL.md': 'x' } }, 'does not contain skill.json'],
  ['a name in two cases', { files: { 'SKILL.md': 'x', 'skill.MD': 'x' } }, '不安全路径'],
])('a package with %s is refused and leaves nothing', async (_what, change, message) => {
  offer(await publish('constructor', ['1.0.0'], change));
  await expect(installRemoteSkill(project.id, 'constructor')).rejects.toThrow(message);
  expect(await readdir(versionsFolder('constructor')).catch(() => [])).toEqual([]);
  expect(await readdir(temporary)).toEqual([]);
  expect((await getSkillConfig(project.id)).installed).toEqual({});
});

test('what failed in a sync is told by name, and the others come', async () => {
  offer(await publish('bad', ['1.0.0'], { checksum: 'b' }), await publish('good', ['1.0.0']));
  await setLocalSkillsPath(project.id);
  expect(await syncRemoteSkills(project.id)).toMatchObject({
    installedCount: 1,
    failed: [{ skillId: 'bad', message: expect.stringContaining('Checksum') }],
  });
});
