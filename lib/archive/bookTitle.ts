import type { ProjectArchive } from '../../shared/records/archive';

/** The marks around a title belong to the sentence in which it stands: 《夜航》 is called 夜航. */
export const withoutTitleMarks = (name: string): string =>
  /^《([^《》]+)》$/.exec(name)?.[1] ?? name;

/** A name as a sentence holds it. One that begins with a title and goes on brings its marks: 《夜航》续. */
export const inTitleMarks = (name: string): string =>
  name.startsWith('《') ? name : `《${name}》`;

export function withPlainTitle(archive: ProjectArchive): ProjectArchive {
  const { profile } = archive;
  if (typeof profile?.name !== 'string') return archive;
  return { ...archive, profile: { ...profile, name: withoutTitleMarks(profile.name) } };
}
