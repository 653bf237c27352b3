import { uniteRoles } from '../../../lib/archive/people';
import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import type { ArchiveRole } from '../../../shared/records/archive';

const isSamePlace = (source: unknown, other: unknown) =>
  isRecord(source) &&
  isRecord(other) &&
  source.file === other.file &&
  source.heading === other.heading;

/**
 * Which row of the archive each person of the documents is. Whoever got another name there is known by
 * the name in the place of the position, or by the heading that tells of this person.
 */
export function pairPeople<T extends JsonRecord>(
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

/** The people of the documents, each by the name that the archive has for this one. */
export function callAsStored(people: readonly ArchiveRole[], known: unknown): ArchiveRole[] {
  const pairs = pairPeople(people, listOf(known).filter(isRecord));
  const named = people.map((person) => {
    const row = pairs.get(person);
    const name = textOf(row?.name);
    if (!name || name === person.name) return person;
    // What the documents took for a name, or for the position, must not be read so again.
    const title = textOf(row?.title) ?? (person.title === name ? person.name : person.title);
    return { ...person, name, ...(title && { title }) };
  });
  return uniteRoles(named);
}
