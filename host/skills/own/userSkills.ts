import { join } from 'node:path';
import { messageOf } from '../../../shared/messageOf';
import type { SkillRecord } from '../../../shared/records/skill';
import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import { desktop } from '../../desktop/port';
import type { ResolvedSkill } from '../skillFolder';
import { inspectInstalled, keepReadingsOf } from './lastReadings';
import { onceInRun } from './skillUsage';
import {
  installedRecord,
  isLive,
  liveSkill,
  readUserSkills,
  removedRecord,
  revisionFolder,
  toSkillRecord,
  type UserSkillInstallation,
} from './userSkillIndex';

const describe = (skill: UserSkillInstallation): Promise<SkillRecord> =>
  inspectInstalled(revisionFolder(skill)).then(
    (found) => toSkillRecord(skill, found),
    (error) => ({
      ...installedRecord(skill),
      availability: 'invalid',
      warnings: [messageOf(error)],
    }),
  );

/** The author's own skills: those that are installed now, and the names of the removed ones. */
export async function listUserSkills(): Promise<readonly SkillRecord[]> {
  const skills = Object.values(await readUserSkills());
  const live = skills.filter(isLive);
  const removed = skills.filter((skill) => !isLive(skill));
  const records: SkillRecord[] = [];
  // One after another: a package may hold up to 200 MiB.
  for (const skill of live) records.push(await describe(skill));
  keepReadingsOf(live.map(revisionFolder));
  return [...records, ...removed.map(removedRecord)];
}

export const readUserSkill = async (id: string): Promise<SkillPackageInspection> =>
  inspectInstalled(revisionFolder(liveSkill(await readUserSkills(), id)));

export async function openUserSkillFolder(id: string): Promise<void> {
  const failure = await desktop.shell.openPath(
    revisionFolder(liveSkill(await readUserSkills(), id)),
  );
  if (failure) throw new Error(failure);
}

async function resolveNow(id: string): Promise<ResolvedSkill> {
  const skill = liveSkill(await readUserSkills(), id);
  const { name, description } = skill;
  const rootPath = revisionFolder(skill);
  const found = await inspectInstalled(rootPath);
  if (found.availability !== 'ready') {
    throw new Error(`技能“${name}”不可用：${found.warnings.join('；')}`);
  }
  const { version, entry, tags } = found;
  return {
    name,
    rootPath,
    entryPath: join(rootPath, entry),
    manifest: { id, displayName: name, description, version, entry, tags, slashCommands: [] },
    source: 'user',
  };
}

/** The skill behind `user/<id>`. One that cannot work here stops whoever asked for it. */
export const resolveUserSkill = (id: string): Promise<ResolvedSkill> =>
  onceInRun(id, () => resolveNow(id));
