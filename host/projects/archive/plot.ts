import { FINAL_VOLUME, volumeNumber } from '../../../lib/archive/plotVolumes';
import { placeKey } from '../../../lib/archive/told';
import { digestOf } from './digest';
import type { Met } from './meet';
import type { Row } from './rows';

const STATED = ['goal', 'enemy', 'climax'] as const;

/** What the documents of a volume state of it, such as "卷目标：守桥". */
function statedIn({ docs = [], outline = [] }: Row) {
  const places = new Set(docs.map(({ source }) => placeKey(source)));
  return outline.filter(({ note, source }) => note && places.has(placeKey(source)));
}

/** The facts that the archive repeats. */
export function repeatedFacts(row: Row | undefined, read: Row) {
  const values = new Set(STATED.map((member) => row?.[member]));
  const repeated = statedIn(read).filter(({ note }) => values.has(note));
  return Object.fromEntries(repeated.map(({ title, note }) => [title, digestOf(note)]));
}

/**
 * A volume as its documents have it now. The agent may call it otherwise, and may have read in them what they state.
 */
export function followVolume(row: Row, { thing, former, read }: Met): Row {
  const facts = STATED.flatMap((member) => {
    const digest = row[member] && digestOf(row[member]);
    const [name] = Object.entries(former?.said ?? {}).find(([, before]) => before === digest) ?? [];
    // Where two documents state it, either may be meant.
    const [fact, other] = statedIn(read).filter(({ title }) => title === name);
    return fact && !other ? [[member, fact.note]] : [];
  });
  const [number, before] = [read.title, row.title].map(volumeNumber);
  const isRenumbered = number !== undefined && before !== undefined && number !== before;
  const isNamed = thing.name !== thing.trait && volumeNumber(thing.name) === undefined;
  const isAsRead = row.subtitle && row.subtitle === former?.name;
  return {
    ...row,
    ...Object.fromEntries(facts),
    ...(isRenumbered && { title: read.title }),
    ...(isAsRead && isNamed && { subtitle: thing.name }),
    ...(read.docs && { docs: read.docs }),
  };
}

/** An act under its new name, before which the agent may have put a number of its own. */
export function followAct(row: Row, { thing, former = thing }: Met): Row {
  const { title = '' } = row;
  const isRenamed = former.said && former.name !== thing.name && title.endsWith(former.name);
  return {
    ...row,
    ...(isRenamed && { title: `${title.slice(0, -former.name.length)}${thing.name}` }),
    // The agent may have put it into another volume: only what is new in the documents changes that.
    ...(former.within !== thing.within && { within: thing.within }),
  };
}

/** "幕1-2 勘验" says where the act stands. What the documents no longer tell of stands nowhere. */
export function recount(
  acts: readonly Row[],
  volumes: readonly Row[],
  isPast: (act: Row) => boolean,
): readonly Row[] {
  const numbers = new Map(volumes.map(({ key, title }) => [key, volumeNumber(title)]));
  const counts = new Map<string, number>();
  return acts.map((act) => {
    const { within = '', title } = act;
    const number = numbers.get(within) ?? FINAL_VOLUME;
    if (isPast(act) || number >= FINAL_VOLUME) return act;
    const count = (counts.get(within) ?? 0) + 1;
    counts.set(within, count);
    const counted = title?.replace(/^幕[^\s-]+-[0-9]+/, `幕${number}-${count}`);
    return counted ? { ...act, title: counted } : act;
  });
}
