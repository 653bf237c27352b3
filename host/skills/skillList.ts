import type { SkillHubConfig, SkillRecord } from '../../shared/records/skill';
import { readProject } from '../projects/projectStore';
import { chooseVersion, compareVersionText } from '../versionText';
import { listCommunitySkills } from './community/communitySkills';
import { listUserSkills } from './own/userSkills';
import { readCachedRegistry, type SkillRegistryEntry } from './registry/registryFile';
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

/** What the registry knows of a skill that is here already. */
const withOffer = (record: SkillRecord, entry: SkillRegistryEntry | undefined): SkillRecord =>
  entry
    ? {
        ...record,
        summary: record.summary ?? entry.summary,
        featured: record.featured ?? entry.featured,
        hidden: record.hidden ?? entry.hidden,
        latestVersion: entry.latest,
        updateAvailable: compareVersionText(record.version ?? '', entry.latest) < 0,
      }
    : record;

/** A skill that the project could install. */
function toOffer(entry: SkillRegistryEntry, config: SkillHubConfig | undefined): SkillRecord {
  const { id, displayName, summary, description, tags, latest, featured, hidden } = entry;
  const version = lockedVersion(config, id);
  const packageUrl = chooseVersion(entry, version)?.packageUrl;
  return {
    id,
    skillKey: `builtin/${id}`,
    name: displayName ?? id,
    summary,
    description,
    path: packageUrl || config?.hubUrl || '',
    tags,
    version,
    source: 'system',
    installed: false,
    latestVersion: latest,
    featured,
    hidden,
    packageUrl,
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

/** The skills that an author can pick or install, by name. */
export async function listSkills(projectId?: string): Promise<SkillRecord[]> {
  const project = (projectId && (await readProject(projectId))) || undefined;
  const [{ skills, config }, registry = [], community, own] = await Promise.all([
    collectSkills(project),
    project && readCachedRegistry(project),
    orNone('community', listCommunitySkills()),
    orNone('user', listUserSkills()),
  ]);
  const entries = new Map(registry.map((entry) => [entry.id, entry]));
  const records = new Map<string | undefined, SkillRecord>();
  for (const skill of chooseByKey(skills, config)) {
    const record = withOffer(toRecord(skill), entries.get(skill.manifest.id));
    records.set(record.skillKey, record);
  }
  for (const entry of registry) {
    const key = `builtin/${entry.id}`;
    const record = records.get(key) ?? toOffer(entry, config);
    records.set(key, { ...record, hubUrl: config?.hubUrl });
  }
  for (const record of [...community, ...own]) records.set(record.skillKey, record);
  return [...records.values()].sort((a, b) => a.name.localeCompare(b.name, 'zh-CN'));
}
