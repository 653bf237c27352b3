import {
  FINAL_VOLUME,
  inOrderOfNumbers,
  volumeName,
  volumeNumber,
} from '../../../lib/archive/plotVolumes';
import { placeKey } from '../../../lib/archive/told';
import type { PlotAct, PlotDoc, PlotVolume } from '../../../shared/records/archive';
import { digestOf } from './digest';
import type { Met } from './meet';
import type { VolumeFacts } from './skeleton';

/** The acts of each volume, with the places that they have now. */
function followActs(volumes: readonly PlotVolume[], met: readonly Met[]) {
  const known = new Map(met.map((one) => [one.key, one]));
  const followed = new Map(volumes.map(({ id }) => [id, new Map<unknown, PlotAct>()]));
  for (const volume of volumes) {
    for (const row of volume.acts ?? []) {
      const { thing, former } = known.get(row.id) ?? {};
      const { source = row.source, within = volume.id } = thing ?? {};
      const isMoved = former && former.within !== within && followed.has(within);
      const acts = followed.get(isMoved ? within : volume.id);
      // A new volume has come with the acts that another one had. What the agent tells of may have no id.
      const key = row.id ?? row;
      acts?.set(key, { ...acts.get(key), ...row, ...(source && { source }) });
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
function followFacts(row: PlotVolume, { former, thing }: Met, facts: VolumeFacts) {
  const said = Object.entries(former?.said ?? {});
  const entries = STATED.flatMap((member) => {
    const digest = row[member] && digestOf(row[member]);
    const [name] = said.find(([, before]) => before === digest) ?? [];
    // Where two documents state it, either may be meant.
    const [fact, other] = facts.get(thing.key)?.filter(({ key }) => key === name) ?? [];
    return fact && !other ? [[member, fact.value]] : [];
  });
  return Object.fromEntries(entries) as Partial<PlotVolume>;
}

/** The facts that the archive repeats. */
export function repeatedFacts(row: PlotVolume | undefined, { thing }: Met, facts: VolumeFacts) {
  const values = new Set(STATED.map((member) => row?.[member]));
  const repeated = facts.get(thing.key)?.filter(({ value }) => values.has(value)) ?? [];
  return Object.fromEntries(repeated.map(({ key, value }) => [key, digestOf(value)]));
}

/** The volumes with all that the documents say of them now. */
export function followVolumes(
  rows: readonly PlotVolume[],
  met: { readonly volumes: readonly Met[]; readonly acts: readonly Met[] },
  read: readonly PlotVolume[],
  facts: VolumeFacts,
  follow: (doc: PlotDoc, name: string) => PlotDoc,
): readonly PlotVolume[] {
  const actsOf = followActs(rows, met.acts);
  const metAs = new Map(met.volumes.map((one) => [one.key, one]));
  const titles = new Map(read.flatMap(({ acts = [] }) => acts).map(({ id, title }) => [id, title]));
  const recount = (act: PlotAct, volume: number | undefined): PlotAct => {
    const title = COUNTED_ACT.test(act.title ?? '') ? titles.get(act.id) : undefined;
    // Where only the agent tells of acts, they bear the number of their volume as well.
    const counted = title ?? (volume && act.title?.replace(/^幕[^\s-]+(?=-[0-9])/, `幕${volume}`));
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
    const isCounted = isRenumbered && number < FINAL_VOLUME;
    // The agent may call a volume otherwise than its documents do, and these may no longer name it.
    const one = metAs.get(row.id);
    const isAsRead = row.subtitle && row.subtitle === one?.former?.name;
    const name = isAsRead && volume ? volumeName(volume) : '';
    const subtitle = volumeNumber(name) === undefined && name;
    const own = actsOf(row);
    const counted = own.map((act) => recount(act, isCounted ? number : undefined));
    const isRecounted = counted.some(({ title }, index) => title !== own[index]?.title);
    const acts = isRecounted ? inReadOrder(counted, volume?.acts ?? []) : counted;
    const kept = row.docs?.map((doc) => follow(doc, doc.source?.heading ?? ''));
    const others = kept?.filter((doc) => merged.has(placeOf(doc))) ?? [];
    const docs = volume?.docs ? [...volume.docs, ...others] : kept;
    return {
      ...row,
      ...(one && followFacts(row, one, facts)),
      ...(isRenumbered && { title }),
      ...(subtitle && { subtitle }),
      ...((row.acts || acts.length > 0) && { acts }),
      ...(docs && { docs }),
    };
  });
  return inOrderOfNumbers(followed);
}
