import { isPart } from '../../../lib/archive/personNames';
import { volumeNumber } from '../../../lib/archive/plotVolumes';
import { readTitle, titleBelow } from '../../../lib/archive/ruleParts';
import { FACT_BREAK, inEachList, placeKey, rememberGone } from '../../../lib/archive/told';
import { groupBy } from '../../../shared/groupBy';
import type { ArchiveSource, ProjectDomain, Told } from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';
import { digestOf } from './digest';
import { isListed, type Listed, placesSaying, withMentions } from './listed';
import { type Met, meetDocuments } from './meet';
import { insertRows, mergeSkeleton } from './merge';
import { withOutlinedActs } from './outlines';
import { followPlaces } from './places';
import { followAct, followVolume, recount, repeatedFacts } from './plot';
import { type List, type Row, rowsIn, sourcesOf, withRows } from './rows';
import type { Skeleton } from './skeleton';

// The next archive is made of three: what the documents told at the last look, what they tell now, and what the agent has
// made of it. After a run the archive leads: it keeps its order and its own words, and takes over what has changed in the
// documents. In the author's own look the documents lead. What becomes of somebody:
//
//                    the documents told   they tell now   the archive has        a run leaves           the own look
//   renamed          沈砚, 守桥人          沈雪, 守桥人     沈砚, who is loyal     沈雪, who is loyal     沈雪, who is loyal
//   put into a list  老孙                  - (in a note)   老孙                   老孙                   老孙
//   struck           老赵                  -               老赵                   老赵                   - (kept aside)
//   told of again    老赵 (kept aside)     老赵            -                      老赵, as he was        老赵, as he was
//   the agent's own  -                     -               河神                   河神                   河神
//   dropped by it    薇拉                  薇拉            -                      -                      薇拉
//   taken apart      术语表                术语表          灰潮 and 星门 of it    灰潮 and 星门          灰潮 and 星门
//
// `meet.ts` has found who is who. Below, `findGone` says who goes, `followRows` who stays, by which name and with which
// words, `findComing` who is new or comes back, and `remember` and `keepGone` what the next look has to know.

/** What the archive says of a row that the documents may say too. */
const MEMBERS: Readonly<Record<List, readonly (keyof Row)[]>> = {
  roles: ['kind', 'title', 'motivation', 'arc'],
  rules: ['note', 'detail'],
  volumes: [],
  acts: ['title', 'note'],
};

interface Look {
  /** Whether the author has asked for it: then the documents lead, and else the archive. */
  readonly isOwn: boolean;
  readonly listed: Listed;
  /** Whether an outline only lists the volumes: then it is the agent who reads them. */
  readonly areVolumesListed: boolean;
  readonly met: Readonly<Record<List, readonly Met[]>>;
  /** The archive, with each row where its heading is now. */
  readonly rows: Readonly<Record<List, readonly Row[]>>;
  /** What the documents told at the last look, by its row. */
  readonly told: Readonly<Record<List, ReadonlyMap<string, Told>>>;
  readonly moveAlong: (row: Row) => Row;
}

/** The volume of an act, or the rule of a part. */
const aboveOf = ({ key, within }: Row) => within ?? readTitle(key).below;

/** Whether somebody's own text told what part they play. It may also have been told by where they stood. */
const saysPart = ({ facts = '' }: Told): boolean => facts.split(FACT_BREAK).some(isPart);

/** What the documents say of one now, and what of that the archive only repeats from before. */
function saidNow(list: List, { thing, former, read }: Met, row?: Row) {
  const { facts: _, aliases: __, isNoted: ___, outline: ____, ...said } = read;
  const repeated = MEMBERS[list].filter(
    (member) => row?.[member] && digestOf(row[member]) === former?.said?.[member],
  );
  // Where a table said it, their texts may still do so, or "沈柔（真千金）".
  const told = [thing.facts, ...(thing.aliases ?? [])].join('\n');
  const isStillSaid = (text: unknown) =>
    String(text)
      .split(FACT_BREAK)
      .every((fact) => told.includes(fact));
  const isInPlace = former && placeKey(former.source) === placeKey(thing.source);
  const isPartStruck = isInPlace && saysPart(former);
  const still = repeated.filter((member) =>
    member === 'kind' ? !isPartStruck : isStillSaid(row?.[member]),
  );
  const now: Row = {
    ...Object.fromEntries(still.map((member) => [member, row?.[member]])),
    ...said,
  };
  return { now, repeated };
}

/** A row that says anew what it has only repeated. Where the documents lead, all their words stand. */
function sayAnew({ isOwn }: Look, list: List, row: Row, one: Met): Row {
  const { now, repeated } = saidNow(list, one, row);
  const { source } = one.thing;
  const said = { ...row, ...Object.fromEntries(repeated.map((member) => [member, now[member]])) };
  // Acts are what the agent has read in the outline.
  if (list === 'acts') return { ...mergeSkeleton(followAct(said, one), now), source };
  const own = list === 'volumes' ? followVolume(said, one) : { ...said, source };
  // What stands in brackets may be a position or another name: whatever the agent says is surer.
  const title = one.read.isNoted && row.title;
  const whole = isOwn ? mergeSkeleton(now, own) : mergeSkeleton(own, now);
  return { ...whole, ...(title && { title }) };
}

/** Whether notes still tell of something that has lost its place: then it was only moved. */
function isStillTold(look: Look, list: List, row: Row, thing: Told): boolean {
  const { listed, areVolumesListed } = look;
  // An outline of the whole work has its title also when it tells of nothing but the volumes.
  const isOutline = list === 'volumes' && volumeNumber(row.title) === undefined;
  // Their author may have renamed one there.
  if (list === 'volumes' && areVolumesListed) return !isOutline;
  const [source] = sourcesOf(row);
  if (!isOutline && isListed({ ...thing, source }, listed)) return true;
  // A rule stays with its text. What is told of a person may be told of the next one too.
  return list === 'rules' && placesSaying(thing, listed).length > 0;
}

/**
 * Who goes in the author's own look: of whom no document tells any more, and no note either. What only the agent tells of
 * stays, unless it stands below something that goes.
 */
function findGone(look: Look): ReadonlySet<string | undefined> {
  const { met, rows, told } = look;
  const gone = new Set<string | undefined>();
  for (const list of ['roles', 'rules', 'volumes', 'acts'] as const) {
    const present = new Set(met[list].map(({ row }) => row));
    const above = new Set(met[list === 'acts' ? 'volumes' : list].map(({ row }) => row));
    const names = new Set(met[list].flatMap(({ thing, row }) => (row ? thing.name : [])));
    const isGone = (row: Row): boolean => {
      const thing = told[list].get(row.key);
      const whole = aboveOf(row);
      const goesAlong = whole !== undefined && !above.has(whole) && (list === 'acts' || !thing);
      if (goesAlong) return gone.has(whole);
      // What the documents tell of has one row.
      return thing ? !isStillTold(look, list, row, thing) : names.has(row.key);
    };
    for (const row of rows[list]) if (!present.has(row.key) && isGone(row)) gone.add(row.key);
  }
  return gone;
}

/** Finds them by their keys, each once: a document may have two sections 备注. */
function eachOnce<T>(all: readonly T[], keyOf: (one: T) => string | undefined) {
  const left = groupBy(all, keyOf);
  return (key: string): T | undefined => left.get(key)?.shift();
}

/** The rows that stay, by the names that they have from now on, with what the documents say now. */
function followRows(look: Look, list: List, gone: ReadonlySet<unknown>): readonly Row[] {
  const rows = look.rows[list];
  const take = eachOnce(look.met[list], ({ row }) => row);
  const renamed = new Map(
    look.met[list].flatMap(({ row, key }) => (row && row !== key ? [[row, key] as const] : [])),
  );
  const nameNow = (key: string): string => {
    const { title, below } = readTitle(key);
    const rule = below && readTitle(renamed.get(below) ?? below).title;
    return renamed.get(key) ?? titleBelow(rule, title);
  };
  const given = new Set(renamed.values());
  const reports = new Map(rows.flatMap((row) => (row.source ? [] : [[row.key, row]])));
  return rows.flatMap((row) => {
    // A report may have told of somebody by the new name already. Else somebody who has gone had the same.
    const isDouble = given.has(row.key) && !renamed.has(row.key);
    if (gone.has(row.key) || isDouble) return [];
    const one = take(row.key);
    const key = nameNow(row.key);
    const reported = key === row.key || renamed.has(key) ? undefined : reports.get(key);
    const now = one ? sayAnew(look, list, row, one) : row;
    return [{ ...now, ...reported, key }];
  });
}

/**
 * What comes: all that is new, and in the author's own look what the agent has struck, unless it has put others in the
 * place of that.
 */
function findComing({ isOwn, met, told }: Look, list: List, standing: readonly Row[]) {
  const there = new Set(standing.map(({ key }) => key));
  const documented = new Set(met[list].map(({ key }) => key));
  const others = standing.filter(({ key }) => !documented.has(key) && !told[list].has(key));
  // They may stand anywhere in a document that tells of this alone.
  const files = groupBy(
    met[list].filter(({ thing }) => thing.below === undefined),
    ({ thing }) => thing.source?.file,
  );
  const placeIn = (place: ArchiveSource) =>
    files.get(place.file)?.length === 1 ? place.file : placeKey(place);
  const places = others.flatMap(sourcesOf);
  const [taken, takenWhole] = [new Set(places.map(placeKey)), new Set(places.map(placeIn))];
  const chosen = new Set(others.map(aboveOf));
  const scattered = new Set(met[list].map(({ thing, key }) => there.has(key) && thing.below));
  return met[list].filter(({ thing, former, key, read }) => {
    if (there.has(key)) return false;
    const sources = sourcesOf(read);
    if (!former || former.dropped) return !sources.some((place) => taken.has(placeKey(place)));
    const { below } = readTitle(key);
    const isReplaced =
      sources.some((place) => takenWhole.has(placeIn(place))) ||
      scattered.has(thing.name) ||
      (below !== undefined && (chosen.has(below) || !there.has(below))) ||
      // An outline of the whole work stands for its volumes only until the agent has read them in it.
      (list === 'volumes' && standing.length > 0 && volumeNumber(read.title) === undefined);
    if (isOwn && !isReplaced) there.add(key);
    return isOwn && !isReplaced;
  });
}

/** A part stands below a rule, and nothing below a part: whatever has lost its rule, or has parts, is a rule itself. */
function settle(rows: readonly Row[]): readonly Row[] {
  const withParts = new Set(rows.map(aboveOf));
  const titled = rows.map((row) => {
    const { title } = readTitle(row.key);
    return withParts.has(title) ? { ...row, key: title } : row;
  });
  const rules = new Set(titled.flatMap((row) => (aboveOf(row) === undefined ? row.key : [])));
  return titled.map((row) => {
    const { title, below = title } = readTitle(row.key);
    return rules.has(below) ? row : { ...row, key: title };
  });
}

/** The next rows of a list: those that stay, and those that come, in the order of whichever side leads. */
function followList(look: Look, list: List, gone: ReadonlySet<unknown>): readonly Row[] {
  const { isOwn, met, moveAlong } = look;
  const standing = followRows(look, list, gone);
  const coming = findComing(look, list, standing).map((one): Row => {
    const { former, key } = one;
    const back = former?.dropped && moveAlong({ ...former.dropped, key });
    return { ...(back ? sayAnew(look, list, back, one) : saidNow(list, one).now), key };
  });
  const take = eachOnce([...standing, ...coming], ({ key }) => key);
  const present = met[list].flatMap(({ key }) => take(key) ?? []);
  const shown = new Set(present);
  const find = (known: ReadonlySet<Row>) => (row: Row) => (known.has(row) ? row : undefined);
  if (!isOwn && list !== 'acts') return insertRows(standing, present, find(new Set(standing)));
  // What only the archive has stands behind the rows of the documents, but for acts and the parts of rules.
  const isPart = (row: Row) => aboveOf(row) !== undefined;
  const others = standing.filter((row) => !isPart(row) && !shown.has(row));
  return [...insertRows(present, standing.filter(isPart), find(shown)), ...others];
}

/** What the documents tell, for the next look: with how the archive calls it, and what that only repeats. */
function remember(
  { met, listed }: Look,
  list: List,
  rows: ReadonlyMap<string, Row>,
): readonly Told[] {
  return met[list].map((one) => {
    const { thing, former, read } = one;
    const row = rows.get(one.key);
    const { key } = row ?? one;
    const names = new Set([...(former?.formerly ?? []), former?.key ?? key]);
    names.delete(key);
    const { now } = saidNow(list, one, row);
    const members = MEMBERS[list].filter((member) => now[member]);
    const said = {
      ...repeatedFacts(row, read),
      ...Object.fromEntries(members.map((member) => [member, digestOf(now[member])])),
    };
    const formerly = names.size > 0 && { formerly: [...names] };
    return withMentions({ ...thing, key, ...formerly, said }, listed);
  });
}

/** What the archive had of those that go: it may come back, with what the agent has put below it. */
function keepGone({ rows, told }: Look, list: List, gone: ReadonlySet<unknown>): readonly Told[] {
  const known = new Map(rows[list].map((row) => [row.key, row]));
  const untold = rows[list].filter(({ key }) => !told[list].has(key));
  const partsOf = groupBy(untold, aboveOf);
  return Array.from(told[list].values(), (thing) => {
    const row = gone.has(thing.key) && known.get(thing.key);
    if (!row) return thing;
    const subrules = partsOf
      .get(row.key)
      ?.map(({ key, ...part }) => ({ ...part, title: readTitle(key).title }));
    return { ...thing, dropped: { ...row, ...(subrules && { subrules }) } };
  });
}

/** Makes the next archive. Whether the author has asked for the look decides who leads. */
export function followDocuments(
  stored: ProjectDomain,
  skeleton: Skeleton,
  isOwn = false,
): ProjectDomain {
  const { listed, domain } = skeleton;
  const documents = withOutlinedActs(domain.archive, stored);
  const met = meetDocuments(stored, documents, listed);
  const moveAlong = followPlaces(met, listed);
  const rows = rowsIn(stored.archive);
  const look: Look = {
    isOwn,
    listed,
    areVolumesListed: documents.plot?.volumes?.length === 0,
    met,
    rows: inEachList((list) => rows[list].map(moveAlong)),
    told: inEachList(
      (list) => new Map(stored.told?.[list].map((thing) => [thing.key, thing] as const)),
    ),
    moveAlong,
  };
  const gone = isOwn ? findGone(look) : new Set<string>();
  const next = inEachList((list) => followList(look, list, gone));
  const present = new Set(met.acts.map(({ key }) => key));
  const isPast = ({ key }: Row) => look.told.acts.has(key) && !present.has(key);
  const acts = recount(next.acts, next.volumes, isPast);
  const settled = { ...next, rules: settle(next.rules), acts };
  const archive = withRows(stored.archive, settled);
  const told = rememberGone(
    inEachList((list) => {
      const rows = next[list].map(({ key }, at) => [key, settled[list][at] as Row] as const);
      return remember(look, list, new Map(rows));
    }),
    inEachList((list) => keepGone(look, list, gone)),
    archive,
  );
  const renamed = [...met.roles, ...met.rules].flatMap(({ row, key }) =>
    row && row !== key ? [[readTitle(row).title, readTitle(key).title] as const] : [],
  );
  const followed = { ...stored, archive, told };
  if (renamed.length === 0) return followed;
  const called = structuredClone(followed);
  renameForOthers(called, new Map(renamed));
  return called;
}
