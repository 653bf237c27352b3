import { thingsIn } from '../../../lib/archive/told';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectArchive, ProjectDomain, Told } from '../../../shared/records/archive';
import { type Met, meetDocuments } from './meet';

// An older program did not keep what the documents had told. It noted in its lists what the agent had left out of
// them, and in the source of a row that its document no longer had it.

const withoutNotes = (archive: ProjectArchive): ProjectArchive =>
  JSON.parse(JSON.stringify(archive), (key, value) =>
    key === 'leftOut' || key === 'isGone' ? undefined : value,
  );

const isThere = (row: unknown) => !(isRecord(row) && isRecord(row.source) && row.source.isGone);

const withoutGone = (archive: ProjectArchive): ProjectArchive =>
  JSON.parse(JSON.stringify(archive), (_, value) =>
    Array.isArray(value) ? value.filter(isThere) : value,
  );

/** The archive as this program keeps it: where its rows stood at the last look, they still say. */
export function withTold(stored: ProjectDomain, documents: ProjectArchive): ProjectDomain {
  if (stored.told) return stored;
  const { archive } = stored;
  const { settings, characters, plot } = archive;
  const lists: readonly unknown[] = [settings, characters, plot, ...(plot?.volumes ?? [])];
  const leftOut = new Set(lists.flatMap((list) => (isRecord(list) ? listOf(list.leftOut) : [])));
  const titles = new Map(documents.plot?.volumes?.map(({ id, title }) => [id, title]));
  const isLeftOut = ({ key, name }: Told) => leftOut.has(name) || leftOut.has(titles.get(key));

  const recall = (list: readonly Met[]): readonly Told[] =>
    list.flatMap(({ thing, former, key }) => {
      if (!former) return isLeftOut(thing) ? [{ ...thing, key }] : [];
      // The agent may have called it otherwise.
      const isSamePlace = former.source?.heading === thing.source?.heading;
      return [isSamePlace ? { ...thing, key } : former];
    });
  const { roles, rules, ...others } = thingsIn(withoutGone(archive));
  // What the rows say of somebody may be the agent's words.
  const withoutTrait = ({ trait: _, ...thing }: Told): Told => thing;
  const before = { ...others, roles: roles.map(withoutTrait), rules: rules.map(withoutTrait) };
  const met = meetDocuments({ archive, told: before }, documents);
  const told = {
    roles: recall(met.roles),
    rules: recall(met.rules),
    volumes: recall(met.volumes),
    acts: recall(met.acts),
  };
  return { ...stored, archive: withoutNotes(archive), told };
}
