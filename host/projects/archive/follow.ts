import { uniteRoles } from '../../../lib/archive/people';
import { volumeNumber } from '../../../lib/archive/plotVolumes';
import { type Met, meet, thingsIn } from '../../../lib/archive/told';
import type {
  ArchiveRole,
  PlotDoc,
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
  ToldThings,
  WorldRule,
} from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';

type Keyed = Met & { readonly key: string };

/** Volumes and acts are numbered by their places, which change. Each keeps the number that it first had. */
function withIds(
  met: readonly Met[],
  rows: readonly Told[],
  prefixOf: (thing: Told) => string,
): readonly Keyed[] {
  const taken = new Set([...rows.map(({ key }) => key), ...met.map(({ former }) => former?.key)]);
  return met.map((one) => {
    const known = one.key ?? one.former?.key;
    const prefix = prefixOf(one.thing);
    let number = Number(/[0-9]+$/.exec(one.thing.key));
    while (!known && taken.has(`${prefix}${number}`)) number += 1;
    const key = known ?? `${prefix}${number}`;
    taken.add(key);
    return { ...one, key };
  });
}

const withNames = (met: readonly Met[]): readonly Keyed[] =>
  met.map((one) => ({ ...one, key: one.key ?? one.thing.name }));

/** By what the archive knows all that the documents tell of, or is to know it. */
export function meetDocuments(
  { archive, told }: Pick<ProjectDomain, 'archive' | 'told'>,
  now: ToldThings,
) {
  const rows = thingsIn(archive);
  const before = told ?? rows;
  const volumes = withIds(
    meet(now.volumes, before.volumes, rows.volumes),
    rows.volumes,
    () => 'vol',
  );
  const ids = new Map(volumes.map(({ thing, key }) => [thing.key, key]));
  const acts = now.acts.map((act) => ({ ...act, within: ids.get(act.within ?? '') }));
  // An act of which only the agent has told is the one at its place.
  const written = rows.acts.filter(({ source }) => source);
  return {
    roles: withNames(meet(now.roles, before.roles, rows.roles)),
    rules: withNames(meet(now.rules, before.rules, rows.rules)),
    volumes,
    acts: withIds(meet(acts, before.acts, rows.acts), written, ({ within }) => `${within}-act`),
  };
}

type Meeting = ReturnType<typeof meetDocuments>;

const keysOf = (met: readonly Keyed[]) => {
  const keys = new Map(met.map(({ thing, key }) => [thing.key, key]));
  return (key: string) => keys.get(key) ?? key;
};

/** What the documents tell under the names and ids by which the archive knows it. */
export function asArchived(
  { characters, settings, plot, ...others }: ProjectArchive,
  { roles, rules, volumes, acts }: Meeting,
): ProjectArchive {
  const [personOf, ruleOf] = [keysOf(roles), keysOf(rules)];
  const [volumeOf, actOf] = [keysOf(volumes), keysOf(acts)];
  const people = characters?.roles?.map((person) => {
    const name = personOf(person.name);
    // What the documents took for the position must not be read so again.
    return { ...person, name, ...(name === person.title && { title: person.name }) };
  });
  return {
    ...others,
    ...(settings?.rules && {
      settings: { rules: settings.rules.map((rule) => ({ ...rule, title: ruleOf(rule.title) })) },
    }),
    ...(people && { characters: { roles: uniteRoles(people) } }),
    ...(plot?.volumes && {
      plot: {
        volumes: plot.volumes.map((volume) => ({
          ...volume,
          id: volumeOf(volume.id),
          ...(volume.acts && { acts: volume.acts.map((act) => ({ ...act, id: actOf(act.id) })) }),
        })),
      },
    }),
  };
}

/** The rows under the names that their documents give them now, unless the agent has called them otherwise. */
function followNames<Row extends ArchiveRole | WorldRule>(
  rows: readonly Row[],
  met: readonly Keyed[],
  nameOf: (row: Row) => string,
  call: (row: Row, name: string) => Row,
) {
  const byName = new Map(rows.toReversed().map((row) => [nameOf(row), row]));
  const renamed = new Map<string, string>();
  const followed = new Map<string, Row>();
  for (const { thing, former, key } of met) {
    const row = byName.get(key);
    if (!row || followed.has(key)) continue;
    // A report may have told of it by the new name already.
    const double = byName.get(thing.name);
    const isRenamed =
      former && former.name !== thing.name && key === former.name && !double?.source;
    if (isRenamed) renamed.set(key, thing.name);
    const name = isRenamed ? thing.name : key;
    followed.set(key, {
      ...call({ ...row, ...(isRenamed && double) }, name),
      source: thing.source,
    });
  }
  const doubles = new Set(renamed.values());
  return {
    rows: rows
      .filter((row) => !doubles.has(nameOf(row)))
      .map((row) => followed.get(nameOf(row)) ?? row),
    renamed,
    told: met.map(({ thing, key }) => ({ ...thing, key: renamed.get(key) ?? key })),
  };
}

/** The volumes with the numbers, documents and places that they have now. */
function followVolumes(
  rows: readonly PlotVolume[],
  met: readonly Keyed[],
  read: readonly PlotVolume[],
): PlotVolume[] {
  const sources = new Map(met.map(({ key, thing }) => [key, thing.source]));
  const isMoved = ({ thing, former }: Met) => former && former.within !== thing.within;
  const moved = new Map(met.filter(isMoved).map(({ key, thing }) => [key, thing.within]));
  const all = rows.flatMap(({ acts = [] }) => acts);
  const ids = new Set(rows.map(({ id }) => id));
  // The agent may have merged a volume into another one, with its documents. One file may outline them all.
  const placeOf = ({ source }: PlotDoc) => `${source?.file}#${source?.heading}`;
  const merged = new Set(
    read.flatMap(({ id, docs = [] }) => (ids.has(id) ? [] : docs.map(placeOf))),
  );
  return rows.map((row) => {
    const { title, docs } = read.find(({ id }) => id === row.id) ?? {};
    const [number, former] = [title, row.title].map(volumeNumber);
    const acts = [
      ...(row.acts ?? []).filter(({ id }) => !moved.has(id)),
      ...all.filter(({ id }) => moved.get(id) === row.id),
    ].map((act) => ({ ...act, source: sources.get(act.id) ?? act.source }));
    return {
      ...row,
      ...(number && former && number !== former && { title }),
      ...((row.acts || acts.length > 0) && { acts }),
      ...(docs && {
        docs: [...docs, ...(row.docs ?? []).filter((doc) => merged.has(placeOf(doc)))],
      }),
    };
  });
}

/**
 * The archive with the names and places that the documents give to its rows now. It comes behind the reports
 * of a round: one that gives somebody the same new name looks for the old one.
 */
export function followNamesAndPlaces(
  domain: ProjectDomain,
  { archive: documents, told: now = thingsIn(documents) }: ProjectDomain,
): ProjectDomain {
  const meeting = meetDocuments(domain, now);
  const { characters, settings, plot } = domain.archive;
  const people = followNames(
    characters?.roles ?? [],
    meeting.roles,
    ({ name }) => name,
    (row, name) => ({ ...row, name }),
  );
  const rules = followNames(
    settings?.rules ?? [],
    meeting.rules,
    ({ title }) => title,
    (row, title) => ({ ...row, title }),
  );
  const { volumes = [] } = asArchived(documents, meeting).plot ?? {};
  const archive = {
    ...domain.archive,
    ...(characters?.roles && { characters: { ...characters, roles: people.rows } }),
    ...(settings?.rules && { settings: { ...settings, rules: rules.rows } }),
    ...(plot?.volumes && {
      plot: { ...plot, volumes: followVolumes(plot.volumes, meeting.acts, volumes) },
    }),
  };
  const withKey = ({ thing, key }: Keyed) => ({ ...thing, key });
  const told = {
    roles: people.told,
    rules: rules.told,
    volumes: meeting.volumes.map(withKey),
    acts: meeting.acts.map(withKey),
  };
  if (people.renamed.size === 0) return { ...domain, archive, told };
  const followed = structuredClone({ ...domain, archive, told });
  for (const [from, to] of people.renamed) renameForOthers(followed, from, to);
  return followed;
}
