import { inOneWriting } from '../../../lib/archive/oneWriting';
import { uniteRoles } from '../../../lib/archive/people';
import { volumeNumberAt } from '../../../lib/archive/plotVolumes';
import { inPlainList, titleBelow, withPartsBelow } from '../../../lib/archive/ruleParts';
import { contradict, knowAgain, placeKey, thingsIn } from '../../../lib/archive/told';
import type {
  ArchiveRole,
  ProjectArchive,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';
import { type Listed, type Place, placesWith } from './listed';

/** One thing of which the documents tell. */
export interface Met {
  readonly thing: Told;
  /** The same at the last look. */
  readonly former?: Told;
  /** How the archive finds it, or is to find it. Empty while it still calls another one so. */
  readonly key: string;
}

type Found = Omit<Met, 'key'> & { readonly key?: string };

/**
 * Who is known though the documents alone do not tell: the agent has given the row its new name, or the author has
 * taken that back.
 */
function knowRenamed(
  known: ReadonlyMap<Told, Told>,
  documented: readonly Told[],
  rows: readonly Told[],
) {
  const found = new Set(known.values());
  const gone = documented.filter((thing) => !found.has(thing) && thing.within === undefined);
  const places = new Map(gone.map((thing) => [placeKey(thing.source), thing]));
  const bearers = new Set(rows.map(({ key }) => key));
  const called = new Map(
    rows.flatMap((row) => {
      const former = places.get(placeKey(row.source));
      return former && !bearers.has(former.key) ? [[row.name, former] as const] : [];
    }),
  );
  const left = new Map(
    gone.flatMap((thing) => thing.formerly?.map((name) => [name, thing] as const) ?? []),
  );
  return ({ name }: Told) => called.get(name) ?? left.get(name);
}

/** Finds the rows of what the documents tell, also where the agent has given them other names. */
function find(
  now: readonly Told[],
  before: readonly Told[],
  rows: readonly Told[],
  listed: Listed = new Map(),
): readonly Found[] {
  const documented = before.filter(({ source }) => source);
  const byKey = new Map(rows.map((row) => [row.key, row]));
  const told = new Set(documented.map(({ key }) => key));
  const others = rows.filter(({ key }) => !told.has(key));
  const known = knowAgain(now, documented);
  const renamedFrom = knowRenamed(known, documented, rows);
  const came = now.filter((thing) => !known.has(thing) && !renamedFrom(thing));
  // Whom notes still list apart from all these is another one, whatever is told of both.
  const isApart = ({ source, facts = '' }: Place) =>
    !came.some(
      (thing) => thing.source?.file === source.file && facts.includes(inOneWriting(thing.name)),
    );
  const alsoTold = others.map((row) =>
    placesWith(row.name, listed).some(isApart) ? { ...row, facts: '' } : row,
  );
  // None of these had a place among what the documents told.
  const alone = [...before.filter((thing) => thing.dropped), ...alsoTold].map(
    ({ source: _, within: __, ...row }): Told => row,
  );
  const knownByWords = knowAgain(came, alone);
  return now.map((thing) => {
    const again = knownByWords.get(thing);
    const told = again && byKey.get(again.key);
    if (told) {
      // What the agent has read in a list, or in the section of another rule, may have got a place of its own.
      const hasMoved = told.source && placeKey(told.source) !== placeKey(thing.source);
      return { thing, key: told.key, ...(hasMoved && { former: again }) };
    }
    const former = known.get(thing) ?? renamedFrom(thing) ?? again;
    const { source } = former ?? thing;
    // 卷2 may be another one than that which has gone.
    const isSamePlace = (row: Told) =>
      row.source &&
      placeKey(row.source) === placeKey(source) &&
      (former !== undefined || !contradict(row, thing));
    const own = former && byKey.get(former.key);
    // Ids stay with what they name, but the agent may have given a name to somebody else.
    const isByName = former && thing.within === undefined;
    if (own && (!isByName || !own.source || isSamePlace(own))) {
      return { thing, former, key: own.key };
    }
    // Several there are what the agent has made of it, and none is the thing itself.
    const [atPlace, ...further] = (isByName ? rows : others).filter(isSamePlace);
    const row =
      (atPlace && further.length === 0 ? atPlace : undefined) ??
      own ??
      // The agent may have told of it anew, or call it otherwise.
      others.find((row) => inOneWriting(row.name) === inOneWriting(thing.name)) ??
      others.find((row) => row.trait === thing.name);
    return { thing, former, key: row?.key };
  });
}

function named(found: readonly Found[]): readonly Met[] {
  const keys = new Map(found.map(({ thing, key }) => [thing.key, key ?? thing.key]));
  const borne = new Set(found.map(({ key }) => key));
  const nameOf = ({ key, name, below }: Told) => {
    const whole = below === undefined ? key : titleBelow(keys.get(below), name);
    return borne.has(whole) ? '' : whole;
  };
  return found.map((one) => ({ ...one, key: one.key ?? nameOf(one.thing) }));
}

/**
 * Volumes and acts keep the number that they first had, since others come before them. What is new gets its own
 * number: if the agent has told of it already, then by that.
 */
function numbered(
  found: readonly Found[],
  rows: readonly Told[],
  idOf: (thing: Told) => readonly [string, number],
  spoken: readonly (string | undefined)[],
): readonly Met[] {
  const written = rows.filter(({ source }) => source);
  const met = [...written, ...found, ...found.map(({ former }) => former)];
  const taken = new Set([...spoken, ...met.map((one) => one?.key)]);
  return found.map((one) => {
    let [prefix, number] = idOf(one.thing);
    // The agent may have struck its row and told of it anew, in another volume.
    const id = `${prefix}${number}`;
    const isToldAnew = !taken.has(id) && rows.some(({ key }) => key === id);
    const known = one.key ?? (isToldAnew ? id : one.former?.key);
    while (!known && taken.has(`${prefix}${number}`)) number += 1;
    const key = known ?? `${prefix}${number}`;
    taken.add(key);
    return { ...one, key };
  });
}

const droppedFrom = (before: readonly Told[]) =>
  before.flatMap(({ key, dropped }) => (dropped ? key : []));

/** How the archive finds all that the documents tell of, or is to find it. */
export function meetDocuments(
  { archive, told }: Pick<ProjectDomain, 'archive' | 'told'>,
  documents: ProjectArchive,
  listed?: Listed,
) {
  const now = thingsIn(documents);
  const rows = thingsIn(archive);
  const before = told ?? rows;
  const volumes = numbered(
    find(now.volumes, before.volumes, rows.volumes),
    rows.volumes,
    // What comes before the first volume is an outline of the whole work.
    ({ source }) => ['vol', volumeNumberAt(source) ?? 0],
    // The plot lines of a volume that is gone are not those of a new one.
    [
      ...droppedFrom(before.volumes),
      ...(archive.plot?.lines?.map(({ volumeId }) => volumeId) ?? []),
    ].filter((id) => !rows.volumes.some(({ key }) => key === id)),
  );
  const volumeOf = keysOf(volumes);
  const present = now.acts.map((act) => ({ ...act, within: volumeOf(act.within ?? '') }));
  const acts = find(present, before.acts, rows.acts);
  return {
    roles: named(find(now.roles, before.roles, rows.roles, listed)),
    rules: named(find(now.rules, before.rules, rows.rules, listed)),
    volumes,
    acts: numbered(
      acts,
      rows.acts,
      ({ within, key }) => [`${within}-act`, Number(/[0-9]+$/.exec(key))],
      droppedFrom(before.acts),
    ),
  };
}

/** The names and ids of the archive by those that the documents give. */
function keysOf(met: readonly Met[]) {
  const keys = new Map(met.map(({ thing, key }) => [thing.key, key]));
  return (key: string) => keys.get(key) ?? key;
}

/** What the documents tell under the names and ids by which the archive knows it. */
export function asArchived(
  { characters, settings, plot, ...others }: ProjectArchive,
  { roles, rules, volumes, acts }: ReturnType<typeof meetDocuments>,
  known: readonly ArchiveRole[] = [],
): ProjectArchive {
  const [personOf, ruleOf] = [keysOf(roles), keysOf(rules)];
  const [volumeOf, actOf] = [keysOf(volumes), keysOf(acts)];
  const people = characters?.roles?.flatMap(({ facts: _, aliases: __, isNoted, ...person }) => {
    const name = personOf(person.name);
    const title = isNoted && known.find((role) => role.name === name)?.title;
    return name ? { ...person, name, ...(title && { title }) } : [];
  });
  const worldRules = inPlainList(settings?.rules).flatMap((rule) => {
    const title = ruleOf(rule.title);
    return title ? { ...rule, title } : [];
  });
  return {
    ...others,
    ...(settings?.rules && { settings: { rules: withPartsBelow(worldRules) } }),
    ...(people && { characters: { roles: uniteRoles(people) } }),
    ...(plot?.volumes && {
      plot: {
        volumes: plot.volumes.map(({ outline: _, ...volume }) => ({
          ...volume,
          id: volumeOf(volume.id),
          ...(volume.acts && { acts: volume.acts.map((act) => ({ ...act, id: actOf(act.id) })) }),
        })),
      },
    }),
  };
}
