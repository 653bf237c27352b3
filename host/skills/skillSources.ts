import { createHash } from 'node:crypto';
import { join, resolve } from 'node:path';
import type { ProjectRecord } from '../../shared/records/project';
import type { SkillHubConfig } from '../../shared/records/skill';
import { note } from '../devLog';
import { reachFolder } from '../disk/reachFolder';
import { appRootPath } from '../paths';
import { compareVersionText } from '../versionText';
import { collectCommunitySkills } from './community/communitySkills';
import { isLive, readUserSkills, type UserSkillInstallation } from './own/userSkillIndex';
import { collectRemoteInstalledSkills } from './registry/remoteSkills';
import { readSkillHubConfig } from './skillConfig';
import { collectSkillsFromRoot, type ResolvedSkill, type SkillSource } from './skillFolder';

/** Of two skills that answer to one name, the author's own comes first. */
const SKILL_SOURCE_RANK: Readonly<Record<SkillSource, number>> = {
  builtin: 0,
  community: 0,
  user: 0,
  remote: 1,
  local: 2,
};

const SKILL_KEY = /^(?:builtin|community|local|user)\//;

export const isSkillKey = (name: string): boolean => SKILL_KEY.test(name);

/** Names a local skill by its place, so that two folders with one id stay apart. */
function localSkillKey(rootPath: string): string {
  const path = resolve(rootPath);
  const text = process.platform === 'win32' ? path.toLowerCase() : path;
  return `local/${createHash('sha256').update(text).digest('hex')}`;
}

/** A skill from the registry takes the place of the built-in one with its id. */
export function resolvedSkillKey({ source, rootPath, manifest }: ResolvedSkill): string {
  if (source === 'local') return localSkillKey(rootPath);
  return `${source === 'remote' ? 'builtin' : source}/${manifest.id}`;
}

export interface SkillCollection {
  readonly skills: readonly ResolvedSkill[];
  /** The author's own, whose packages are looked into only once they are asked for. */
  readonly own: readonly UserSkillInstallation[];
  readonly config?: SkillHubConfig;
}

const collectLocalSkills = ({
  localSkillPath,
}: SkillHubConfig): Promise<readonly ResolvedSkill[]> =>
  reachFolder(localSkillPath).then(
    () => collectSkillsFromRoot(localSkillPath, 'local'),
    () => [],
  );

/** One source with damaged records has no skills for now; all others still serve. */
export const orNone = <T>(source: SkillSource, skills: Promise<readonly T[]>) =>
  skills.catch((error): readonly T[] => {
    note({
      scope: 'skills',
      level: 'error',
      message: 'The skills of one source could not be read.',
      data: { source, reason: String(error) },
    });
    return [];
  });

/** Every skill that is installed for a project, each source in its own order. */
export async function collectSkills(project?: ProjectRecord): Promise<SkillCollection> {
  const config = project && (await readSkillHubConfig(project));
  const [own, ...sources] = await Promise.all([
    orNone('user', readUserSkills().then(Object.values<UserSkillInstallation>)),
    collectSkillsFromRoot(join(appRootPath(), 'skills'), 'builtin'),
    collectRemoteInstalledSkills(config),
    config ? collectLocalSkills(config) : [],
    orNone('community', collectCommunitySkills()),
  ]);
  return { skills: sources.flat(), own: own.filter(isLive), config };
}

/** The version that the project holds on to under a name. */
export const lockedVersion = (config: SkillHubConfig | undefined, name: string) =>
  [config?.lockedVersions, config?.installed].find((versions) =>
    Object.hasOwn(versions ?? {}, name),
  )?.[name];

/** Negative when the left skill goes first: the locked version, then the source, then the newer one. */
export function compareSkills(
  left: ResolvedSkill,
  right: ResolvedSkill,
  lock: string | undefined,
): number {
  const isLocked = (skill: ResolvedSkill) => Number(skill.manifest.version === lock);
  return (
    isLocked(right) - isLocked(left) ||
    SKILL_SOURCE_RANK[right.source] - SKILL_SOURCE_RANK[left.source] ||
    compareVersionText(right.manifest.version, left.manifest.version)
  );
}
