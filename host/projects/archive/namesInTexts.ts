import type { ProjectDomain } from '../../../shared/records/archive';
import { meetDocuments } from './meet';
import { documentsOf, type Skeleton } from './skeleton';

/**
 * The new names of people by their old ones. One that still stands in an outline may be a word such as "师父", one
 * of a single character stands in many words, and one within the new name is as good as that.
 */
export async function findNewNames(
  stored: ProjectDomain | null,
  { domain, others }: Skeleton,
  root: string,
): Promise<ReadonlyMap<string, string>> {
  const { roles } = meetDocuments(stored ?? domain, domain.archive);
  const renamed = roles.flatMap(({ thing: { name }, former }) => {
    const before = former?.name ?? '';
    return before.length > 1 && !name.includes(before) ? [[before, name] as const] : [];
  });
  if (renamed.length === 0) return new Map();
  const { paths, read } = await documentsOf(root);
  const texts = await Promise.all(paths.filter((path) => !others.has(path)).map(read));
  return new Map(renamed.filter(([before]) => !texts.some((text) => text.includes(before))));
}

/** Where the documents lie, and how they put it. */
const OF_SOURCES = new Set(['file', 'heading', 'words']);

/** Calls people by their new names in all that the agent has written about the work, but for its title. */
export function callAnewInTexts(
  domain: ProjectDomain,
  newNames: ReadonlyMap<string, string>,
): ProjectDomain {
  const people = new Set(domain.archive.characters?.roles?.map(({ name }) => name));
  const names = [...newNames].filter(([former]) => !people.has(former));
  if (names.length === 0) return domain;
  // Where both names stand, the text tells of the change.
  const callAnew = (text: string) =>
    names.reduce(
      (now, [former, name]) => (text.includes(name) ? now : now.replaceAll(former, name)),
      text,
    );
  const follow = <T>(part: T): T =>
    JSON.parse(JSON.stringify(part), (member, value) =>
      typeof value === 'string' && !OF_SOURCES.has(member) ? callAnew(value) : value,
    );
  const { todos, told } = domain;
  const { profile, manuscript, ...pages } = domain.archive;
  return {
    ...domain,
    ...(todos && { todos: follow(todos) }),
    ...(told && { told: follow(told) }),
    archive: {
      ...follow(pages),
      ...(profile && {
        profile: { ...follow(profile), ...(profile.name && { name: profile.name }) },
      }),
      ...(manuscript && { manuscript }),
    },
  };
}
