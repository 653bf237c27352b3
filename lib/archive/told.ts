import { groupBy } from '../../shared/groupBy';
import type {
  ArchiveSource,
  PlotDoc,
  PlotVolume,
  ProjectArchive,
  Told,
  ToldThings,
} from '../../shared/records/archive';
import { actName, volumeName } from './plotVolumes';

const placeKey = (source?: ArchiveSource) => source && `${source.file}#${source.heading}`;

/** A document of a volume has no id: it goes by its place. */
export const keyOfDoc = ({ source }: PlotDoc): string | undefined => placeKey(source);

const sourceOf = ({ docs = [], acts = [] }: PlotVolume) =>
  [...docs, ...acts].find(({ source }) => source)?.source;

/** What a volume without a name of its own goes by: others come before it, or change places with it. */
const isNumber = (name: string) => /^卷[0-9]+$/.test(name);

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
    volumes: volumes.map((volume) => {
      const { id, acts, docs } = volume;
      const name = volumeName(volume);
      const trait = acts?.map(actName).join(' ') || docs?.[0]?.note;
      return { key: id, name, ...(trait && { trait }), source: sourceOf(volume), within: '' };
    }),
    acts: volumes.flatMap(({ id, acts = [] }) =>
      acts.map((act) => ({ key: act.id, name: actName(act), source: act.source, within: id })),
    ),
    docs: volumes.flatMap(({ id, docs = [] }) =>
      docs.map((doc) => ({
        key: keyOfDoc(doc) ?? doc.title,
        name: doc.title,
        source: doc.source,
        within: id,
      })),
    ),
  };
}

/** A document of one's own mostly bears the name, and gets the new one too. */
const hasOwnDocument = ({ within, name, source }: Told) =>
  within === undefined && source?.file.includes(name);
const placeOf = ({ within, name, source }: Told) => within ?? source?.file.replaceAll(name, '');

/** A boatman is no doctor, but 洛恩的妹妹 may be 沈砚的妹妹 by now. */
function contradict({ trait }: Told, { trait: other }: Told): boolean {
  if (!trait || !other || trait === other) return false;
  const words = Array.from(trait.slice(1), (_, at) => trait.slice(at, at + 2));
  return !words.some((word) => other.includes(word));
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
 * name, its place, or what is said of it, which tells more than a mere number. Else it stands between the same
 * neighbours, if as many have come there as have gone.
 */
export function knowAgain<T extends Told>(
  now: readonly T[],
  before: readonly T[],
): ReadonlyMap<T, T> {
  const known = new Map<T, T>();
  const found = new Set<T>();
  const pair = (traceOf: (thing: T) => string | undefined, isOther?: typeof contradict) => {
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
        if (!was || isOther?.(thing, was)) continue;
        known.set(thing, was);
        found.add(was);
      }
    }
  };
  pair(({ name, trait }) => (isNumber(name) ? trait : undefined));
  const names = new Set(now.map(({ name }) => name));
  const namesakes = new Map(before.map((thing) => [thing.name, thing]));
  if (before.some(({ name }) => !names.has(name))) {
    // Where somebody has got a new name, another may have taken the old one.
    const renamed = groupBy(
      now.filter(({ name }) => !namesakes.has(name)),
      ({ trait }) => trait,
    );
    const isOther = ({ name, trait }: T) => {
      const former = namesakes.get(name)?.trait;
      return !names.has(name) || (former && former !== trait && renamed.has(former));
    };
    pair((thing) => (isOther(thing) ? thing.trait : undefined));
  }
  pair((thing) => `${placeOf(thing)} ${thing.name}`);
  if (known.size === now.length) return known;
  pair(({ name }) => name);
  pair(({ source }) => placeKey(source));
  pair(({ trait }) => trait);
  const gaps = new Map([
    ...gapsIn(before, (thing) => (found.has(thing) ? thing : undefined)),
    ...gapsIn(now, (thing) => known.get(thing)),
  ]);
  pair((thing) => gaps.get(thing), contradict);
  return known;
}
