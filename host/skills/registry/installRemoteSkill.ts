import { randomUUID } from 'node:crypto';
import { cp, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RemoteSkillInstallResult } from '../../../shared/records/skillCatalogue';
import { note } from '../../devLog';
import { makeFolder } from '../../disk/makeFolder';
import { removeFolder, renameReleased } from '../../disk/onceReleased';
import { explained } from '../../disk/refusals';
import { withPackage } from '../../packages/withPackage';
import { readProjectIndex } from '../../projects/projectIndex';
import { chooseVersion, compareVersionText } from '../../versionText';
import { areSkillsInUse } from '../community/communityUse';
import {
  readChosenVersions,
  readSkillHubConfig,
  requireSkillProject,
  updateSkillHubConfig,
} from '../skillConfig';
import { readSkillManifest } from '../skillFolder';
import { readCachedRegistry, refreshRemoteSkills, type SkillRegistryEntry } from './registryFile';
import {
  isSkillId,
  isVersionName,
  readRemoteSkill,
  versionFolder,
  versionsFolder,
} from './remoteSkills';

async function readEntry(project: ProjectRecord, id: string): Promise<SkillRegistryEntry> {
  const isOf = (entry: SkillRegistryEntry) => entry.id === id;
  let registry = await readCachedRegistry(project);
  if (!registry) {
    await refreshRemoteSkills(project.id, (await readSkillHubConfig(project)).hubUrl);
    registry = await readCachedRegistry(project);
  }
  const entry = registry?.find(isOf);
  if (!entry) throw new Error(`Skill ${id} was not found in the remote registry.`);
  return entry;
}

/** A version is there whole or not at all, also when the workbench ends in the middle. */
async function putInPlace(root: string, id: string, version: string): Promise<void> {
  const folder = versionsFolder(id);
  const target = versionFolder({ id, version });
  const beside = join(folder, `.${randomUUID()}`);
  const old = join(folder, `.${randomUUID()}`);
  await makeFolder(folder);
  try {
    await cp(root, beside, { recursive: true });
    await renameReleased(target, old).catch(() => {});
    await renameReleased(beside, target).catch(async (error) => {
      await renameReleased(old, target).catch(() => {});
      throw error;
    });
  } finally {
    await Promise.allSettled([beside, old].map(removeFolder));
  }
}

/** All projects share the store: what one of them still names, or a run may be reading, stays. */
async function removeOtherVersions(id: string): Promise<void> {
  if (areSkillsInUse()) return;
  const projects = await readProjectIndex();
  const chosen = await Promise.all(projects.map((project) => readChosenVersions(project.id, id)));
  const wanted = new Set(chosen.flat());
  const others = (await readdir(versionsFolder(id))).filter((version) => !wanted.has(version));
  await Promise.all(others.map((version) => removeFolder(versionFolder({ id, version }))));
}

async function install(
  projectId: string,
  id: string,
  wanted: string | undefined,
): Promise<RemoteSkillInstallResult> {
  if (!isSkillId(id)) throw new Error(`Invalid skill id: ${id}`);
  const project = await requireSkillProject(projectId);
  const entry = await readEntry(project, id);
  const { hubUrl, lockedVersions } = await readSkillHubConfig(project);
  const locked = new Map(Object.entries(lockedVersions)).get(id);
  const { version, packageUrl, checksum } = chooseVersion(entry, wanted ?? locked) ?? {};
  if (!checksum || !packageUrl || !isVersionName(version)) {
    throw new Error(`Skill ${id} has no installable versions.`);
  }
  const address = new URL(packageUrl, hubUrl);
  const source = {
    address,
    checksum,
    kind: '技能',
    temporaryName: 'quenda-skill-',
    markers: ['skill.json', 'SKILL.md'],
    mismatch: `Checksum mismatch for ${address}`,
    noMarker: 'Downloaded skill package does not contain skill.json or SKILL.md.',
  };
  await withPackage(source, async (root) => {
    const manifest = await readSkillManifest(root, id);
    if (!manifest) throw new Error(`Skill ${id} package is missing a valid manifest.`);
    if (manifest.id !== id) {
      throw new Error(`Skill package id ${manifest.id} does not match requested id ${id}.`);
    }
    await putInPlace(root, id, version);
  });
  const config = await updateSkillHubConfig(project, (current) => ({
    ...current,
    installed: { ...current.installed, [id]: version },
    lockedVersions: { ...current.lockedVersions, [id]: version },
  }));
  await removeOtherVersions(id).catch((error) =>
    note({ scope: 'skills.cleanup', message: String(error), level: 'warn' }),
  );
  const skill = await readRemoteSkill({ id, version });
  return {
    skill: {
      id,
      skillKey: `builtin/${id}`,
      name: skill?.name ?? entry.displayName ?? id,
      description: skill?.manifest.description ?? entry.description,
      path: versionFolder({ id, version }),
      tags: skill?.manifest.tags ?? [],
      version,
      source: 'system',
      installed: true,
      latestVersion: entry.latest,
      updateAvailable: compareVersionText(version, entry.latest) < 0,
      hubUrl,
      packageUrl: address.href,
    },
    config,
  };
}

/** Installs one skill after another, however many are asked for at once. */
export const installRemoteSkill = (
  projectId: string,
  skillId: string,
  version?: string,
): Promise<RemoteSkillInstallResult> =>
  inTurn('remote-skills', () => explained(install(projectId, skillId, version)));
