import { groupBy } from '../../shared/groupBy';
import type {
  ArchiveSource,
  PlotVolume,
  ProjectArchive,
  Told,
  ToldThings,
} from '../../shared/records/archive';
import { actName, volumeName } from './plotVolumes';

export const placeKey = (source?: ArchiveSource) => source && `${source.file}#${source.heading}`;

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
  const trait = [...told.map(actName), ...docs.map(({ note }) => note)].filter(Boolean).join('\n');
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
    roles: (characters?.roles ?? []).map(({ name, title, source }) => {
      const trait = title ?? source?.words?.replaceAll(name, '');
      return { key: name, name, ...(trait && { trait }), source };
    }),
    rules: (settings?.rules ?? []).map(({ title, note, source }) => ({
      key: title,
      name: title,
      ...(note && { trait: note.replaceAll(title, '') }),
      source,
    })),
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
const hasOwnDocument = ({ within, name, source }: Told) =>
  within === undefined && source?.file.includes(name);
const placeOf = ({ within, name, source }: Told) => within ?? source?.file.replaceAll(name, '');

/** The pairs of neighbouring characters in what is said of something: Chinese leaves no spaces between words. */
const wordsOf = ({ trait = '' }: Told): readonly string[] =>
  Array.from(trait.slice(1), (_, at) => trait.slice(at, at + 2)).filter((word) => !/\n/.test(word));

/** A boatman is no doctor, but 洛恩的妹妹 may be 沈砚的妹妹 by now. */
export function contradict(one: Told, { trait: other }: Told): boolean {
  if (!one.trait || !other || one.trait === other) return false;
  return !wordsOf(one).some((word) => other.includes(word));
}

/** How many lines are said of both. */
function countLines({ trait = '' }: Told, other: Told): number {
  const lines = new Set(trait.split('\n'));
  return other.trait?.split('\n').filter((line) => lines.has(line)).length ?? 0;
}

/** How much is said of both in the same words, where that is most of what is said of one. */
function countWords(one: Told, other: Told): number {
  const [words, others] = [new Set(wordsOf(one)), new Set(wordsOf(other))];
  const shared = [...words].filter((word) => others.has(word)).length;
  return shared * 2 > Math.min(words.size, others.size) ? shared : 0;
}

/** The one of which most is said that is said of another as well: of several acts, some may be new. */
function likestOf<T extends Told>(
  things: readonly T[],
  thing: T,
  count: typeof countLines,
): T | undefined {
  const counts = things.map((other) => count(thing, other));
  const most = Math.max(...counts);
  const isAlone = most > 0 && counts.indexOf(most) === counts.lastIndexOf(most);
  return isAlone ? things[counts.indexOf(most)] : undefined;
}

/** Where somebody has got a new name, another may have taken the old one: each is described as before. */
function findTaken<T extends Told>(now: readonly T[], before: readonly T[]) {
  const traitsOfNew = (things: readonly T[], others: readonly T[]) => {
    const names = new Set(others.map(({ name }) => name));
    return new Set(
      things.filter(({ name }) => !names.has(name)).flatMap(({ trait = [] }) => trait),
    );
  };
  const [came, gone] = [traitsOfNew(now, before), traitsOfNew(before, now)];
  return ({ trait }: Told, was: Told): boolean =>
    came.size > 0 && gone.has(trait ?? '') && trait !== was.trait && came.has(was.trait ?? '');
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
 * Which of the things that the documents told of before each one is that they tell of now. It is known by its
 * name, by what is said of it, or by its place. Else it stands between the same neighbours, if as many have come
 * there as have gone.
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
  const pair = (traceOf: (thing: T) => string | undefined, isOther: typeof contradict) => {
    const gone = groupBy(
      before.filter((thing) => !found.has(thing)),
      traceOf,
    );
    const left = now.filter((thing) => !known.has(thing));
    for (const [trace, came] of groupBy(left, traceOf)) {
      const former = gone.get(trace) ?? [];
      // Documents stand in the order of their names, which are others now.
      const isOrdered = came.length === 1 || !came.some(hasOwnDocument);
      if (!trace || came.length !== former.length || !isOrdered) continue;
      for (const [index, thing] of came.entries()) {
        const was = former[index];
        if (was && !isOther(thing, was)) know(thing, was);
      }
    }
  };
  const isTaken = findTaken(now, before);
  pair((thing) => `${placeOf(thing)} ${thing.name}`, isTaken);
  if (known.size === now.length) return known;
  pair(({ name }) => name, isTaken);
  const pairLikest = (isMeant: (thing: T) => unknown, count: typeof countLines) => {
    const described = now.filter((thing) => isMeant(thing) && !known.has(thing));
    const gone = before.filter((thing) => isMeant(thing) && !found.has(thing));
    for (const thing of described) {
      const was = likestOf(gone, thing, count);
      if (was && likestOf(described, was, count) === thing) know(thing, was);
    }
  };
  pairLikest(({ trait }) => trait, countLines);
  pair(({ source }) => placeKey(source), contradict);
  // Neither place nor order tells several apart whose documents have new names as well.
  pairLikest(hasOwnDocument, countWords);
  const gaps = new Map([
    ...gapsIn(before, (thing) => (found.has(thing) ? thing : undefined)),
    ...gapsIn(now, (thing) => known.get(thing)),
  ]);
  pair((thing) => gaps.get(thing), contradict);
  return known;
}
