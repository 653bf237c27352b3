import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, parseJson } from '../../../shared/jsonValues';
import type { SkillRecord } from '../../../shared/records/skill';
import { readIfPresent } from '../../disk/existence';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { removeFolder } from '../../disk/onceReleased';
import { communityFolder } from './communityCatalogue';

interface InstalledCommunitySkill {
  /** The name of the folder that holds its package. */
  readonly directory: string;
  readonly record: SkillRecord;
}

/** By id. */
export type CommunityInstalls = ReadonlyMap<string, InstalledCommunitySkill>;

export const communityIndexPath = (): string => join(communityFolder(), 'installed.json');
const packagesFolder = () => join(communityFolder(), 'packages');

export function packageFolder(directory: string): string {
  if (!/^[A-Za-z0-9_-]+$/.test(directory)) throw new Error('无效的社区安装路径。');
  return join(packagesFolder(), directory);
}

const isInstalled = (value: unknown): value is InstalledCommunitySkill =>
  isRecord(value) && typeof value.directory === 'string' && isRecord(value.record);

/** Fails on a damaged index: whoever wrote over it would lose what is installed. */
export async function readCommunityIndex(): Promise<CommunityInstalls> {
  const bytes = await readIfPresent(communityIndexPath());
  if (!bytes) return new Map();
  const index = parseJson(String(bytes));
  const skills = isRecord(index) && index.schemaVersion === 1 && index.skills;
  if (!isRecord(skills) || !Object.values(skills).every(isInstalled)) {
    throw new Error('社区安装记录损坏，请保留数据并联系支持。');
  }
  return new Map(Object.entries(skills as Record<string, InstalledCommunitySkill>));
}

export const writeCommunityIndex = (installs: CommunityInstalls): Promise<void> =>
  writeJsonFileAtomically(communityIndexPath(), {
    schemaVersion: 1,
    skills: Object.fromEntries(installs),
  });

/** Removes every package that is not installed, or no longer. */
export async function removeUnusedPackages(): Promise<void> {
  const installs = await readCommunityIndex();
  const wanted = new Set([...installs.values()].map(({ directory }) => directory));
  const present = await readdir(packagesFolder()).catch((): string[] => []);
  const unused = present.filter((name) => !wanted.has(name));
  await Promise.all(unused.map((name) => removeFolder(join(packagesFolder(), name))));
}
