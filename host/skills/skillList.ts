import type { SkillHubConfig, SkillRecord } from '../../shared/records/skill';
import { readProject } from '../projects/projectStore';
import { listUserSkills } from './own/userSkills';
import type { ResolvedSkill } from './skillFolder';
import {
  collectSkills,
  compareSkills,
  lockedVersion,
  orNone,
  resolvedSkillKey,
} from './skillSources';

function toRecord(skill: ResolvedSkill): SkillRecord {
  const { id, summary, description, tags, version, featured, hidden } = skill.manifest;
  return {
    id,
    skillKey: resolvedSkillKey(skill),
    name: skill.name,
    summary,
    description,
    path: skill.rootPath,
    tags,
    version,
    source: skill.source === 'local' ? 'local' : 'system',
    installed: true,
    featured,
    hidden,
  };
}

/** One skill for each key: of several, the one that the project would use. */
function chooseByKey(skills: readonly ResolvedSkill[], config?: SkillHubConfig): ResolvedSkill[] {
  const chosen = new Map<string, ResolvedSkill>();
  for (const skill of skills) {
    const key = resolvedSkillKey(skill);
    const lock = lockedVersion(config, skill.manifest.id);
    const held = chosen.get(key);
    const isSettled = held && held.manifest.version === lock;
    if (!held || (!isSettled && compareSkills(skill, held, lock) < 0)) chosen.set(key, skill);
  }
  return [...chosen.values()];
}

/** The skills that an author can pick, by name. */
export async function listSkills(projectId?: string): Promise<SkillRecord[]> {
  const project = projectId ? await readProject(projectId) : null;
  const [{ skills, config }, own] = await Promise.all([
    collectSkills(project ?? undefined),
    orNone('user', listUserSkills()),
  ]);
  return [...chooseByKey(skills, config).map(toRecord), ...own].sort((a, b) =>
    a.name.localeCompare(b.name),
  );
}
