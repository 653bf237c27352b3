import { isGone, pairRenamed } from '../../../lib/archive/pairRenamed';
import { uniteRoles } from '../../../lib/archive/people';
import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import type { ArchiveRole, ProjectArchive } from '../../../shared/records/archive';

const isSamePlace = (source: unknown, other: unknown) =>
  isRecord(source) &&
  isRecord(other) &&
  source.file === other.file &&
  source.heading === other.heading;

/**
 * Whoever is called otherwise in the archive is known by the name in the place of the position, or by
 * the heading that tells of this person.
 */
function pairByName<T extends JsonRecord>(
  people: readonly ArchiveRole[],
  known: readonly T[],
): ReadonlyMap<ArchiveRole, T> {
  const names = new Set<unknown>(people.map(({ name }) => name));
  const rows = new Map<unknown, T>(known.toReversed().map((row) => [row.name, row]));
  const renamed = new Set(known.filter(({ name }) => !names.has(name)));
  const pairs = new Map<ArchiveRole, T>();
  /** "老船主（陆崇山）", while 陆崇山 has no heading beside it, is one person with two names. */
  const byOtherName = ({ title, source }: ArchiveRole) =>
    title !== undefined &&
    source?.heading.includes(title) &&
    !people.some(({ name, source: other }) => name === title && other?.file === source.file)
      ? rows.get(title)
      : undefined;
  for (const person of people) {
    const { name, source } = person;
    const others = [...renamed];
    const row =
      rows.get(name) ??
      byOtherName(person) ??
      others.find(({ title }) => textOf(title) === name) ??
      others.find((other) => isSamePlace(other.source, source));
    if (!row) continue;
    renamed.delete(row);
    pairs.set(person, row);
  }
  return pairs;
}

type KnownPeople = NonNullable<ProjectArchive['characters']>;
type Person = ArchiveRole | JsonRecord;

const fileOf = ({ source }: Person) => (isRecord(source) ? textOf(source.file) : undefined);
/** A person's own document mostly bears the name, and gets the new one too. */
const fileBesideName = (one: Person) => fileOf(one)?.replaceAll(String(one.name), '');
const withTitle = (placeOf: typeof fileOf) => (one: Person) =>
  one.title ? `${placeOf(one)} ${one.title}` : undefined;

/**
 * Which row of the archive each person of the documents is, and who of them has got another name there.
 * Whom the list has left out before is nobody's new name.
 */
export function pairPeople<T extends JsonRecord>(
  people: readonly ArchiveRole[],
  known: readonly T[],
  leftOut: readonly string[] = [],
) {
  const named = pairByName(people, known);
  const found = new Set(named.values());
  const likely = pairRenamed<ArchiveRole, T>(
    people.filter((person) => !named.has(person) && !leftOut.includes(person.name)),
    known.filter((row) => !found.has(row) && !isGone(row) && fileOf(row)),
    [withTitle(fileOf), withTitle(fileBesideName), fileOf, fileBesideName],
  );
  const isSame = ([{ title }, row]: readonly [ArchiveRole, T]) =>
    !title || !row.title || title === row.title;
  const renamed: ReadonlyMap<ArchiveRole, T> = new Map([...likely].filter(isSame));
  const rows: ReadonlyMap<ArchiveRole, T> = new Map([...named, ...renamed]);
  return { rows, renamed };
}

/** The people of the documents, each by the name that the archive has for this one. */
export function callAsStored(
  people: readonly ArchiveRole[],
  { roles, leftOut }: KnownPeople = {},
): ArchiveRole[] {
  const { rows } = pairPeople(people, listOf(roles).filter(isRecord), leftOut);
  const named = people.map((person) => {
    const row = rows.get(person);
    const name = textOf(row?.name);
    if (!name || name === person.name) return person;
    // What the documents took for a name, or for the position, must not be read so again.
    const title = textOf(row?.title) ?? (person.title === name ? person.name : person.title);
    return { ...person, name, ...(title && { title }) };
  });
  return uniteRoles(named);
}
