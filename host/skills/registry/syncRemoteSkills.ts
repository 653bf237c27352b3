import { messageOf } from '../../../shared/messageOf';
import type { SkillSyncResult } from '../../../shared/records/skillCatalogue';
import { readSkillHubConfig, requireSkillProject } from '../skillConfig';
import { installRemoteSkill } from './installRemoteSkill';
import { readCachedRegistry, refreshRemoteSkills } from './registryFile';
import { collectRemoteInstalledSkills } from './remoteSkills';

/** Brings a project every skill of the registry in its latest version. */
export async function syncRemoteSkills(projectId: string): Promise<SkillSyncResult> {
  const project = await requireSkillProject(projectId);
  const { hubUrl } = await refreshRemoteSkills(projectId);
  const registry = (await readCachedRegistry(project)) ?? [];
  const present = await collectRemoteInstalledSkills(await readSkillHubConfig(project));
  const versions = new Map(present.map(({ manifest }) => [manifest.id, manifest.version]));
  const failed: { skillId: string; message: string }[] = [];
  let installedCount = 0;
  let updatedCount = 0;
  for (const { id, latest } of registry) {
    if (versions.get(id) === latest) continue;
    try {
      await installRemoteSkill(projectId, id, latest);
      if (versions.has(id)) updatedCount += 1;
      else installedCount += 1;
    } catch (error) {
      failed.push({ skillId: id, message: messageOf(error) });
    }
  }
  return { hubUrl, installedCount, updatedCount, failed };
}
