import { inPlainList, readTitle, titleBelow, withPartsBelow } from '../../../lib/archive/ruleParts';
import { inEachList, placeKey, rememberGone } from '../../../lib/archive/told';
import type {
  ArchiveRole,
  ArchiveSource,
  ProjectDomain,
  Told,
  ToldThings,
  WorldRule,
} from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';
import { followSaid, saidOf } from './digest';
import { ACT_MEMBERS, actsById, followVolumes, repeatedFacts } from './followVolumes';
import {
  type Listed,
  type Place,
  placesOf,
  placesSaying,
  placesWith,
  withMentions,
} from './listed';
import { asArchived, type Met, meetDocuments } from './meet';
import { insertRows, mergeSkeleton } from './merge';
import type { Skeleton } from './skeleton';

/** What the archive says of a rule or a part of one that the documents may say too. */
const RULE_MEMBERS = ['note', 'detail'] as const;

/**
 * How the archive is to call each of them now. What the agent has called otherwise, or put below another rule, stays
 * so; what has parts that only the agent tells of can be no part itself.
 */
function namesNow(
  met: readonly Met[],
  canStandBelow: (part: string, rule: Met) => boolean = () => false,
): (one: Met) => string {
  const rules = new Map(met.map((one) => [one.thing.key, one]));
  const before = new Map(
    met.map(({ former, key }) => [former?.below === undefined && former?.name, key]),
  );
  const nameOf = ({ thing, former, key }: Met): string => {
    const { title, below } = readTitle(key);
    const name = title === (former ?? thing).name ? thing.name : title;
    const rule = rules.get(thing.below ?? '');
    const stood = former ? former.below && (before.get(former.below) ?? former.below) : rule?.key;
    const next = rule && nameOf(rule);
    const isFree =
      next === undefined ||
      (readTitle(next).below === undefined && canStandBelow(key, rule as Met));
    // The agent has put others in place of the rule, and its new section stands beside these.
    const own = former || isFree ? below : undefined;
    return titleBelow(below === stood && isFree ? next : own, name);
  };
  return nameOf;
}

/** Who has a new name that nobody else has, or that its bearer gives up for another one. */
function renamedAmong(
  met: readonly Met[],
  nameNow: (one: Met) => string,
): ReadonlyMap<string, string> {
  let renamed = met.filter((one) => one.key && nameNow(one) !== one.key);
  for (let count = -1; count !== renamed.length; ) {
    count = renamed.length;
    const others = new Set(renamed);
    const taken = new Set(met.filter((one) => !others.has(one)).map(({ key }) => key));
    renamed = renamed.filter((one) => !taken.has(nameNow(one)));
  }
  return new Map(renamed.map((one) => [one.key, nameNow(one)]));
}

/** Who has no place of one's own any more, and notes tell of under a former name: the author has taken the new one back. */
function takenBack(met: readonly Met[], told: readonly Told[] = [], listed: Listed) {
  const present = new Set(met.flatMap(({ key, thing }) => [key, thing.name]));
  const left = told.filter(({ key, dropped }) => !present.has(key) && !dropped);
  return left.flatMap((thing) => {
    const isListed = (name: string) =>
      placesOf({ key: name, name, trait: thing.trait }, listed).length > 0;
    const name = thing.formerly?.findLast((one) => !present.has(one) && isListed(one));
    return name && !isListed(thing.key) ? [[thing.key, name] as const] : [];
  });
}

/**
 * Every place that the archive names, where its heading is now: with the row that the documents tell there, else in
 * the document that tells of the same as the old one, else where the only heading of that name is. If it is nowhere,
 * then where notes say most of whoever was told of below it.
 */
function goAlong(met: readonly Met[], listed: Listed) {
  const places = new Map(met.map(({ thing, former }) => [placeKey(former?.source), thing.source]));
  const placeNow = (before: ArchiveSource, thing: Told): ArchiveSource | undefined => {
    const headings = placesWith(before.heading, listed).filter((place) => place.as === 'heading');
    const named = placesOf({ ...thing, source: { ...before, heading: thing.name } }, listed);
    const isThere = ({ source }: Place) => source.file === before.file;
    if (headings.some(isThere)) return before;
    const telling = [
      headings,
      named.filter((place) => place.trait),
      named,
      placesSaying(thing, listed),
    ];
    const [place] = telling.find(({ length }) => length === 1) ?? [];
    return place?.source;
  };
  return <Row extends { readonly source?: ArchiveSource }>(
    row: Row,
    name: string,
    trait = '',
  ): Row => {
    const { source: before } = row;
    const source =
      before && (places.get(placeKey(before)) ?? placeNow(before, { key: name, name, trait }));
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
  renamed: ReadonlyMap<string, string>,
  nameOf: (row: Row) => string,
  call: (row: Row, name: string) => Row,
  follow: (row: Row) => Row,
  isChosen: (name: string) => boolean = () => false,
) {
  const standing = new Map(rows.map((row) => [nameOf(row), row]));
  const read = new Map(documented.toReversed().map((row) => [nameOf(row), row]));
  // Texts may still say what a table said. Whose part documents don't tell has the one that was told.
  const telling = new Map(
    met.map(({ thing, former, key }) => {
      const [row, now] = [standing.get(key), read.get(thing.key)];
      const unsaid = members.filter((member) => now?.[member] === undefined);
      const before = Object.entries(saidOf(row, unsaid)).flatMap(([member, digest]) => {
        const value = row?.[member as keyof Row];
        const isStillSaid = member === 'kind' || thing.facts?.includes(String(value));
        return isStillSaid && digest === former?.said?.[member] ? [[member, value]] : [];
      });
      return [thing.key, { ...now, ...Object.fromEntries(before) } as Row];
    }),
  );
  const sayNow = (row: Row, { thing, former }: Met): Row =>
    followSaid(row, members, former?.said, telling.get(thing.key));
  const metAs = new Map(met.toReversed().map((one) => [one.key, one]));
  // A report may have told of somebody by the new name already. Else somebody who has gone had the same.
  const given = new Set(renamed.values());
  const doubles = new Map(rows.flatMap((row) => (row.source ? [] : [[nameOf(row), row]])));
  const followed = rows.flatMap((row) => {
    const former = nameOf(row);
    if (given.has(former) && !renamed.has(former)) return [];
    const name = renamed.get(former) ?? former;
    const one = metAs.get(former);
    const source = one?.thing.source;
    const reported = name === former || renamed.has(name) ? undefined : doubles.get(name);
    const said = one ? sayNow(row, one) : row;
    return [call({ ...said, ...reported, ...(source && { source }) }, name)];
  });
  const told = met.map(({ thing, former, key }): Told => {
    const name = renamed.get(key) ?? (key || thing.key);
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
  const names = new Set(told.map(({ key }) => key));
  const found = new Set(followed.filter((row) => !names.has(nameOf(row))));
  // Its section may have got a document.
  const placesOfRow = (row: Row) =>
    [row.source, follow(row).source].filter((place) => place?.heading === row.source?.heading);
  const taken = new Set([...found].flatMap(placesOfRow).map(placeKey));
  const present = met.flatMap((one, index) => {
    const { thing, former } = one;
    const name = told[index]?.key ?? '';
    const row = read.get(thing.key);
    const isNew =
      (!former || former.dropped) && !taken.has(placeKey(row?.source)) && !isChosen(name);
    // What a look has dropped comes back with all that was known of it.
    const known = former?.dropped && sayNow(former.dropped as Row, one);
    const come = row && isNew ? call(mergeSkeleton(row, known), name) : [];
    return whole.get(name) ?? come;
  });
  const all = insertRows(followed, present, (row) => whole.get(nameOf(row)));
  return { rows: all.map((row) => (found.has(row) ? follow(row) : row)), told, renamed };
}

/** The rules and their parts, wherever they stand now. */
function followRules(
  { archive, told }: ProjectDomain,
  documented: readonly WorldRule[],
  met: readonly Met[],
  follow: ReturnType<typeof goAlong>,
  hasReported: boolean,
) {
  const before = new Map(told?.rules.map((thing) => [thing.key, thing.said]));
  const rows = inPlainList(archive.settings?.rules);
  const isTheirs = (row: WorldRule) => {
    const said = before.get(row.title);
    return (
      said !== undefined &&
      Object.entries(saidOf(row, RULE_MEMBERS)).every(([member, digest]) => said[member] === digest)
    );
  };
  const withOwnParts = new Set(
    rows.filter((row) => !isTheirs(row)).map(({ title }) => readTitle(title).below),
  );
  const titles = new Set(rows.map(({ title }) => title));
  const places = new Set(rows.map(({ source }) => placeKey(source)));
  /** What the agent has struck, or put others in place of, holds no part. */
  const isShown = ({ thing, former, key }: Met) =>
    titles.has(key) ||
    ((!former || former.dropped !== undefined) && !places.has(placeKey(thing.source)));
  const nameNow = namesNow(met, (part, rule) => !withOwnParts.has(part) && isShown(rule));
  const renamed = new Map(renamedAmong(met, nameNow));
  const metAs = new Set(met.map(({ key }) => key));
  for (const row of rows) {
    const { title, below = '' } = readTitle(row.title);
    const rule = renamed.get(below);
    // What only the agent tells of goes along with its rule.
    if (rule && !metAs.has(row.title)) renamed.set(row.title, titleBelow(rule, title));
  }
  return followRows(
    rows,
    inPlainList(documented),
    RULE_MEMBERS,
    met,
    renamed,
    ({ title }) => title,
    ({ subrules, ...row }, title) => ({
      ...row,
      title,
      ...(subrules && { subrules: subrules.map((part) => follow(part, part.title, part.note)) }),
    }),
    (row) => follow(row, readTitle(row.title).title, row.note),
    // Whoever reports parts of a rule has chosen which of the others stand beside them.
    (name) => hasReported && withOwnParts.has(readTitle(name).below),
  );
}

/**
 * The archive with the names and places that the documents give to its rows now. It comes behind the reports
 * of a round: one that gives somebody the same new name looks for the old one.
 */
export function followNamesAndPlaces(
  domain: ProjectDomain,
  skeleton: Skeleton,
  hasReported: boolean,
): ProjectDomain {
  const { listed } = skeleton;
  const documents = skeleton.domain.archive;
  const met = meetDocuments(domain, documents, listed);
  const follow = goAlong([...met.roles, ...met.rules, ...met.volumes], listed);
  const { characters, settings, plot } = domain.archive;
  const renamed = new Map([
    ...takenBack(met.roles, domain.told?.roles, listed),
    ...renamedAmong(met.roles, namesNow(met.roles)),
  ]);
  const people = followRows(
    characters?.roles ?? [],
    documents.characters?.roles ?? [],
    ['kind', 'title', 'motivation', 'arc'],
    met.roles,
    renamed,
    ({ name }) => name,
    ({ facts: _, aliases: __, isNoted: ___, ...row }, name) => ({ ...row, name }),
    (row) => follow(row, row.name, row.title),
  );
  const documented = documents.settings?.rules ?? [];
  const rules = followRules(domain, documented, met.rules, follow, hasReported);
  const { volumes: read = [] } = asArchived(documents, met).plot ?? {};
  const outlines = new Map(documents.plot?.volumes?.map((volume) => [volume.id, volume]));
  const volumes = plot?.volumes && followVolumes(domain, met, read, outlines, follow);
  const archive = {
    ...domain.archive,
    ...(characters?.roles && { characters: { ...characters, roles: people.rows } }),
    ...(settings?.rules && { settings: { ...settings, rules: withPartsBelow(rules.rows) } }),
    ...(volumes && { plot: { ...plot, volumes } }),
  };
  const acts = actsById(read);
  const present: ToldThings = {
    roles: people.told,
    rules: rules.told,
    volumes: met.volumes.map((one) => {
      const row = volumes?.find(({ id }) => id === one.key);
      return { ...one.thing, key: one.key, said: repeatedFacts(row, outlines.get(one.thing.key)) };
    }),
    acts: met.acts.map(({ thing, key }) => ({
      ...thing,
      key,
      said: saidOf(acts.get(key), ACT_MEMBERS),
    })),
  };
  const mentioned = inEachList((list) => present[list].map((one) => withMentions(one, listed)));
  const told = rememberGone(mentioned, domain.told, archive);
  const titles = Array.from(rules.renamed, (names) => names.map((name) => readTitle(name).title));
  const called = new Map([...(titles as [string, string][]), ...renamed]);
  if (called.size === 0) return { ...domain, archive, told };
  const followed = structuredClone({ ...domain, archive, told });
  renameForOthers(followed, called);
  return followed;
}
