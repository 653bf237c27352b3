import { join } from 'node:path';
import { isRecord, parseJson } from '../../../shared/jsonValues';
import type { SkillRecord, UserSkillOrigin } from '../../../shared/records/skill';
import type { SkillPackageInspection, UserSkillPreview } from '../../../shared/records/userSkill';
import { desktop } from '../../desktop/port';
import { readIfPresent } from '../../disk/existence';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';

/** One of the author's own skills. A removed one stays listed, so that it can come back. */
export interface UserSkillInstallation {
  readonly id: string;
  /** The folder with its current files; it never changes once it is there. */
  readonly revision: string;
  readonly name: string;
  readonly description: string;
  readonly digest: string;
  readonly origin: UserSkillOrigin;
  /** The preview that it was installed from. */
  readonly installedToken: string;
  readonly creationDraftId?: string;
  readonly package: UserSkillPreview;
  readonly removed?: true;
}

export type UserSkills = Readonly<Record<string, UserSkillInstallation>>;

const SCHEMA_VERSION = 1;
const ID = /^[\da-f-]{36}$/;

export const userSkillsRoot = (): string => join(desktop.app.getPath('userData'), 'user-skills');

const indexPath = () => join(userSkillsRoot(), 'installed.json');

export const isUserSkillId = (value: unknown): value is string =>
  typeof value === 'string' && ID.test(value);

/** The id, when it can name a folder. */
export function checkedId(value: unknown): string {
  if (!isUserSkillId(value)) throw new Error('用户技能标识无效。');
  return value;
}

/** Records that cannot be read are told of: whoever builds on them would lose the author's skills. */
export async function readUserSkills(): Promise<UserSkills> {
  const bytes = await readIfPresent(indexPath());
  if (!bytes) return {};
  const index = parseJson(String(bytes));
  if (!isRecord(index) || index.schemaVersion !== SCHEMA_VERSION || !isRecord(index.skills)) {
    throw new Error('用户技能索引损坏，请保留数据并联系支持。');
  }
  return index.skills as UserSkills;
}

export const writeUserSkills = (skills: UserSkills): Promise<void> =>
  writeJsonFileAtomically(indexPath(), { schemaVersion: SCHEMA_VERSION, skills });

export const isLive = (skill: UserSkillInstallation | undefined): skill is UserSkillInstallation =>
  skill !== undefined && !skill.removed;

export function liveSkill(skills: UserSkills, id: unknown): UserSkillInstallation {
  const skill = skills[checkedId(id)];
  if (skill && !skill.removed) return skill;
  throw new Error(skill ? `技能“${skill.name}”已移除，重新导入后可以再用。` : '该用户技能已移除。');
}

export const revisionFolder = ({ id, revision }: UserSkillInstallation): string =>
  join(userSkillsRoot(), 'packages', checkedId(id), checkedId(revision));

/** The skill as the lists show it; `content` is what its package holds now. */
export const toSkillRecord = (
  skill: UserSkillInstallation,
  content: Pick<SkillPackageInspection, 'tags' | 'version' | 'availability' | 'warnings'>,
): SkillRecord => ({
  id: skill.id,
  skillKey: `user/${skill.id}`,
  name: skill.name,
  description: skill.description,
  tags: content.tags,
  version: content.version,
  path: revisionFolder(skill),
  source: 'user',
  installed: true,
  availability: content.availability,
  warnings: content.warnings,
  userOrigin: skill.origin,
});

/** Known by its key, and never to be offered again. */
export const removedRecord = (skill: UserSkillInstallation): SkillRecord => ({
  ...installedRecord(skill),
  installed: false,
  hidden: true,
  removed: true,
});

export const installedRecord = (skill: UserSkillInstallation): SkillRecord =>
  toSkillRecord(skill, skill.package);
