import { inOneWriting } from '../../../lib/archive/oneWriting';
import { FINAL_VOLUME, volumeNumberAt } from '../../../lib/archive/plotVolumes';
import { readTitle, titleBelow } from '../../../lib/archive/ruleParts';
import { knowAgain, placeKey, thingsIn } from '../../../lib/archive/told';
import { groupBy } from '../../../shared/groupBy';
import type { ProjectArchive, ProjectDomain, Told } from '../../../shared/records/archive';
import { type Listed, type Place, placesWith } from './listed';
import { type List, type Row, rowsIn } from './rows';

/** One thing of which the documents tell. */
export interface Met {
  readonly thing: Told;
  /** The same at the last look. */
  readonly former?: Told;
  /** By what the archive finds it, where it has it. */
  readonly row?: string;
  /** By what it is to find it. */
  readonly key: string;
  /** All that the documents say of it. */
  readonly read: Row;
}

type Found = Pick<Met, 'thing' | 'former' | 'row'>;

/** What is known of one: what the documents told of it, and its row in the archive. */
interface Known extends Told {
  readonly former?: Told;
  readonly row?: string;
}

/** Each volume may have a 起 and a 合 of its own. */
const nameIn = ({ within, name }: Told) => (within ? `${within} ${name}` : name);

/** What the documents told of, each with its row, also where the agent has given that another name. */
function joinRows(before: readonly Told[], rows: readonly Told[]): readonly Known[] {
  const byKey = new Map(rows.map((row) => [row.key, row]));
  const atPlace = groupBy(rows, ({ source }) => placeKey(source));
  const told = new Set(before.map(({ key }) => key));
  const anew = new Map(
    rows.flatMap((row) => (told.has(row.key) ? [] : [[inOneWriting(nameIn(row)), row] as const])),
  );
  return before.map((thing) => {
    const { key, source, within, aliases = [], formerly = [] } = thing;
    // Ids stay with what they name, but the agent may have given a name to somebody else. Several rows in the place of one
    // are what the agent has made of it, and none is the thing itself.
    const there = within === undefined ? atPlace.get(placeKey(source)) : undefined;
    const itself = there?.length === 1 ? there[0] : undefined;
    const row = itself ?? byKey.get(key) ?? anew.get(inOneWriting(nameIn(thing)));
    const names = [...aliases, ...formerly, ...(row ? [row.name] : [])];
    return { ...thing, aliases: names, former: thing, ...(row && { row: row.key }) };
  });
}

/** Finds the rows of what the documents tell. */
function find(
  now: readonly Told[],
  before: readonly Told[],
  rows: readonly Told[],
  listed: Listed = new Map(),
): readonly Found[] {
  const told = joinRows(
    before.filter(({ source }) => source),
    rows,
  );
  const known = knowAgain<Known>(now, told);
  const came = now.filter((thing) => !known.has(thing));
  // Whom notes still list apart from all these is another one, whatever is told of both.
  const isApart = ({ source, facts = '' }: Place) =>
    !came.some(
      (thing) => thing.source?.file === source.file && facts.includes(inOneWriting(thing.name)),
    );
  const joined = new Set(told.map(({ row }) => row));
  const toldOnce = new Set(before.map(({ key }) => key));
  const named = groupBy(now, ({ name }) => name);
  // None of these had a place among what the documents told.
  const others = [
    ...before.filter((thing) => thing.dropped),
    ...rows.flatMap((row) => {
      if (joined.has(row.key)) return [];
      const isListed = placesWith(row.name, listed).some(isApart);
      // The agent may have taken a name for a position.
      const aliases = row.trait ? [row.trait] : [];
      return { ...row, ...(isListed && { facts: '' }), aliases, row: row.key };
    }),
  ].map(({ source: _, within, ...one }): Known => {
    // An act of which the documents told may be in another volume now, unless several have one that is called so.
    const mayMove = toldOnce.has(one.key) && named.get(one.name)?.length === 1;
    return { ...one, name: mayMove ? one.name : nameIn({ ...one, within }), former: one };
  });
  const called = new Map(
    came.map((thing) => [thing, { ...thing, aliases: [nameIn(thing), ...(thing.aliases ?? [])] }]),
  );
  const knownByWords = knowAgain<Known>([...called.values()], others);
  return now.map((thing) => {
    const { former, row } = known.get(thing) ?? knownByWords.get(called.get(thing) ?? thing) ?? {};
    // An act of which the agent has told first stays in the volume where it has put that.
    const isNew = former && !toldOnce.has(former.key);
    const was = isNew ? { ...former, within: thing.within } : former;
    return { thing, ...(was && { former: was }), ...(row !== undefined && { row }) };
  });
}

/**
 * People and rules go by their names: by new ones as soon as the documents have them, and below the rule where they
 * stand there, unless the agent has decided otherwise.
 */
function named(found: readonly Found[]): readonly string[] {
  const above = new Map(found.map((one) => [one.thing.key, one]));
  const rowsBefore = new Map(found.map(({ former, row }) => [former?.key, row]));
  const nameOf = ({ thing, former, row }: Found): string => {
    const rule = above.get(thing.below ?? '');
    const place = rule && nameOf(rule);
    if (row === undefined) return titleBelow(place, thing.name);
    const { title, below } = readTitle(row);
    const name = title === (former ?? thing).name ? thing.name : title;
    const stood = former
      ? former.below && (rowsBefore.get(former.below) ?? former.below)
      : rule?.row;
    return titleBelow(below === stood ? place : below, name);
  };
  const names = found.map(nameOf);
  // Nobody takes a name that its bearer keeps.
  const kept = new Set(found.flatMap(({ row = '' }, at) => (row === names[at] ? row : [])));
  return found.map(({ row }, at) => {
    const name = names[at] ?? '';
    return row !== undefined && kept.has(name) ? row : name;
  });
}

/**
 * Volumes and acts keep the number that they first had, since others come before them. What is new gets its own number,
 * by which the agent may have told of it already, or else the next that nothing ever had.
 */
function numbered(
  found: readonly Found[],
  rows: ReadonlySet<string>,
  past: readonly string[],
): readonly string[] {
  const taken = new Set([...past, ...found.map(({ row }) => row)]);
  return found.map(({ thing: { key, within, source }, former, row }) => {
    let [prefix, number] = within
      ? [`${within}-act`, Number(/[0-9]+$/.exec(key))]
      : // What comes before the first volume is an outline of the whole work.
        ['vol', volumeNumberAt(source) ?? 0];
    const own = `${prefix}${number}`;
    const known = row ?? (rows.has(own) && !taken.has(own) ? own : former?.key);
    // The plan of a second part takes no number that a volume of the first may get.
    while (!known && taken.has(`${prefix}${number}`)) number += number === 0 ? FINAL_VOLUME + 1 : 1;
    const id = known ?? `${prefix}${number}`;
    taken.add(id);
    return id;
  });
}

/** How the archive finds all that the documents tell of, and is to find it. */
export function meetDocuments(
  { archive, told }: Pick<ProjectDomain, 'archive' | 'told'>,
  documents: ProjectArchive,
  listed?: Listed,
): Readonly<Record<List, readonly Met[]>> {
  const now = thingsIn(documents);
  const documented = rowsIn(documents);
  const rows = thingsIn(archive);
  const before = told ?? rows;
  const meet = (list: List, things = now[list]) => {
    const found = find(things, before[list], rows[list], listed);
    const known = new Set(rows[list].map(({ key }) => key));
    // The plot lines of a volume that is gone are not those of a new one.
    const spoken = archive.plot?.lines?.map(({ volumeId }) => volumeId) ?? [];
    const past = [...before[list].map(({ key }) => key), ...spoken.filter((id) => !known.has(id))];
    const isNumbered = list === 'volumes' || list === 'acts';
    const keys = isNumbered ? numbered(found, known, past) : named(found);
    return found.map((one, at): Met => {
      const key = keys[at] ?? '';
      const row = one.row ?? (isNumbered && known.has(key) ? key : undefined);
      const { within } = one.thing;
      const said = documented[list][at];
      return {
        ...one,
        row,
        key,
        read: { ...said, ...(isNumbered && { id: key }), ...(within && { within }), key },
      };
    });
  };
  const volumes = meet('volumes');
  const volumeOf = new Map(volumes.map(({ thing, key }) => [thing.key, key]));
  const acts = now.acts.map((act) => ({ ...act, within: volumeOf.get(act.within ?? '') }));
  return { roles: meet('roles'), rules: meet('rules'), volumes, acts: meet('acts', acts) };
}
