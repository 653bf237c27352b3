import { volumeNumberAt } from '../../../lib/archive/plotVolumes';
import { titleBelow } from '../../../lib/archive/ruleParts';
import { inEachList, placeKey, rememberGone, thingsIn } from '../../../lib/archive/told';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type {
  ProjectArchive,
  ProjectDomain,
  Told,
  ToldThings,
} from '../../../shared/records/archive';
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

/** Name and position may be the agent's words: where the document still tells of somebody, its own count. */
function asDocumented(rows: readonly Told[], now: readonly Told[]): readonly Told[] {
  const places = new Map(now.map((thing) => [placeKey(thing.source), thing]));
  return rows.map((row) => ({ ...(places.get(placeKey(row.source)) ?? row), key: row.key }));
}

/** The last program kept of the parts of a rule only that there were such. */
function withParts(told: ToldThings): ToldThings {
  const rules = told.rules.flatMap((rule) => {
    const { key, name, source, said = {} } = rule;
    const titles = Object.keys(said).flatMap((member) => member.split('subrules/')[1] ?? []);
    const parts = titles.map((title) => ({
      key: titleBelow(key, title),
      name: title,
      below: name,
      ...(source && { source: { ...source, heading: title } }),
    }));
    return [rule, ...parts];
  });
  return { ...told, rules };
}

/** The archive as this program keeps it: where its rows stood at the last look, they still say. */
export function withTold(stored: ProjectDomain, documents: ProjectArchive): ProjectDomain {
  if (stored.told) return { ...stored, told: withParts(stored.told) };
  const { archive } = stored;
  const { settings, characters, plot } = archive;
  const lists: readonly unknown[] = [settings, characters, plot, ...(plot?.volumes ?? [])];
  const leftOut = new Set(lists.flatMap((list) => (isRecord(list) ? listOf(list.leftOut) : [])));
  const titles = new Map(documents.plot?.volumes?.map(({ id, title }) => [id, title]));
  const isLeftOut = ({ key, name }: Told) => leftOut.has(name) || leftOut.has(titles.get(key));

  const rows = thingsIn(withoutGone(archive));
  // The agent has put the terms of a list in its place, and the volumes in that of an outline of them all.
  const isReplaced = ({ source }: Told, { source: other, within }: Told) =>
    placeKey(source) === placeKey(other) || (within === '' && volumeNumberAt(source) === undefined);
  const recall = (list: readonly Met[], known: readonly Told[]): readonly Told[] =>
    list.flatMap(({ thing, former, key }) => {
      const isMissed = isLeftOut(thing) || known.some((row) => isReplaced(thing, row));
      return former ?? (isMissed ? { ...thing, key } : []);
    });
  const now = thingsIn(documents);
  const before = {
    ...rows,
    roles: asDocumented(rows.roles, now.roles),
    rules: asDocumented(rows.rules, now.rules),
  };
  const met = meetDocuments({ archive, told: before }, documents);
  const told = inEachList((list) => recall(met[list], rows[list]));
  // Whatever a document told of had a heading of that name there.
  const all = thingsIn(archive);
  const former = inEachList((list) =>
    all[list].filter(({ name, source }) => source?.heading.includes(name)),
  );
  return { ...stored, archive: withoutNotes(archive), told: rememberGone(told, former, archive) };
}
