import { changeProjectDomain } from './archiveFile';

/** A short drama is called like its project for as long as nobody has found another title for it. */
export async function followProjectName(
  projectId: string,
  before: string,
  name: string,
): Promise<void> {
  await changeProjectDomain(projectId, async (stored) => {
    const profile = stored?.archive.profile;
    if (!stored || profile?.name !== before) return null;
    return { ...stored, archive: { ...stored.archive, profile: { ...profile, name } } };
  });
}
