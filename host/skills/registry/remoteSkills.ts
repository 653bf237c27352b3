import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { SkillHubConfig } from '../../../shared/records/skill';
import { desktop } from '../../desktop/port';
import { isPathSegment } from '../../projects/projectId';
import { type ResolvedSkill, readSkillFromDirectory } from '../skillFolder';

/** One version of a skill, in the store that all projects share. */
interface StoredVersion {
  readonly id: string;
  readonly version: string;
}

export const isSkillId = (id: string): boolean => /^[A-Za-z0-9_-]+$/.test(id);

/** Whether a version can name a folder on every system. */
export const isVersionName = (version: unknown): version is string =>
  isPathSegment(version) && !version.includes(':');

const storeFolder = () => join(desktop.app.getPath('userData'), 'remote-skills');

export const versionsFolder = (id: string): string => join(storeFolder(), id);
export const versionFolder = ({ id, version }: StoredVersion): string =>
  join(versionsFolder(id), version);

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/** What is half written begins with a point. */
async function allVersions(): Promise<readonly StoredVersion[]> {
  const ids = await namesIn(storeFolder());
  const versions = ids.map(async (id) =>
    (await namesIn(versionsFolder(id)))
      .filter((version) => !version.startsWith('.'))
      .map((version) => ({ id, version })),
  );
  return (await Promise.all(versions)).flat();
}

const versionsOf = ({ installed, lockedVersions }: SkillHubConfig): readonly StoredVersion[] =>
  Object.entries({ ...installed, ...lockedVersions }).map(([id, version]) => ({ id, version }));

export async function readRemoteSkill(stored: StoredVersion): Promise<ResolvedSkill | undefined> {
  const skill = await readSkillFromDirectory(versionFolder(stored), stored.id, 'remote');
  // A package need not name its version; the registry does.
  return skill && { ...skill, manifest: { ...skill.manifest, version: stored.version } };
}

/** The skills that a project took from the registry; without one, those that any project took. */
export async function collectRemoteInstalledSkills(
  config?: SkillHubConfig,
): Promise<readonly ResolvedSkill[]> {
  const stored = (config ? versionsOf(config) : await allVersions()).filter(
    ({ id, version }) => isSkillId(id) && isVersionName(version),
  );
  const skills = await Promise.all(stored.map(readRemoteSkill));
  return skills.filter((skill) => skill !== undefined);
}
