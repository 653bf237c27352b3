import { isDeepStrictEqual } from 'node:util';
import { addressChapters, followFiles } from '../../../lib/archive/chapters';
import { thingsIn } from '../../../lib/archive/told';
import { isMapOrHistoryRule } from '../../../lib/archive/worldRules';
import { buildCharacterVisuals } from '../../../shared/characterGraph';
import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import type {
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
  ToldThings,
} from '../../../shared/records/archive';
import { ARCHIVE_PAGE_KEYS, type ArchivePages, type DomainAgentResult } from './agentResult';
import { ARRAY_IDENTITY } from './archivePaths';
import { asArchived, followNamesAndPlaces, meetDocuments } from './follow';
import type { ChapterScan, Skeleton } from './skeleton';

/** By which members two versions of a row know each other, the earlier ones first. */
const IDENTITY_KEYS = ['id', 'name', 'number', 'title'];

function identityOf(item: unknown): string | undefined {
  if (!isRecord(item)) return undefined;
  // A chapter has the number 0 when its file names none.
  const isNaming = (value: unknown) =>
    typeof value === 'string' ? value !== '' : typeof value === 'number' && value !== 0;
  const key = IDENTITY_KEYS.find((name) => isNaming(item[name]));
  return key && `${key}:${item[key]}`;
}

interface MergeOptions {
  /** Whether an empty text on the base side counts as missing. */
  readonly fillEmpty?: boolean;
}

function merge(base: unknown, incoming: unknown, fillEmpty: boolean): unknown {
  if (incoming === undefined || incoming === null) return base;
  if (base === undefined || base === null || (base === '' && fillEmpty)) return incoming;
  if (Array.isArray(base)) {
    if (!Array.isArray(incoming)) return base;
    if (base.length === 0) return incoming;
    // Of several rows with one identity the first counts, so it is entered last.
    const known = new Map(incoming.toReversed().map((item) => [identityOf(item), item]));
    return base.map((item) => {
      const identity = identityOf(item);
      return identity === undefined ? item : merge(item, known.get(identity), fillEmpty);
    });
  }
  if (!isRecord(base) || !isRecord(incoming)) return base;
  const members = Object.entries(incoming).map(([key, value]) => [
    key,
    Object.hasOwn(base, key) ? merge(base[key], value, fillEmpty) : value,
  ]);
  return { ...base, ...Object.fromEntries(members) };
}

/** What the base holds stands; the other version fills what it lacks, in rows of one identity. */
export const mergeSkeleton = <T>(
  base: T,
  incoming: unknown,
  { fillEmpty = true }: MergeOptions = {},
): T => merge(base, incoming, fillEmpty) as T;

function findSkeletonMatch(base: readonly unknown[], item: unknown): unknown {
  const identity = identityOf(item);
  const known = identity && base.find((row) => identityOf(row) === identity);
  if (known || !isRecord(item)) return known;
  const find = (isSame: (row: JsonRecord) => boolean) =>
    base.find((row) => isRecord(row) && isSame(row));
  const sameText = (key: string) => {
    const text = textOf(item[key]);
    return text && find((row) => textOf(row[key]) === text);
  };
  const name = textOf(item.name);
  // The title of a person is a position that several may have, or the name that this one had before.
  return name
    ? find((row) => textOf(row.title) === name || (row.name ?? '') === item.title)
    : (sameText('id') ?? sameText('title'));
}

/** The rows of a list that another version of it leaves out. */
export const findLeftOut = (
  base: readonly unknown[],
  incoming: readonly unknown[],
): readonly unknown[] => {
  const matched = new Set(incoming.map((item) => findSkeletonMatch(base, item)));
  return base.filter((row) => !matched.has(row));
};

/** The agent's rows, as it orders and splits them, with the members that it left out. */
const mergeAgentFirstArray = (base: readonly unknown[], incoming: readonly unknown[]): unknown[] =>
  incoming.map((item) => {
    const known = findSkeletonMatch(base, item);
    if (!isRecord(item) || !isRecord(known)) return item;
    const missing = Object.entries(known).filter(([key]) => !Object.hasOwn(item, key));
    return { ...item, ...Object.fromEntries(missing) };
  });

/** The one list of each page that is the agent's to arrange. */
export const AGENT_FIRST_KEYS = {
  settings: 'rules',
  characters: 'roles',
  plot: 'volumes',
  manuscript: undefined,
} as const;

export function withCharacterVisuals(archive: ProjectArchive): ProjectArchive {
  const { characters } = archive;
  if (!characters) return archive;
  const visuals = buildCharacterVisuals(characters.roles, characters.factions);
  return { ...archive, characters: { ...characters, ...visuals } };
}

/** A row that a reported list leaves out stays: only an edit deletes one. */
export function mergeDomainArchive(
  base: ProjectArchive,
  incoming: ArchivePages | undefined,
): ProjectArchive {
  if (!incoming) return base;
  const pages = ARCHIVE_PAGE_KEYS.flatMap((page) => {
    const said = incoming[page];
    if (!said) return [];
    const stored: JsonRecord = { ...base[page] };
    const given = page === 'manuscript' ? addressChapters(said, base.manuscript) : said;
    const merged: JsonRecord = mergeSkeleton(stored, given);
    const key = AGENT_FIRST_KEYS[page];
    const rows = key ? listOf(given[key]) : [];
    if (!key || rows.length === 0) return [[page, merged] as const];
    const known = listOf(stored[key]);
    const arranged = [...mergeAgentFirstArray(known, rows), ...findLeftOut(known, rows)];
    return [[page, { ...merged, [key]: arranged }] as const];
  });
  const archive: ProjectArchive = { ...base, ...Object.fromEntries(pages) };
  const rules = archive.settings?.rules;
  const canon = Array.isArray(rules) && {
    settings: { ...archive.settings, rules: rules.filter((rule) => !isMapOrHistoryRule(rule)) },
  };
  const merged = { ...archive, ...canon };
  // People whom the agent has not classified yet have no place in the graph.
  return incoming.characters ? withCharacterVisuals(merged) : merged;
}

export function mergeDomainAgentResult(
  domain: ProjectDomain,
  result: DomainAgentResult | null,
): ProjectDomain {
  if (!result) return domain;
  const { profile, archive, view, todos } = result;
  const described = profile && { profile: { ...domain.archive.profile, ...profile } };
  return {
    ...domain,
    archive: mergeDomainArchive({ ...domain.archive, ...described }, archive),
    ...(view && { view }),
    ...(todos && { todos }),
  };
}

/** What only the agent and the author's requests have put into the archive. */
const keptMembers = ({ view, todos, cover, drama, told }: ProjectDomain) => ({
  ...(told && { told }),
  ...(view && { view }),
  ...(todos && { todos }),
  ...(cover && { cover }),
  ...(drama && { drama }),
});

/** The chapters are those of the files, whatever anybody reports. */
export function withChapters(
  archive: ProjectArchive,
  { manuscript, isComplete }: ChapterScan,
): ProjectArchive {
  if (!manuscript) return archive;
  return { ...archive, manuscript: followFiles(manuscript, archive.manuscript, isComplete) };
}

const chaptersOf = ({ domain, isComplete }: Skeleton): ChapterScan => ({
  manuscript: domain.archive.manuscript,
  isComplete,
});

/** What the documents tell, under the names and ids by which the archive knows it. */
function readAsStored({ domain }: Skeleton, stored: ProjectDomain): ProjectArchive {
  const { profile, manuscript: _, ...pages } = domain.archive;
  // No document tells the title and genre of a short drama, so what the agent found out stands.
  const known = domain.template === 'short-drama' && stored.archive.profile;
  return {
    ...(profile && { profile: { ...profile, ...known } }),
    ...asArchived(pages, meetDocuments(stored, domain.told ?? thingsIn(pages))),
  };
}

/** Adds the volumes that are new in the documents, each behind the one that it follows there. */
function withNewVolumes(
  { archive, told = thingsIn(archive) }: ProjectDomain,
  read: readonly PlotVolume[] = [],
): readonly PlotVolume[] {
  const volumes = [...(archive.plot?.volumes ?? [])];
  const known = new Set([...volumes.map(({ id }) => id), ...told.volumes.map(({ key }) => key)]);
  const placeOf = (volume: PlotVolume) => volumes.findIndex(({ id }) => id === volume.id);
  for (const [index, volume] of read.entries()) {
    const before = read.slice(0, index).findLast((other) => placeOf(other) >= 0);
    if (!known.has(volume.id)) volumes.splice(before ? placeOf(before) + 1 : 0, 0, volume);
  }
  return volumes;
}

/**
 * An older program did not keep what the documents told. The rows still say where they stood there, and their lists
 * named what the agent had dropped.
 */
function withTold(stored: ProjectDomain, { domain }: Skeleton): ProjectDomain {
  const { archive } = stored;
  if (stored.told || Object.keys(archive).length === 0) return stored;
  const rows = thingsIn(archive);
  const now = domain.told ?? thingsIn(domain.archive);
  const titles = new Map(domain.archive.plot?.volumes?.map(({ id, title }) => [id, title]));
  const toldOf = (kind: keyof ToldThings, page?: object): readonly Told[] => {
    const { leftOut }: JsonRecord = { ...page };
    const known = rows[kind].map((row) => {
      const isSame = ({ source }: Told) => source && isDeepStrictEqual(source, row.source);
      return { ...row, name: now[kind].find(isSame)?.name ?? row.name };
    });
    const dropped = now[kind]
      .filter(({ key, name }) => listOf(leftOut).includes(titles.get(key) ?? name))
      .filter(({ name }) => !known.some((row) => row.name === name))
      .map((thing) => ({ ...thing, key: `dropped ${thing.key}` }));
    return [...known, ...dropped];
  };
  const told = {
    roles: toldOf('roles', archive.characters),
    rules: toldOf('rules', archive.settings),
    volumes: toldOf('volumes', archive.plot),
    acts: toldOf('acts'),
  };
  return { ...stored, told };
}

/** The stored archive with what it lacks and the documents tell: what a round reports may speak of it. */
export function extendFromSkeleton(before: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const stored = withTold(before, skeleton);
  const read = readAsStored(skeleton, stored);
  const archive = mergeSkeleton(stored.archive, read, { fillEmpty: false });
  const volumes = withNewVolumes({ ...stored, archive }, read.plot?.volumes);
  const grown = volumes.length > 0 && { plot: { ...archive.plot, volumes } };
  return {
    ...skeleton.domain,
    ...keptMembers(stored),
    archive: withChapters({ ...archive, ...grown }, chaptersOf(skeleton)),
    binding: skeleton.isComplete ? skeleton.domain.binding : stored.binding,
  };
}

/** The people of the graph are those of the list, once there is one. */
const withDrawnPeople = (archive: ProjectArchive): ProjectArchive =>
  archive.characters?.graph ? withCharacterVisuals(archive) : archive;

function withNamesAndPlaces(domain: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  if (!skeleton.isComplete) return domain;
  const followed = followNamesAndPlaces(domain, skeleton.domain);
  return { ...followed, archive: withDrawnPeople(followed.archive) };
}

/** Sets right what the reports of a round may have changed and the documents decide. */
export const settleWithDocuments = (domain: ProjectDomain, skeleton: Skeleton): ProjectDomain => {
  const archive = withChapters(domain.archive, chaptersOf(skeleton));
  return withNamesAndPlaces({ ...domain, archive }, skeleton);
};

/** What an archive becomes after a run that has reported nothing. */
export const followDocuments = (stored: ProjectDomain, skeleton: Skeleton): ProjectDomain =>
  withNamesAndPlaces(extendFromSkeleton(stored, skeleton), skeleton);

const hasDocument = (row: JsonRecord): boolean =>
  Boolean(row.source) ||
  [...listOf(row.docs), ...listOf(row.acts)].filter(isRecord).some(hasDocument);

/**
 * The documents' rows, and behind them those that only the agent has told: no document can say that these are
 * gone. A rule that the documents have below another one stands there already: agents regroup rules all the
 * time.
 */
function withToldRows(read: ProjectArchive, stored: ProjectArchive): ProjectArchive {
  const rules = read.settings?.rules ?? [];
  const subrules = new Set(rules.flatMap((rule) => rule.subrules?.map(({ title }) => title) ?? []));
  const add = (key: string, rows: unknown, known: unknown) => {
    const nameOf = (row: JsonRecord) => row[ARRAY_IDENTITY.get(key) ?? 'name'];
    const names = new Set(listOf(rows).filter(isRecord).map(nameOf));
    const told = listOf(known)
      .filter(isRecord)
      .filter((row) => !hasDocument(row) && !names.has(nameOf(row)))
      .filter((row) => key !== 'rules' || !subrules.has(String(row.title)));
    return rows !== undefined && told.length > 0 && { [key]: [...listOf(rows), ...told] };
  };
  const volumes = read.plot?.volumes?.map((volume) => {
    const row = stored.plot?.volumes?.find(({ id }) => id === volume.id);
    return { ...volume, ...add('acts', volume.acts ?? [], row?.acts) };
  });
  const whole: ProjectArchive = { ...read, ...(volumes && { plot: { volumes } }) };
  const pages = ARCHIVE_PAGE_KEYS.flatMap((page) => {
    const key = AGENT_FIRST_KEYS[page] ?? '';
    const rowsOf = (archive: ProjectArchive) => (archive[page] as JsonRecord | undefined)?.[key];
    const list = add(key, rowsOf(whole), rowsOf(stored));
    return list ? [[page, { ...whole[page], ...list }] as const] : [];
  });
  return { ...whole, ...Object.fromEntries(pages) };
}

/**
 * The documents as they are now, with what the archive knows about each of their rows. A row of theirs that
 * they no longer name goes, unless that may only be because they could not all be read.
 */
export function rebuildFromSkeleton(before: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const stored = followDocuments(before, skeleton);
  if (!skeleton.isComplete) return stored;
  const read = withToldRows(readAsStored(skeleton, stored), stored.archive);
  const archive = mergeSkeleton(read, stored.archive, { fillEmpty: false });
  return { ...stored, archive: withDrawnPeople(archive) };
}
