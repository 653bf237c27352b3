import { groupBy } from '../../shared/groupBy';
import type { ProjectArchive, Told, ToldThings } from '../../shared/records/archive';
import { actName, volumeName } from './plotVolumes';

/** The people, rules, volumes and acts of an archive, or of what the documents tell, in their order. */
export function thingsIn({ characters, settings, plot }: ProjectArchive): ToldThings {
  const { roles = [] } = characters ?? {};
  const { rules = [] } = settings ?? {};
  const { volumes = [] } = plot ?? {};
  return {
    roles: roles.map(({ name, title: position, source }) => ({
      key: name,
      name,
      position,
      source,
    })),
    rules: rules.map(({ title, source }) => ({ key: title, name: title, source })),
    volumes: volumes.map((volume) => {
      const [source] = [...(volume.docs ?? []), ...(volume.acts ?? [])].flatMap(
        (part) => part.source ?? [],
      );
      return { key: volume.id, name: volumeName(volume), source, within: '' };
    }),
    acts: volumes.flatMap(({ id, acts = [] }) =>
      acts.map((act) => ({ key: act.id, name: actName(act), source: act.source, within: id })),
    ),
  };
}

/** A document of one's own mostly bears the name, and gets the new one too. */
const hasOwnDocument = ({ within, name, source }: Told) =>
  within === undefined && source?.file.includes(name);
const placeOf = ({ within, name, source }: Told) => within ?? source?.file.replaceAll(name, '');

const contradict = (one: Told, other: Told) =>
  one.position && other.position && one.position !== other.position;

/** Finds for each thing what it stands behind, by what is known of the others. */
function gapsIn<T extends Told>(things: readonly T[], knownAs: (thing: T) => T | undefined) {
  const neighbours = new Map<string | undefined, string>();
  const gaps = new Map<T, string>();
  for (const thing of things) {
    const place = placeOf(thing);
    const known = knownAs(thing);
    if (!known) gaps.set(thing, `${place} ${neighbours.get(place)}`);
    else if (!hasOwnDocument(thing)) neighbours.set(place, known.key);
  }
  return gaps;
}

/**
 * Which of the things that the documents told of before each one is that they tell of now. It is known by its
 * name, or by its position. What has another name stands between the same neighbours, if as many have come
 * there as have gone.
 */
export function knowAgain<T extends Told>(
  now: readonly T[],
  before: readonly T[],
): ReadonlyMap<T, T> {
  const known = new Map<T, T>();
  const found = new Set<T>();
  const pair = (traceOf: (thing: T) => string | undefined) => {
    const gone = groupBy(
      before.filter((thing) => !found.has(thing)),
      traceOf,
    );
    const left = now.filter((thing) => !known.has(thing));
    for (const [trace, came] of groupBy(left, traceOf)) {
      const former = gone.get(trace) ?? [];
      const isOrdered = came.length === 1 || !came.some(hasOwnDocument);
      if (!trace || came.length !== former.length || !isOrdered) continue;
      for (const [index, thing] of came.entries()) {
        const was = former[index];
        if (!was || (thing.name !== was.name && contradict(thing, was))) continue;
        known.set(thing, was);
        found.add(was);
      }
    }
  };
  pair((thing) => `${placeOf(thing)} ${thing.name}`);
  if (known.size === now.length) return known;
  pair((thing) => thing.name);
  pair(({ source }) => source && `${source.file}#${source.heading}`);
  pair((thing) => thing.position && `${placeOf(thing)} ${thing.position}`);
  pair((thing) => thing.position);
  const gaps = new Map([
    ...gapsIn(before, (thing) => (found.has(thing) ? thing : undefined)),
    ...gapsIn(now, (thing) => known.get(thing)),
  ]);
  pair((thing) => gaps.get(thing));
  return known;
}

/** One thing of which the documents tell. */
export interface Met {
  readonly thing: Told;
  /** The same at the last look. */
  readonly former?: Told;
  /** By what the archive has it. */
  readonly key?: string;
}

/** Finds in the archive what the documents tell of, also where the agent has given it another name. */
export function meet(
  now: readonly Told[],
  before: readonly Told[],
  rows: readonly Told[],
): readonly Met[] {
  const documented = before.filter(({ source }) => source);
  const known = knowAgain(now, documented);
  const told = new Set(documented.map(({ key }) => key));
  const keys = new Set(rows.map(({ key }) => key));
  const others = rows.filter(({ key }) => !told.has(key));
  const isSamePlace = (one: Told, other: Told) =>
    one.source?.file === other.source?.file && one.source?.heading === other.source?.heading;
  const find = (isSame: (row: Told) => unknown) => others.find(isSame)?.key;
  return now.map((thing) => {
    const former = known.get(thing);
    if (former && keys.has(former.key)) return { thing, former, key: former.key };
    const { name, position, source } = thing;
    const key =
      find((row) => isSamePlace(row, former ?? thing)) ??
      // What is new in the documents the agent may have told already.
      (former?.name === name ? undefined : find((row) => row.name === name)) ??
      find((row) => row.position === name) ??
      // "老船主（陆崇山）" is one person with two names.
      find((row) => row.name === position && source?.heading.includes(row.name));
    return { thing, former, key };
  });
}
