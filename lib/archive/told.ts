import { groupBy } from '../../shared/groupBy';
import type {
  ArchiveSource,
  PlotVolume,
  ProjectArchive,
  Told,
  ToldThings,
} from '../../shared/records/archive';
import { actName, volumeName, volumeNumberAt } from './plotVolumes';

export const placeKey = (source?: ArchiveSource) => source && `${source.file}#${source.heading}`;

/** More facts than these need not be known of something to tell what it is. */
const TELLING_FACTS = 20;

/** What texts say, each fact in a line of its own. */
export function factsIn(texts: readonly string[]): string {
  const facts = texts.flatMap((text) => text.split(/[\s，。；,;]+/));
  return [...new Set(facts)]
    .filter((fact) => fact.length > 1)
    .slice(0, TELLING_FACTS)
    .join('\n');
}

const sourceOf = ({ docs = [], acts = [] }: PlotVolume) =>
  [...docs, ...acts].find(({ source }) => source)?.source;

/** Without a name of its own, a volume goes by what happens in it: others come before it, and change its number. */
function volumeIn(volume: PlotVolume): Told {
  const { id, subtitle, acts = [], docs = [] } = volume;
  const source = sourceOf(volume);
  // Where only the agent has told of it, it may have an id of any form.
  if (!source && subtitle)
    return { key: id, name: subtitle, trait: volumeName(volume), within: '' };
  // The first programs did not keep where acts are told.
  const told = acts.filter(({ source }) => source);
  // An outline of the whole work may stand behind any volume.
  const own = docs.filter((doc) => volumeNumberAt(doc.source) === volumeNumberAt(source));
  const trait = [...told.map(actName), ...own.map(({ note }) => note)].filter(Boolean).join('\n');
  const called = volumeName(volume);
  const name = /^卷[0-9]+$/.test(called) && trait ? trait : called;
  return { key: id, name, ...(trait && { trait }), source, within: '' };
}

export const inEachList = (find: (list: keyof ToldThings) => readonly Told[]): ToldThings => ({
  roles: find('roles'),
  rules: find('rules'),
  volumes: find('volumes'),
  acts: find('acts'),
});

/** Whatever the documents tell of, or an archive has, in its order. */
export function thingsIn({ characters, settings, plot }: ProjectArchive): ToldThings {
  const volumes = plot?.volumes ?? [];
  return {
    roles: (characters?.roles ?? []).map(({ name, title, source, facts: said = '' }) => {
      const facts = said.replaceAll(name, '');
      const trait = title ?? facts;
      return { key: name, name, ...(trait && { trait }), ...(facts && { facts }), source };
    }),
    rules: (settings?.rules ?? []).map(({ title, note = '', subrules = [], source }) => {
      const trait = note.replaceAll(title, '');
      const facts = factsIn([trait, ...subrules.flatMap((part) => [part.title, part.note ?? ''])]);
      return { key: title, name: title, ...(trait && { trait }), ...(facts && { facts }), source };
    }),
    volumes: volumes.map(volumeIn),
    acts: volumes.flatMap(({ id, acts = [] }) =>
      acts.map((act) => ({ key: act.id, name: actName(act), source: act.source, within: id })),
    ),
  };
}

/**
 * What the documents tell now, and behind it what they no longer tell of: it loses its place there, and is forgotten
 * once the archive lacks it. What only the agent tells of is never among this.
 */
export function rememberGone(
  now: ToldThings,
  before: ToldThings | undefined,
  archive: ProjectArchive,
): ToldThings {
  const rows = thingsIn(archive);
  return inEachList((list) => {
    const present = new Set(now[list].map(({ key }) => key));
    const known = new Set(rows[list].map(({ key }) => key));
    const former = before?.[list].filter(({ key }) => !present.has(key)) ?? [];
    const gone: readonly Told[] = former.map(({ source: _, ...thing }) => thing);
    return [...now[list], ...gone].filter(({ key, source }) => source || known.has(key));
  });
}

/** A document of one's own mostly bears the name, and gets the new one too. */
export const hasOwnDocument = ({ within, name, source }: Told) =>
  within === undefined && source?.file.includes(name);
const placeOf = ({ within, name, source }: Told) => within ?? source?.file.replaceAll(name, '');

/**
 * A boatman is no doctor, but 洛恩的妹妹 may be 沈砚的妹妹 by now. Chinese leaves no spaces between words: two
 * neighbouring characters stand for one.
 */
export function contradict({ trait: one }: Told, { trait: other }: Told): boolean {
  if (!one || !other || one === other) return false;
  for (let at = 0; at < one.length - 1; at += 1) {
    const word = one.slice(at, at + 2);
    if (!word.includes('\n') && other.includes(word)) return false;
  }
  return true;
}

const factsOf = ({ facts, trait = '' }: Told): ReadonlySet<string> =>
  new Set(factsIn([facts ?? trait]).match(/.+/g));

/** How much is told of both. */
export function countFacts(one: Told, other: Told): number {
  const known = factsOf(one);
  return [...factsOf(other)].filter((fact) => known.has(fact)).length;
}

/** What is told of more than so many, such as "待补充", tells nobody from others. */
const MANY = 10;

/** Finds the facts that are told of another as well, by the things of which they are told. */
function sharedWith<T extends Told>(things: readonly T[]) {
  const tell = (thing: T) => Array.from(factsOf(thing), (fact) => ({ fact, thing }));
  // Where all are told of as before, nobody asks.
  let telling: ReadonlyMap<string, readonly { readonly thing: T }[]> | undefined;
  return (other: Told) => {
    telling ??= groupBy(things.flatMap(tell), ({ fact }) => fact);
    const told = [...factsOf(other)].map((fact) => telling?.get(fact) ?? []);
    const shared = told.filter(({ length }) => length <= MANY).flat();
    return groupBy(shared, ({ thing }) => thing);
  };
}

/** Whether so many are most of what is told of one: of several acts, some may be new. */
const isMost = (shared: number, one: Told, other: Told): boolean =>
  shared * 2 > Math.min(factsOf(one).size, factsOf(other).size);

/** Finds the only one of these that is most like another. */
export function likestOf<T extends Told>(things: readonly T[]) {
  const shared = sharedWith(things);
  return (thing: T): T | undefined => {
    const like = [...shared(thing)].filter(([other, { length }]) => isMost(length, thing, other));
    const [first, second] = like.sort(([, a], [, b]) => b.length - a.length);
    return first?.[1].length === second?.[1].length ? undefined : first?.[0];
  };
}

/** Whoever is described otherwise is somebody else. */
const isOther = (one: Told, other: Told): boolean =>
  contradict(one, other) ||
  Boolean(one.facts && other.facts && !isMost(countFacts(one, other), one, other));

/**
 * Whoever bears a name now may be another than who bore it: then one of them is described as somebody else is.
 * One fact is less than a name, since positions change hands.
 */
function findTaken<T extends Told>(now: readonly T[], before: readonly T[]) {
  const [toldNow, toldBefore] = [sharedWith(now), sharedWith(before)];
  return (thing: T, was: T): boolean => {
    if (thing.facts === was.facts && thing.trait === was.trait) return false;
    const [present, former] = [toldNow(was), toldBefore(thing)];
    const own = present.get(thing)?.length ?? 0;
    return [...present.values(), ...former.values()].some(({ length }) => length > own + 1);
  };
}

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
 * Which of the things that the documents told of before each one is that they tell of now. It is known by its name,
 * unless most of what they told of it is told of another one; else by what they tell, or by its place. Else it stands
 * between the same neighbours, if as many have come there as have gone.
 */
export function knowAgain<T extends Told>(
  now: readonly T[],
  before: readonly T[],
): ReadonlyMap<T, T> {
  const known = new Map<T, T>();
  const found = new Set<T>();
  const know = (thing: T, was: T) => {
    known.set(thing, was);
    found.add(was);
  };
  const pair = (
    traceOf: (thing: T) => string | undefined,
    isAnother: (thing: T, was: T) => boolean,
  ) => {
    const gone = groupBy(
      before.filter((thing) => !found.has(thing)),
      traceOf,
    );
    const left = now.filter((thing) => !known.has(thing));
    for (const [trace, came] of groupBy(left, traceOf)) {
      const former = gone.get(trace) ?? [];
      if (!trace || came.length !== former.length) continue;
      for (const [index, thing] of came.entries()) {
        const was = former[index];
        if (was && !isAnother(thing, was)) know(thing, was);
      }
    }
  };
  const isTaken = findTaken(now, before);
  pair((thing) => `${placeOf(thing)} ${thing.name}`, isTaken);
  if (known.size === now.length) return known;
  pair(({ name }) => name, isTaken);
  const came = now.filter((thing) => !known.has(thing));
  const formerOf = likestOf(before.filter((thing) => !found.has(thing)));
  const presentOf = likestOf(came);
  for (const thing of came) {
    const was = formerOf(thing);
    if (was && presentOf(was) === thing) know(thing, was);
  }
  // A document that tells of one thing alone tells of the same under another heading.
  const files = groupBy([...before, ...now], ({ source }) => source?.file);
  pair(({ source }) => (files.get(source?.file)?.length === 2 ? source?.file : ''), isOther);
  const gaps = new Map([
    ...gapsIn(before, (thing) => (found.has(thing) ? thing : undefined)),
    ...gapsIn(now, (thing) => known.get(thing)),
  ]);
  pair((thing) => gaps.get(thing), isOther);
  return known;
}
