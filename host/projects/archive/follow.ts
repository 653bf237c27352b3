import { inEachList, placeKey, rememberGone } from '../../../lib/archive/told';
import type {
  ArchiveRole,
  ArchiveSource,
  ProjectDomain,
  Told,
  ToldThings,
  WorldRule,
  WorldSubrule,
} from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';
import { digestOf } from './digest';
import { followVolumes, repeatedFacts } from './followVolumes';
import { filesWith, type Listed, withMentions } from './listed';
import { asArchived, type Met, meetDocuments } from './meet';
import { insertRows } from './merge';
import type { Skeleton } from './skeleton';

type Said = Readonly<Record<string, string>>;

/** What the documents say of one of their rows, but for its name and place. */
function saidOf<Row extends object>(row: Row | undefined, members: readonly (keyof Row)[]): Said {
  const said = members.flatMap((member) =>
    row?.[member] === undefined ? [] : [[member, digestOf(row[member])]],
  );
  return Object.fromEntries(said);
}

/** Who has a new name that nobody else has, or that its bearer gives up for another one. */
function renamedAmong(met: readonly Met[]): readonly Met[] {
  const isRenamed = ({ thing, former, key }: Met) => former?.name === key && thing.name !== key;
  let renamed = met.filter(isRenamed);
  for (let count = -1; count !== renamed.length; ) {
    count = renamed.length;
    const others = new Set(renamed);
    const taken = new Set(met.filter((one) => !others.has(one)).map(({ key }) => key));
    renamed = renamed.filter(({ thing }) => !taken.has(thing.name));
  }
  return renamed;
}

/**
 * What the agent has found in a document goes along with it. When this no longer lists it, it is where the only other
 * one does in the same section, or in any if that is gone.
 */
function goAlong(met: readonly Met[], listed: Listed) {
  const places = new Map(met.map(({ thing, former }) => [placeKey(former?.source), thing.source]));
  const sectionNow = ({ file, heading: before }: ArchiveSource, name: string) => {
    const heading = listed.has(before) ? before : name;
    const own = filesWith(name, listed);
    const [only, ...others] = [...filesWith(heading, listed)].filter((one) => own.has(one));
    return only && others.length === 0 && !own.has(file) ? { file: only, heading } : undefined;
  };
  return <Row extends { readonly source?: ArchiveSource }>(row: Row, name: string): Row => {
    const { source: before } = row;
    const source = before && (places.get(placeKey(before)) ?? sectionNow(before, name));
    return source ? { ...row, source } : row;
  };
}

/**
 * The rows under the names that their documents give them now, unless the agent has called them otherwise. What
 * it has only taken over from the documents, and not said itself, is what they say now.
 */
function followRows<Row extends ArchiveRole | WorldRule>(
  rows: readonly Row[],
  documented: readonly Row[],
  members: readonly (keyof Row)[],
  met: readonly Met[],
  nameOf: (row: Row) => string,
  call: (row: Row, name: string) => Row,
) {
  const telling = new Map(documented.toReversed().map((row) => [nameOf(row), row]));
  const followSaid = (row: Row, { thing, former }: Met): Row => {
    const now = telling.get(thing.key);
    const repeated = Object.entries(saidOf(row, members)).filter(
      ([member, digest]) => digest === former?.said?.[member],
    );
    // The part that somebody plays often stands above all who play it, and not in a document of his own.
    const hasMoved = thing.source?.file !== former?.source?.file;
    const entries = repeated
      .map(([member]) => [member, now?.[member as keyof Row]])
      .filter(([member, value]) => value !== undefined || !(hasMoved && member === 'kind'));
    return { ...row, ...Object.fromEntries(entries) };
  };
  const renamed = new Map(renamedAmong(met).map(({ thing, key }) => [key, thing.name]));
  const metAs = new Map(met.toReversed().map((one) => [one.key, one]));
  // A report may have told of somebody by the new name already. Else somebody who has gone had the same.
  const names = new Set(renamed.values());
  const doubles = new Map(rows.flatMap((row) => (row.source ? [] : [[nameOf(row), row]])));
  const followed = rows.flatMap((row) => {
    const former = nameOf(row);
    if (names.has(former) && !renamed.has(former)) return [];
    const name = renamed.get(former) ?? former;
    const one = metAs.get(former);
    const source = one?.thing.source;
    const reported = name === former || renamed.has(name) ? undefined : doubles.get(name);
    const said = one ? followSaid(row, one) : row;
    return [call({ ...said, ...reported, ...(source && { source }) }, name)];
  });
  const told = met.map(({ thing, former, key }) => {
    const name = renamed.get(key) ?? (key || thing.name);
    const names = new Set([...(former?.formerly ?? []), former?.key ?? name]);
    const formerly = [...names].filter((one) => one !== name);
    return {
      ...thing,
      key: name,
      ...(formerly.length > 0 && { formerly }),
      said: saidOf(telling.get(thing.key), members),
    };
  });
  // Only now is it clear who is new: a report may have told that somebody is called so now.
  const whole = new Map(followed.map((row) => [nameOf(row), row]));
  // A list of those whom the agent has read in it is nobody.
  const found = followed.filter((row) => !metAs.has(nameOf(row)));
  const taken = new Set(found.map(({ source }) => placeKey(source)));
  const present = met.flatMap(({ thing, former }, index) => {
    const name = told[index]?.key ?? '';
    const row = telling.get(thing.key);
    const isNew = row && !former && !taken.has(placeKey(row.source));
    return whole.get(name) ?? (isNew ? call(row, name) : []);
  });
  return {
    rows: insertRows(followed, present, (row) => whole.get(nameOf(row))),
    renamed,
    told,
  };
}

export const partKey = ({ title }: WorldSubrule) => `subrules/${title}`;

/** Where the agent has said something of one part of a rule, the others are still those of the documents. */
function followParts(
  { rows, told }: { readonly rows: readonly WorldRule[]; readonly told: readonly Told[] },
  documented: readonly WorldRule[],
  met: readonly Met[],
  listed: Listed,
) {
  const titles = new Set(rows.map(({ title }) => title));
  /** What the agent has read in a list may be a rule of its own now, and the list no longer has it. */
  const hasLeft = ({ title, source }: WorldSubrule) =>
    source && titles.has(title) && !filesWith(title, listed).has(source.file);
  const telling = new Map(documented.toReversed().map((rule) => [rule.title, rule.subrules]));
  const partsOf = ({ thing }: Met) => telling.get(thing.key) ?? [];
  const metAs = new Map(met.map((one, index) => [told[index]?.key, one]));
  const follow = (rule: WorldRule): WorldRule => {
    const one = metAs.get(rule.title);
    const said = one?.former?.said;
    if (!said || !rule.subrules) return rule;
    const present = new Map(partsOf(one).map((part) => [part.title, part]));
    const isTheirs = (part: WorldSubrule) => digestOf(part) === said[partKey(part)];
    const parts = rule.subrules.flatMap((part) =>
      isTheirs(part) || hasLeft(part) ? (present.get(part.title) ?? []) : part,
    );
    const known = new Map(parts.map((part) => [part.title, part]));
    const shown = partsOf(one).filter((part) => known.has(part.title) || !(partKey(part) in said));
    return { ...rule, subrules: insertRows(parts, shown, ({ title }) => known.get(title)) };
  };
  const followed = rows.map(follow);
  const withParts = (thing: Told): Told => {
    const one = metAs.get(thing.key);
    const said = one && partsOf(one).map((part) => [partKey(part), digestOf(part)]);
    // One that has lost its place there was theirs, as long as the archive has it.
    const left = followed.find(({ title }) => title === thing.key)?.subrules?.map(partKey);
    const former = Object.entries(one?.former?.said ?? {}).filter(([key]) => left?.includes(key));
    return {
      ...thing,
      said: { ...thing.said, ...Object.fromEntries([...former, ...(said ?? [])]) },
    };
  };
  return { rows: followed, told: told.map(withParts) };
}

/**
 * The archive with the names and places that the documents give to its rows now. It comes behind the reports
 * of a round: one that gives somebody the same new name looks for the old one.
 */
export function followNamesAndPlaces(domain: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const { facts, listed } = skeleton;
  const documents = skeleton.domain.archive;
  const met = meetDocuments(domain, documents);
  const follow = goAlong([...met.roles, ...met.rules, ...met.volumes], listed);
  const { characters, settings, plot } = domain.archive;
  const people = followRows(
    characters?.roles?.map((row) => follow(row, row.name)) ?? [],
    documents.characters?.roles ?? [],
    ['kind', 'title', 'motivation', 'arc'],
    met.roles,
    ({ name }) => name,
    ({ facts: _, aliases: __, ...row }, name) => ({ ...row, name }),
  );
  const rules = followRows(
    settings?.rules?.map((row) => follow(row, row.title)) ?? [],
    documents.settings?.rules ?? [],
    ['note', 'detail', 'subrules'],
    met.rules,
    ({ title }) => title,
    (row, title) => ({ ...row, title }),
  );
  const parts = followParts(rules, documents.settings?.rules ?? [], met.rules, listed);
  const { volumes: read = [] } = asArchived(documents, met).plot ?? {};
  const volumes = plot?.volumes && followVolumes(domain, met, read, facts, follow);
  const archive = {
    ...domain.archive,
    ...(characters?.roles && { characters: { ...characters, roles: people.rows } }),
    ...(settings?.rules && { settings: { ...settings, rules: parts.rows } }),
    ...(volumes && { plot: { ...plot, volumes } }),
  };
  const present: ToldThings = {
    roles: people.told,
    rules: parts.told,
    volumes: met.volumes.map((one) => {
      const row = volumes?.find(({ id }) => id === one.key);
      return { ...one.thing, key: one.key, said: repeatedFacts(row, one, facts) };
    }),
    acts: met.acts.map(({ thing, key }) => ({ ...thing, key })),
  };
  const mentioned = inEachList((list) => present[list].map((one) => withMentions(one, listed)));
  const told = rememberGone(mentioned, domain.told, archive);
  if (people.renamed.size === 0) return { ...domain, archive, told };
  const followed = structuredClone({ ...domain, archive, told });
  renameForOthers(followed, people.renamed);
  return followed;
}
