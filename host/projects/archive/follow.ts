import { createHash } from 'node:crypto';
import { volumeNumber } from '../../../lib/archive/plotVolumes';
import { keyOfDoc } from '../../../lib/archive/told';
import type {
  ArchiveRole,
  ArchiveSource,
  PlotAct,
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  ToldThings,
  WorldRule,
} from '../../../shared/records/archive';
import { renameForOthers } from './archivePaths';
import { type Meeting, type Met, meetDocuments } from './meet';

const digestOf = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64url').slice(0, 12);

/** What the documents say of one of their rows, but for its name and place. */
function saidOf<Row extends object>(row: Row | undefined, members: readonly (keyof Row)[]) {
  const said = members.flatMap((member) =>
    row?.[member] === undefined ? [] : [[member, digestOf(row[member])]],
  );
  return Object.fromEntries(said) as Readonly<Record<string, string>>;
}

/** Who has a new name that nobody else has, or that its bearer gives up for another one. */
function renamedAmong(met: readonly Met[]): readonly Met[] {
  const isRenamed = ({ thing, former, key }: Met) => former?.name === key && thing.name !== key;
  let renamed = met.filter(isRenamed);
  for (let count = -1; count !== renamed.length; ) {
    count = renamed.length;
    const others = new Set(renamed);
    const taken = new Set(met.filter((one) => !others.has(one)).map(({ key }) => key));
    renamed = renamed.filter(({ thing }) => !taken.has(thing.name));
  }
  return renamed;
}

/**
 * The rows under the names that their documents give them now, unless the agent has called them otherwise. What
 * it has only taken over from the documents, and not said itself, is what they say now.
 */
function followRows<Row extends ArchiveRole | WorldRule>(
  rows: readonly Row[],
  documented: readonly Row[],
  members: readonly (keyof Row)[],
  met: readonly Met[],
  nameOf: (row: Row) => string,
  call: (row: Row, name: string) => Row,
) {
  const telling = new Map(documented.toReversed().map((row) => [nameOf(row), row]));
  const followSaid = (row: Row, { thing, former }: Met): Row => {
    const now = telling.get(thing.key);
    const repeated = Object.entries(saidOf(row, members)).filter(
      ([member, digest]) => digest === former?.said?.[member],
    );
    const entries = repeated.map(([member]) => [member, now?.[member as keyof Row]]);
    return { ...row, ...Object.fromEntries(entries) };
  };
  const renamed = new Map(renamedAmong(met).map(({ thing, key }) => [key, thing.name]));
  const metAs = new Map(met.toReversed().map((one) => [one.key, one]));
  // A report may have told of somebody by the new name already. Else somebody who has gone had the same.
  const names = new Set(renamed.values());
  const doubles = new Map(rows.flatMap((row) => (row.source ? [] : [[nameOf(row), row]])));
  const followed = rows.flatMap((row) => {
    const former = nameOf(row);
    if (names.has(former) && !renamed.has(former)) return [];
    const name = renamed.get(former) ?? former;
    const one = metAs.get(former);
    const source = one?.thing.source ?? row.source;
    const reported = name === former || renamed.has(name) ? undefined : doubles.get(name);
    const said = one ? followSaid(row, one) : row;
    return [call({ ...said, ...reported, ...(source && { source }) }, name)];
  });
  const told = met.map(({ thing, key }) => ({
    ...thing,
    key: renamed.get(key) ?? key,
    said: saidOf(telling.get(thing.key), members),
  }));
  return { rows: followed, renamed, told };
}

interface Part {
  readonly title?: string;
  readonly source?: ArchiveSource;
}

/** The acts or the documents of all volumes with the places that they have now, by their volumes. */
function followParts<T extends Part>(
  volumes: readonly PlotVolume[],
  met: readonly Met[],
  partsOf: (volume: PlotVolume) => readonly T[] | undefined,
  keyOf: (part: T) => string | undefined,
): ReadonlyMap<string, readonly T[]> {
  const known = new Map(met.map((one) => [one.key, one]));
  const followed = new Map(volumes.map(({ id }) => [id, new Map<unknown, T>()]));
  for (const volume of volumes) {
    for (const row of partsOf(volume) ?? []) {
      const { thing, former } = known.get(keyOf(row) ?? '') ?? {};
      const { name: title, source = row.source, within = volume.id } = thing ?? {};
      const part = {
        ...row,
        ...(source && { source }),
        ...(former && row.title === former.name && { title }),
      };
      const isMoved = former && former.within !== within && followed.has(within);
      const parts = followed.get(isMoved ? within : volume.id);
      // A new volume has come with what another one had.
      const key = keyOf(part) ?? part;
      parts?.set(key, { ...parts.get(key), ...part });
    }
  }
  return new Map([...followed].map(([id, parts]) => [id, [...parts.values()]]));
}

/** How the program calls an act, by its volume's number and its own. */
const COUNTED_ACT = /^幕(?:\S+-[0-9]+| \S+)$/;

/** The volumes with the numbers that they have now, and what their documents tell of at its place. */
function followVolumes(
  rows: readonly PlotVolume[],
  { volumes, acts, docs }: Meeting,
  read: readonly PlotVolume[] = [],
): PlotVolume[] {
  const titles = new Map(
    read.flatMap((volume) => [volume, ...(volume.acts ?? [])]).map(({ id, title }) => [id, title]),
  );
  const called = new Map(
    [...volumes, ...acts].map(({ thing, key }) => [key, titles.get(thing.key)]),
  );
  const recount = (act: PlotAct, volume: number | undefined): PlotAct => {
    const title = COUNTED_ACT.test(act.title ?? '') ? called.get(act.id) : undefined;
    // Where only the agent tells of acts, they bear the number of their volume as well.
    const counted = title ?? (volume && act.title?.replace(/^幕[^\s-]+(?=-[0-9])/, `幕${volume}`));
    return counted ? { ...act, title: counted } : act;
  };
  const actsIn = followParts(
    rows,
    acts,
    (volume) => volume.acts,
    ({ id }) => id,
  );
  const docsIn = followParts(rows, docs, (volume) => volume.docs, keyOfDoc);
  return rows.map((row) => {
    const title = called.get(row.id);
    const [number, former] = [title, row.title].map(volumeNumber);
    const [acts = [], docs = []] = [actsIn.get(row.id), docsIn.get(row.id)];
    const isRenumbered = number && former && number !== former;
    const volume = isRenumbered ? number : undefined;
    return {
      ...row,
      ...(isRenumbered && { title }),
      ...((row.acts || acts.length > 0) && { acts: acts.map((act) => recount(act, volume)) }),
      ...((row.docs || docs.length > 0) && { docs }),
    };
  });
}

/**
 * The archive with the names and places that the documents give to its rows now. It comes behind the reports
 * of a round: one that gives somebody the same new name looks for the old one.
 */
export function followNamesAndPlaces(
  domain: ProjectDomain,
  documents: ProjectArchive,
): ProjectDomain {
  const met = meetDocuments(domain, documents);
  const { characters, settings, plot } = domain.archive;
  const people = followRows(
    characters?.roles ?? [],
    documents.characters?.roles ?? [],
    ['kind', 'title', 'motivation', 'arc'],
    met.roles,
    ({ name }) => name,
    (row, name) => ({ ...row, name }),
  );
  const rules = followRows(
    settings?.rules ?? [],
    documents.settings?.rules ?? [],
    ['note', 'detail', 'subrules'],
    met.rules,
    ({ title }) => title,
    (row, title) => ({ ...row, title }),
  );
  const archive = {
    ...domain.archive,
    ...(characters?.roles && { characters: { ...characters, roles: people.rows } }),
    ...(settings?.rules && { settings: { ...settings, rules: rules.rows } }),
    ...(plot?.volumes && {
      plot: { ...plot, volumes: followVolumes(plot.volumes, met, documents.plot?.volumes) },
    }),
  };
  const withKeys = (list: readonly Met[]) => list.map(({ thing, key }) => ({ ...thing, key }));
  const told: ToldThings = {
    roles: people.told,
    rules: rules.told,
    volumes: withKeys(met.volumes),
    acts: withKeys(met.acts),
    docs: met.docs.map(({ thing }) => thing),
  };
  if (people.renamed.size === 0) return { ...domain, archive, told };
  const followed = structuredClone({ ...domain, archive, told });
  renameForOthers(followed, people.renamed);
  return followed;
}
