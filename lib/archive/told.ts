import { groupBy } from '../../shared/groupBy';
import type {
  ArchiveSource,
  PlotVolume,
  ProjectArchive,
  Told,
  ToldThings,
  WorldRule,
} from '../../shared/records/archive';
import { inOneWriting } from './oneWriting';
import { actName, volumeName } from './plotVolumes';
import { titleBelow } from './ruleParts';

export const placeKey = (source?: ArchiveSource) => source && `${source.file}#${source.heading}`;

/** More facts than these need not be known of something to tell what it is. */
const TELLING_FACTS = 20;

/** What parts the facts of a text. */
export const FACT_BREAK = /[\s，。；,;]+/;

/** What texts say, each fact in a line of its own. Ranks and votes change each time, and tell nobody from others. */
export function factsIn(texts: readonly string[]): string {
  const facts = texts.flatMap((text) => text.split(FACT_BREAK));
  return [...new Set(facts)]
    .filter((fact) => fact.length > 1 && !/^[0-9]+$/.test(fact))
    .slice(0, TELLING_FACTS)
    .join('\n');
}

/** Without a name of its own, a volume goes by what happens in it: others come before it, and change its number. */
function volumeIn(volume: PlotVolume): Told {
  const { id, subtitle, acts = [], docs = [] } = volume;
  const source = [...docs, ...acts].find((row) => row.source)?.source;
  // Where only the agent has told of it, it may have an id of any form.
  if (docs.length === 0 && subtitle)
    return { key: id, name: subtitle, trait: volumeName(volume), within: '' };
  const notes = docs.flatMap(({ note, sections = [] }) => [
    note,
    ...sections.map((one) => one.note),
  ]);
  const trait = [...acts.map(actName), ...notes].filter(Boolean).join('\n');
  const called = volumeName(volume);
  const name = /^卷[0-9]+$/.test(called) && trait ? trait : called;
  return { key: id, name, ...(trait && { trait }), source, within: '' };
}

function ruleIn(rule: WorldRule, below?: string): Told {
  const { title, note = '', detail = '', subrules = [], source } = rule;
  const trait = note.replaceAll(title, '');
  const facts = factsIn([trait, detail, ...subrules.map((part) => part.title)]);
  return {
    key: titleBelow(below, title),
    name: title,
    ...(below !== undefined && { below }),
    ...(trait && { trait }),
    ...(facts && { facts }),
    source,
  };
}

/** All acts, each by what finds it: an agent may give those of every volume the same ids, or none. */
export function actsIn(volumes: readonly PlotVolume[]) {
  const all = volumes.flatMap(({ id, title = '', acts = [] }) =>
    acts.map((act) => ({ act, within: id ?? title, key: act.id ?? act.title ?? '' })),
  );
  const alike = groupBy(all, ({ key }) => key);
  return all.map((one) => {
    const { act, within, key } = one;
    const others = alike.get(key) ?? [];
    if (others.length === 1) return one;
    const number = others.filter((other) => other.within === within).indexOf(one);
    return { act, within, key: `${within} ${key}${number > 0 ? ` ${number + 1}` : ''}` };
  });
}

export const inEachList = <T>(find: (list: keyof ToldThings) => T) => ({
  roles: find('roles'),
  rules: find('rules'),
  volumes: find('volumes'),
  acts: find('acts'),
});

/** Every look asks several times. */
const read = new WeakMap<ProjectArchive, ToldThings>();

/** Whatever the documents tell of, or an archive has, in its order. */
export function thingsIn(archive: ProjectArchive): ToldThings {
  const { characters, settings, plot } = archive;
  const volumes = plot?.volumes ?? [];
  const things = read.get(archive) ?? {
    roles: (characters?.roles ?? []).map((role) => {
      const { name, title, motivation, aliases, source, facts: said } = role;
      // The archive itself has no more than that.
      const facts = (said ?? factsIn(motivation ? [title ?? '', motivation] : [])).replaceAll(
        name,
        '',
      );
      const trait = title ?? facts;
      return {
        key: name,
        name,
        ...(aliases && { aliases }),
        ...(trait && { trait }),
        ...(facts && { facts }),
        source,
      };
    }),
    rules: (settings?.rules ?? []).flatMap((rule) => [
      ruleIn(rule),
      ...(rule.subrules ?? []).map((part) => ruleIn(part, rule.title)),
    ]),
    volumes: volumes.map(volumeIn),
    acts: actsIn(volumes).map(({ act, within, key }) => ({
      key,
      name: actName(act),
      ...(act.note && { trait: act.note }),
      source: act.source,
      within,
    })),
  };
  read.set(archive, things);
  return things;
}

/**
 * What the documents tell now, and behind it what they no longer tell of: it loses its place there, and is forgotten
 * once the archive lacks it, unless the author's own look has dropped it. What only the agent tells of is never among
 * this.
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
    const gone = former.map(({ source: _, ...thing }): Told => thing);
    // The agent may tell anew of somebody who has gone.
    return [...now[list], ...gone].filter(({ key, source, dropped }) =>
      dropped ? !known.has(key) : source || known.has(key),
    );
  });
}

/** A document of one's own mostly bears the name, and gets the new one too. */
export const hasOwnDocument = ({ within, below, name, source }: Told) =>
  within === undefined && below === undefined && source?.file.includes(name);

const placeOf = ({ within, below, name, source }: Told) =>
  within ?? `${source?.file.replaceAll(below ?? name, '')} ${below ?? ''}`;

/** What is told of something: Chinese leaves no spaces between words, so two neighbouring letters stand for one. */
function wordsOf({ facts, trait = '' }: Pick<Told, 'facts' | 'trait'>): ReadonlySet<string> {
  const told = inOneWriting(facts ?? trait).split('\n');
  const words = told.flatMap((fact) => Array.from(fact.slice(1), (end, at) => `${fact[at]}${end}`));
  return new Set(words);
}

/** A boatman is no doctor, but 洛恩的妹妹 may be 沈砚的妹妹 by now. */
export function contradict(
  { trait: one }: Pick<Told, 'trait'>,
  { trait: other }: Pick<Told, 'trait'>,
): boolean {
  if (!one || !other || one === other) return false;
  const others = wordsOf({ trait: other });
  return ![...wordsOf({ trait: one })].some((word) => others.has(word));
}

/** How much of the same is told of both, if in other sentences: nothing unless it is most of what is told of one. */
const muchOf = (shared: number, size: number, other: number) =>
  shared * 2 > Math.min(size, other) ? shared / Math.max(size, other) : 0;

export function likeness(one: Told, other: Told): number {
  const [words, others] = [wordsOf(one), wordsOf(other)];
  return muchOf([...words].filter((word) => others.has(word)).length, words.size, others.size);
}

/** Finds the only one of these that is most like another. */
function likestOf<T extends Told>(things: readonly T[]) {
  const read = () =>
    groupBy(
      things.flatMap((thing) => {
        const words = wordsOf(thing);
        const one = { thing, size: words.size };
        return Array.from(words, (word) => ({ word, one }));
      }),
      ({ word }) => word,
    );
  // Where all are told of as before, nobody asks.
  let told: ReturnType<typeof read> | undefined;
  return (other: T): T | undefined => {
    told ??= read();
    const own = wordsOf(other);
    const shared = new Map<{ readonly thing: T; readonly size: number }, number>();
    for (const word of own)
      for (const { one } of told.get(word) ?? []) shared.set(one, (shared.get(one) ?? 0) + 1);
    const like = Array.from(shared, ([{ thing, size }, count]) => ({
      thing,
      much: muchOf(count, own.size, size),
    }));
    const [first, second] = like.filter(({ much }) => much > 0).sort((a, b) => b.much - a.much);
    return first?.much === second?.much ? undefined : first?.thing;
  };
}

const allNames = ({ name, aliases = [] }: Told) => [name, ...aliases].map(inOneWriting);

/** A card that names another one, such as a husband, tells of somebody else. */
const namesOther = (one: Told, other: Told) => one.facts?.split('\n').includes(other.name);

/** Which of the things of before each one is, as far as that is known yet. */
function startPairs<T extends Told>(now: readonly T[], before: readonly T[]) {
  const known = new Map<T, T>();
  const found = new Set<T>();
  const came = () => now.filter((thing) => !known.has(thing));
  const gone = () => before.filter((thing) => !found.has(thing));
  const add = (thing: T, was: T | undefined) => {
    if (!was || found.has(was)) return;
    known.set(thing, was);
    found.add(was);
  };
  /** Those that leave the same trace are the same, if as many have come as have gone. */
  const addBy = (
    traceOf: (thing: T) => string | undefined,
    isAnother: (thing: T, was: T) => boolean,
  ) => {
    const left = groupBy(gone(), traceOf);
    for (const [trace, things] of groupBy(came(), traceOf)) {
      const former = left.get(trace) ?? [];
      if (!trace || things.length !== former.length) continue;
      for (const [index, thing] of things.entries()) {
        const was = former[index];
        if (was && !isAnother(thing, was)) add(thing, was);
      }
    }
  };
  return { known, found, came, gone, add, addBy };
}

type Pairs<T extends Told> = ReturnType<typeof startPairs<T>>;

/** Finds for each thing what it stands behind, by what is known of the others. */
function gapsIn<T extends Told>(things: readonly T[], { known, found }: Pairs<T>) {
  const neighbours = new Map<string | undefined, string>();
  const gaps = new Map<T, string>();
  for (const thing of things) {
    const place = placeOf(thing);
    const one = found.has(thing) ? thing : known.get(thing);
    if (!one) gaps.set(thing, inOneWriting(`${place} ${neighbours.get(place)}`));
    else if (!hasOwnDocument(thing)) neighbours.set(place, one.key);
  }
  return gaps;
}

/** Whoever bears a name now may be another than who bore it: then somebody else is described as one of them is. */
function findTaken<T extends Told>(now: readonly T[], before: readonly T[]) {
  const [likestNow, likestBefore] = [now, before].map((things) =>
    likestOf(things.filter(({ facts }) => facts)),
  );
  const alike = [now, before].map((things) => groupBy(things, ({ trait }) => trait));
  return (thing: T, was: T): boolean => {
    // A rule has words of its own, and many people are a 弟子.
    const isOnly = alike.every((told) => told.get(was.trait)?.length === 1);
    if (thing.trait === was.trait && (isOnly || thing.facts === was.facts)) return false;
    const present = was.facts ? likestNow?.(was) : undefined;
    const former = thing.facts ? likestBefore?.(thing) : undefined;
    return (present ?? former) !== undefined && present !== thing && former !== was;
  };
}

/** Those that are called by another name which they had, or which the documents give them too. */
function addByOtherNames<T extends Told>(pairs: Pairs<T>): void {
  const called = new Map(pairs.gone().flatMap((was) => allNames(was).map((name) => [name, was])));
  for (const thing of pairs.came()) {
    const former = allNames(thing).map((name) => called.get(name));
    pairs.add(
      thing,
      former.find((was) => was && inOneWriting(was.name) !== inOneWriting(thing.name)),
    );
  }
}

function addByLikeness<T extends Told>(pairs: Pairs<T>): void {
  const [came, gone] = [pairs.came(), pairs.gone()];
  const [formerOf, presentOf] = [likestOf(gone), likestOf(came)];
  for (const thing of came) {
    const was = formerOf(thing);
    if (was && presentOf(was) === thing && !namesOther(thing, was)) pairs.add(thing, was);
  }
}

/**
 * Which of the things that the documents told of before each one is that they tell of now. It is known by its name,
 * unless most of what they told of it is told of another one; else by what they tell, or by its place. Else it stands
 * between the same neighbours, if as many have come there as have gone. What had no place is known by its name and by
 * what is told of it alone.
 */
export function knowAgain<T extends Told>(
  now: readonly T[],
  before: readonly T[],
): ReadonlyMap<T, T> {
  const pairs = startPairs(now, before);
  const isTaken = findTaken(now, before);
  const nameOf = ({ name }: T) => inOneWriting(name);
  pairs.addBy((thing) => `${placeOf(thing)} ${thing.name}`, isTaken);
  if (pairs.known.size === now.length) return pairs.known;
  pairs.addBy(nameOf, isTaken);
  addByOtherNames(pairs);
  addByLikeness(pairs);
  // A document that tells of one thing alone tells of the same under another heading.
  const whole = [...before, ...now].filter(({ below }) => below === undefined);
  const files = groupBy(whole, ({ source }) => source?.file);
  const fileOf = ({ source, below }: T) =>
    below === undefined && files.get(source?.file)?.length === 2 ? source?.file : '';
  pairs.addBy(fileOf, contradict);
  const gaps = new Map([...gapsIn(before, pairs), ...gapsIn(now, pairs)]);
  pairs.addBy((thing) => gaps.get(thing), contradict);
  pairs.addBy(nameOf, () => false);
  return pairs.known;
}
