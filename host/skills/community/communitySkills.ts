import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import type { SkillRecord } from '../../../shared/records/skill';
import { note } from '../../devLog';
import { makeFolder } from '../../disk/makeFolder';
import { removeFolder, renameReleased } from '../../disk/onceReleased';
import { explained } from '../../disk/refusals';
import { type ResolvedSkill, readSkillFromDirectory } from '../skillFolder';
import { type CommunityOffer, checkCommunityId, readCatalogue } from './communityCatalogue';
import { packageFolder, readCommunityIndex, writeCommunityIndex } from './communityIndex';
import { withCommunityPackage } from './communityPackage';
import { changingCommunitySkills, cleanUp, tryToCleanUp } from './communityUse';
import { compareCommunityVersions } from './communityVersions';

const isOlder = (version = '', latest: string) => compareCommunityVersions(version, latest) < 0;

function toRecord(offer: CommunityOffer, installed: SkillRecord | undefined): SkillRecord {
  const { id, displayName, summary, description, tags, featured, hidden, latest } = offer;
  return {
    tags,
    ...installed,
    id,
    skillKey: `community/${id}`,
    name: displayName || id,
    summary: summary ?? installed?.summary,
    description,
    source: 'community',
    path: installed?.path ?? '',
    installed: installed !== undefined,
    latestVersion: latest,
    featured: featured ?? installed?.featured,
    hidden: hidden ?? installed?.hidden,
    catalogUnavailable: false,
    updateAvailable: installed !== undefined && isOlder(installed.version, latest),
  };
}

/** Installed ones first, then what else the catalogue offers. */
export async function listCommunitySkills(): Promise<readonly SkillRecord[]> {
  const records = new Map<string, SkillRecord>();
  for (const [id, { directory, record }] of await readCommunityIndex()) {
    records.set(id, {
      ...record,
      source: 'community',
      skillKey: `community/${id}`,
      path: packageFolder(directory),
      installed: true,
      catalogUnavailable: true,
      updateAvailable: false,
    });
  }
  const offers = await readCatalogue().catch((error): readonly CommunityOffer[] => {
    note({ scope: 'skills.community', message: String(error), level: 'error' });
    return [];
  });
  for (const offer of offers) records.set(offer.id, toRecord(offer, records.get(offer.id)));
  return [...records.values()];
}

/** The installed ones, as an agent uses them, by the names under which the window shows them. */
export async function collectCommunitySkills(): Promise<readonly ResolvedSkill[]> {
  const installs = [...(await readCommunityIndex())];
  const skills = await Promise.all(
    installs.map(async ([id, { directory, record }]) => {
      const skill = await readSkillFromDirectory(packageFolder(directory), id, 'community');
      const { name } = record;
      return skill && { ...skill, name, manifest: { ...skill.manifest, displayName: name } };
    }),
  );
  return skills.filter((skill) => skill !== undefined);
}

/** From the index write on it is installed; until then nothing has changed. */
async function takeOver(offer: CommunityOffer, folder: string, tags: readonly string[]) {
  const { id, displayName, description, latest } = offer;
  const directory = `${id}-${randomUUID()}`;
  const path = packageFolder(directory);
  const record: SkillRecord = {
    id,
    skillKey: `community/${id}`,
    name: displayName || id,
    description,
    path,
    source: 'community',
    installed: true,
    version: latest,
    tags,
  };
  try {
    await makeFolder(dirname(path));
    await renameReleased(folder, path);
    const installs = await readCommunityIndex();
    await writeCommunityIndex(new Map(installs).set(id, { directory, record }));
  } catch (error) {
    await removeFolder(path).catch(() => {});
    throw error;
  }
  await tryToCleanUp();
}

async function install(id: string, update: boolean): Promise<void> {
  checkCommunityId(id);
  const installed = (await readCommunityIndex()).get(id);
  if (installed && !update) return;
  if (!installed && update) throw new Error('请先安装该 Skill。');
  const offer = (await readCatalogue()).find((candidate) => candidate.id === id);
  if (!offer) throw new Error('目录中没有该 Skill，请先刷新社区目录。');
  if (installed && !isOlder(installed.record.version, offer.latest)) return;
  await changingCommunitySkills(cleanUp);
  await withCommunityPackage(offer, ({ folder, tags }) =>
    changingCommunitySkills(() => takeOver(offer, folder, tags)),
  );
}

/** Installs one skill after another. Runs may begin while a package is on its way. */
export const installCommunitySkill = (id: string, update = false): Promise<void> =>
  inTurn('community-packages', () => explained(install(id, update)));

/** Experts that use it keep their binding: it works again once the skill is back. */
export const uninstallCommunitySkill = (id: string): Promise<void> =>
  changingCommunitySkills(async () => {
    checkCommunityId(id);
    const installs = new Map(await readCommunityIndex());
    installs.delete(id);
    await writeCommunityIndex(installs);
    await tryToCleanUp();
  });
