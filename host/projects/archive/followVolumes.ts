import {
  actName,
  FINAL_VOLUME,
  inOrderOfNumbers,
  volumeName,
  volumeNumber,
} from '../../../lib/archive/plotVolumes';
import { placeKey } from '../../../lib/archive/told';
import { groupBy } from '../../../shared/groupBy';
import type {
  PlotAct,
  PlotDoc,
  PlotVolume,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';
import { digestOf, followSaid } from './digest';
import type { meetDocuments } from './meet';
import { insertRows } from './merge';

type MetDocuments = Pick<ReturnType<typeof meetDocuments>, 'volumes' | 'acts'>;

/** What the archive says of an act that the documents may say too. */
export const ACT_MEMBERS = ['title', 'note'] as const;

function followAct(act: PlotAct, thing: Told, former = thing, read?: PlotAct): PlotAct {
  const row = followSaid(act, ACT_MEMBERS, former.said, read);
  // The agent may have put a number of its own before the name.
  const { title = '' } = act;
  const isRenamed =
    former.name !== thing.name && title === row.title && title.endsWith(former.name);
  const renamed = isRenamed && `${title.slice(0, -former.name.length)}${thing.name}`;
  return { ...row, ...(renamed && { title: renamed }), source: thing.source };
}

/** The acts of each volume as the documents have them now, in their order. */
function followActs(
  volumes: readonly PlotVolume[],
  met: MetDocuments,
  read: ReadonlyMap<string, PlotAct>,
  outlines: ReadonlyMap<string, PlotVolume>,
) {
  const known = new Map(met.acts.map((one) => [one.key, one]));
  const ids = new Set<unknown>(volumes.map(({ id }) => id));
  // What the agent has made an act may be a line of the outline, and go along with it.
  const lines = groupBy(
    met.volumes.flatMap(({ thing, key }) =>
      (outlines.get(thing.key)?.outline ?? []).flatMap(({ title, note, source }) =>
        [title, note].map((text) => ({ text, volume: key, source })),
      ),
    ),
    ({ text }) => text,
  );
  const withItsLine = (id: string, row: PlotAct) => {
    const told = (row.note && lines.get(row.note)) || [];
    const [line] = told.some(({ volume }) => volume === id) ? [] : told;
    return line
      ? { volume: line.volume, row: { ...row, source: line.source } }
      : { volume: id, row };
  };
  const placed = volumes.flatMap(({ id, acts = [] }) =>
    acts.map((act) => {
      const { thing, former } = known.get(act.id) ?? {};
      // The agent may have put an act elsewhere: only what is new in the documents changes it.
      const isMoved = former && former.within !== thing?.within && ids.has(thing?.within);
      if (!thing) return withItsLine(id, act);
      const row = followAct(act, thing, former, read.get(act.id));
      return { volume: isMoved ? thing.within : id, row };
    }),
  );
  const order = [...read.keys()];
  const orderOf = ({ id }: PlotAct) => order.indexOf(id);
  return ({ id }: PlotVolume): readonly PlotAct[] => {
    const own = placed.flatMap(({ volume, row }) => (volume === id ? row : []));
    const ordered = own.filter(({ id }) => read.has(id)).sort((a, b) => orderOf(a) - orderOf(b));
    return insertRows(ordered, own, (row) => (read.has(row.id) ? row : undefined));
  };
}

const STATED = ['goal', 'enemy', 'climax'] as const;

/** What the documents of a volume state of it, such as "卷目标：守桥". */
function statedIn({ docs = [], outline = [] }: Partial<PlotVolume> = {}): readonly PlotAct[] {
  const places = new Set(docs.map(({ source }) => placeKey(source)));
  return outline.filter(({ note, source }) => note && places.has(placeKey(source)));
}

/** What the agent has only read there is what they state now. */
function followFacts(row: PlotVolume, former?: Told, read?: PlotVolume) {
  const said = Object.entries(former?.said ?? {});
  const entries = STATED.flatMap((member) => {
    const digest = row[member] && digestOf(row[member]);
    const [name] = said.find(([, before]) => before === digest) ?? [];
    // Where two documents state it, either may be meant.
    const [fact, other] = statedIn(read).filter(({ title }) => title === name);
    return fact && !other ? [[member, fact.note]] : [];
  });
  return Object.fromEntries(entries) as Partial<PlotVolume>;
}

/** The facts that the archive repeats. */
export function repeatedFacts(row?: PlotVolume, read?: PlotVolume) {
  const values = new Set(STATED.map((member) => row?.[member]));
  const repeated = statedIn(read).filter(({ note }) => values.has(note));
  return Object.fromEntries(repeated.map(({ title, note }) => [title, digestOf(note)]));
}

export const actsById = (volumes: readonly PlotVolume[]): ReadonlyMap<string, PlotAct> =>
  new Map(volumes.flatMap(({ acts = [] }) => acts).map((act) => [act.id, act]));

/** The volumes with all that the documents say of them now. */
export function followVolumes(
  { archive, told }: ProjectDomain,
  met: MetDocuments,
  read: readonly PlotVolume[],
  outlines: ReadonlyMap<string, PlotVolume>,
  follow: <Row extends PlotDoc | PlotAct>(row: Row, name: string, trait?: string) => Row,
): readonly PlotVolume[] {
  const rows = archive.plot?.volumes ?? [];
  const documented = actsById(read);
  const actsOf = followActs(rows, met, documented, outlines);
  const metAs = new Map(met.volumes.map((one) => [one.key, one]));
  const gone = new Set(told?.acts.map(({ key }) => key).filter((id) => !documented.has(id)));
  /** "幕1-2 勘验" says where the act stands. What the documents no longer tell of stands nowhere. */
  const recount = (acts: readonly PlotAct[], volume: number): readonly PlotAct[] => {
    const present = acts.filter(({ id }) => !gone.has(id));
    return acts.map((act) => {
      const { id, title = '' } = act;
      const isCounted = present.includes(act) && title !== documented.get(id)?.title;
      const number = `幕${volume}-${present.indexOf(act) + 1}`;
      return title && isCounted
        ? { ...act, title: title.replace(/^幕[^\s-]+-[0-9]+/, number) }
        : act;
    });
  };
  // The agent may have merged a volume into another one, with its documents.
  const ids = new Set(rows.map(({ id }) => id));
  const placeOf = ({ source }: PlotDoc) => placeKey(source);
  const merged = new Set(
    read.flatMap(({ id, docs = [] }) => (ids.has(id) ? [] : docs.map(placeOf))),
  );
  const followed = rows.map((row) => {
    const volume = read.find(({ id }) => id === row.id);
    const { title } = volume ?? {};
    const [number, former] = [title, row.title].map(volumeNumber);
    const isRenumbered = number !== undefined && former !== undefined && number !== former;
    // The agent may call a volume otherwise than its documents do, and these may no longer name it.
    const one = metAs.get(row.id);
    const isAsRead = row.subtitle && row.subtitle === one?.former?.name;
    const name = isAsRead && volume ? volumeName(volume) : '';
    const subtitle = volumeNumber(name) === undefined && name;
    const own = actsOf(row).map((act) =>
      documented.has(act.id) ? act : follow(act, actName(act), act.note),
    );
    const acts = number !== undefined && number < FINAL_VOLUME ? recount(own, number) : own;
    const kept = row.docs?.map((doc) => {
      const { heading } = doc.source ?? {};
      const now = follow(doc, heading ?? '');
      // A table that names the volume is no document of its own.
      return now.source?.heading === heading ? now : doc;
    });
    const others = kept?.filter((doc) => merged.has(placeOf(doc))) ?? [];
    const docs = volume?.docs ? [...volume.docs, ...others] : kept;
    return {
      ...row,
      ...(one && followFacts(row, one.former, outlines.get(one.thing.key))),
      ...(isRenumbered && { title }),
      ...(subtitle && { subtitle }),
      ...((row.acts || acts.length > 0) && { acts }),
      ...(docs && { docs }),
    };
  });
  return inOrderOfNumbers(followed);
}
