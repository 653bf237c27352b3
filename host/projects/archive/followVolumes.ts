import type { KeyValueRow } from '../../../lib/archive/keyValues';
import {
  actName,
  FINAL_VOLUME,
  inOrderOfNumbers,
  volumeName,
  volumeNumber,
} from '../../../lib/archive/plotVolumes';
import { placeKey } from '../../../lib/archive/told';
import type {
  PlotAct,
  PlotDoc,
  PlotVolume,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';
import { digestOf } from './digest';
import type { Met, meetDocuments } from './meet';
import { type VolumeFacts, wordsIn } from './skeleton';

type MetDocuments = Pick<ReturnType<typeof meetDocuments>, 'volumes' | 'acts'>;

const keyOfAct = (act: PlotAct) => `acts/${act.id ?? actName(act)}`;

/**
 * How much the outline of a volume tells of an act, and the heading that names it there. Outlines have headings or
 * lines for the acts, of which only the agent has said that they are some.
 */
function outlineOf(act: PlotAct, { thing }: Met, facts: VolumeFacts) {
  const sections = facts.get(thing.key) ?? [];
  const words = [...wordsIn(`${actName(act)}\n${act.note}`)];
  const told = words.filter((word) => sections.some((section) => section.words.has(word)));
  const named = sections.find(({ source }) => actName({ source }) === actName(act));
  return { count: told.length, source: named?.source };
}

/** The acts of each volume, with the places that they have now. */
function followActs(
  volumes: readonly PlotVolume[],
  met: MetDocuments,
  facts: VolumeFacts,
  before: readonly Told[] = [],
) {
  const known = new Map(met.acts.map((one) => [one.key, one]));
  /** The volume whose outline tells most of an act. */
  const findOutlined = (act: PlotAct) => {
    const [most, next] = met.volumes
      .map((one) => ({ volume: one.key, ...outlineOf(act, one, facts) }))
      .sort((a, b) => b.count - a.count);
    return most && most.count > (next?.count ?? 0) ? most : undefined;
  };
  /** The agent may have put an act elsewhere, or called it otherwise: only what is new in the documents changes it. */
  const follow = (act: PlotAct): { readonly volume?: string; readonly row: PlotAct } => {
    const { thing, former } = known.get(act.id) ?? {};
    if (thing) {
      const isMoved = former && former.within !== thing.within;
      return { ...(isMoved && { volume: thing.within }), row: { ...act, source: thing.source } };
    }
    const key = keyOfAct(act);
    const { volume, source } = findOutlined(act) ?? {};
    const was = before.find(({ said = {} }) => key in said);
    const isAsRead = source && was?.said?.[key] === digestOf(act.title ?? '');
    return {
      ...(was && was.key !== volume && { volume }),
      row: {
        ...act,
        ...(isAsRead && { title: source.heading }),
        ...(act.source && source && { source }),
      },
    };
  };
  const followed = new Map(volumes.map(({ id }) => [id, new Map<unknown, PlotAct>()]));
  for (const { id, acts = [] } of volumes) {
    for (const act of acts) {
      const { volume = id, row } = follow(act);
      // A new volume has come with the acts that another one had. What the agent tells of may have no id.
      const key = act.id ?? act;
      const present = followed.get(volume) ?? followed.get(id);
      present?.set(key, { ...present.get(key), ...row });
    }
  }
  return ({ id }: PlotVolume): readonly PlotAct[] => [...(followed.get(id)?.values() ?? [])];
}

/** Acts with new numbers, in the order of the documents. What these don't know stays in its place. */
function inReadOrder(rows: readonly PlotAct[], read: readonly PlotAct[]): readonly PlotAct[] {
  const known = new Map(rows.map((row) => [row.id, row]));
  const ordered = read.flatMap(({ id }) => known.get(id) ?? []);
  const moved = new Set(ordered);
  return rows.map((row) => (moved.has(row) && ordered.shift()) || row);
}

/** How the program calls an act, by its volume's number and its own. */
const COUNTED_ACT = /^幕(?:\S+-[0-9]+| \S+)$/;

const STATED = ['goal', 'enemy', 'climax'] as const;

/** What the agent has only read in the outlines of a volume is what they state now. */
function followFacts(row: PlotVolume, { former }: Met, facts: readonly KeyValueRow[]) {
  const said = Object.entries(former?.said ?? {});
  const entries = STATED.flatMap((member) => {
    const digest = row[member] && digestOf(row[member]);
    const [name] = said.find(([, before]) => before === digest) ?? [];
    // Where two documents state it, either may be meant.
    const [fact, other] = facts.filter(({ key }) => key === name);
    return fact && !other ? [[member, fact.value]] : [];
  });
  return Object.fromEntries(entries) as Partial<PlotVolume>;
}

/** The facts that the archive repeats, and the acts of which the outline tells. */
export function repeatedFacts(row: PlotVolume | undefined, one: Met, facts: VolumeFacts) {
  const values = new Set(STATED.map((member) => row?.[member]));
  const stated = facts.get(one.thing.key)?.flatMap((section) => section.facts) ?? [];
  const repeated = stated.filter(({ value }) => values.has(value));
  const acts = (row?.acts ?? []).flatMap((act) => {
    const { count, source } = outlineOf(act, one, facts);
    return count > 0 ? [[keyOfAct(act), digestOf(source?.heading ?? '')]] : [];
  });
  return Object.fromEntries([
    ...repeated.map(({ key, value }) => [key, digestOf(value)]),
    ...acts,
  ]) as Readonly<Record<string, string>>;
}

/** The volumes with all that the documents say of them now. */
export function followVolumes(
  { archive, told }: ProjectDomain,
  met: MetDocuments,
  read: readonly PlotVolume[],
  facts: VolumeFacts,
  follow: (doc: PlotDoc, name: string) => PlotDoc,
): readonly PlotVolume[] {
  const rows = archive.plot?.volumes ?? [];
  const actsOf = followActs(rows, met, facts, told?.volumes);
  const factsOf = ({ thing }: Met) =>
    facts.get(thing.key)?.flatMap((section) => section.facts) ?? [];
  const metAs = new Map(met.volumes.map((one) => [one.key, one]));
  const titles = new Map(read.flatMap(({ acts = [] }) => acts).map(({ id, title }) => [id, title]));
  const recount = (act: PlotAct, count: string): PlotAct => {
    const title = COUNTED_ACT.test(act.title ?? '') ? titles.get(act.id) : undefined;
    // Where only the agent tells of acts, they are counted in their volume as well.
    const counted = title ?? (count && act.title?.replace(/^幕[^\s-]+-[0-9]+/, count));
    return counted ? { ...act, title: counted } : act;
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
    const own = actsOf(row);
    const isRearranged = own.map(keyOfAct).join() !== row.acts?.map(keyOfAct).join();
    const isCounted =
      (isRenumbered || isRearranged) && number !== undefined && number < FINAL_VOLUME;
    const counted = own.map((act, at) => recount(act, isCounted ? `幕${number}-${at + 1}` : ''));
    const isRecounted = counted.some(({ title }, index) => title !== own[index]?.title);
    const acts = isRecounted ? inReadOrder(counted, volume?.acts ?? []) : counted;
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
      ...(one && followFacts(row, one, factsOf(one))),
      ...(isRenumbered && { title }),
      ...(subtitle && { subtitle }),
      ...((row.acts || acts.length > 0) && { acts }),
      ...(docs && { docs }),
    };
  });
  return inOrderOfNumbers(followed);
}
