import { addressChapters, followFiles } from '../../../lib/archive/chapters';
import { asGone } from '../../../lib/archive/pairRenamed';
import {
  keepVolumeIds,
  sourcesOf,
  withNewHeadings,
  withNewVolumes,
  withToldActs,
} from '../../../lib/archive/plotVolumes';
import { isMapOrHistoryRule, withNewTitles } from '../../../lib/archive/worldRules';
import { buildCharacterVisuals } from '../../../shared/characterGraph';
import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import type { ArchiveRole, ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { ARCHIVE_PAGE_KEYS, type ArchivePages, type DomainAgentResult } from './agentResult';
import { ARRAY_IDENTITY, renameForOthers } from './archivePaths';
import { callAsStored, pairPeople } from './pairPeople';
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
const keptMembers = ({ view, todos, cover, drama }: ProjectDomain) => ({
  ...(view && { view }),
  ...(todos && { todos }),
  ...(cover && { cover }),
  ...(drama && { drama }),
});

/** What the documents tell, under the names and numbers by which the archive knows it. */
function readAsStored({ domain }: Skeleton, { archive: stored }: ProjectDomain): ProjectArchive {
  const { profile, plot, characters, manuscript: _, ...others } = domain.archive;
  const volumes = plot?.volumes && keepVolumeIds(plot.volumes, stored.plot?.volumes);
  const roles = characters?.roles && callAsStored(characters.roles, stored.characters);
  // No document tells the title and genre of a short drama, so what the agent found out stands.
  const known = domain.template === 'short-drama' && stored.profile;
  return {
    ...(profile && { profile: { ...profile, ...known } }),
    ...others,
    ...(roles && { characters: { roles } }),
    ...(volumes && { plot: { volumes } }),
  };
}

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

/** The stored archive with what it lacks and the documents tell. */
export function extendFromSkeleton(stored: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const read = readAsStored(skeleton, stored);
  const archive = mergeSkeleton(stored.archive, read, { fillEmpty: false });
  const leftOut = listOf(archive.plot?.leftOut);
  const present = read.plot?.volumes?.filter(({ title }) => !leftOut.includes(title)) ?? [];
  const volumes = withNewVolumes(archive.plot?.volumes ?? [], present);
  const grown = volumes.length > 0 && { plot: { ...archive.plot, volumes } };
  return {
    ...skeleton.domain,
    ...keptMembers(stored),
    archive: withChapters({ ...archive, ...grown }, chaptersOf(skeleton)),
    binding: skeleton.isComplete ? skeleton.domain.binding : stored.binding,
  };
}

/**
 * The people as the documents call them now, and where these tell of them. It is not for reports: one
 * that gives somebody the same new name would look for the old one, and add a person.
 */
function withNewNames(stored: ProjectDomain, { domain, isComplete }: Skeleton): ProjectDomain {
  const people = domain.archive.characters?.roles ?? [];
  const { characters } = stored.archive;
  const known = listOf(characters?.roles).filter(isRecord);
  if (!isComplete || people.length === 0 || known.length === 0) return stored;
  const { rows, renamed } = pairPeople(people, known, characters?.leftOut);
  const followed = new Map<unknown, ArchiveRole>();
  for (const [person, row] of rows) {
    const { name, source } = person;
    const called = renamed.has(person) ? name : String(row.name);
    if (!followed.has(row)) followed.set(row, { ...row, name: called, source });
  }
  const roles = characters?.roles?.map((row) => followed.get(row) ?? asGone(row));
  const leftOut = people.filter((person) => !rows.has(person)).map(({ name }) => name);
  const { leftOut: _, ...others } = characters ?? {};
  const list = { ...others, roles, ...(leftOut.length > 0 && { leftOut }) };
  const archive = { ...stored.archive, characters: list };
  if (renamed.size === 0) return { ...stored, archive };
  const named = structuredClone({ ...stored, archive });
  for (const [{ name }, row] of renamed) renameForOthers(named, row.name, name);
  return named;
}

/** The people of the graph are those of the list, once there is one. */
const withDrawnPeople = (archive: ProjectArchive): ProjectArchive =>
  archive.characters?.graph ? withCharacterVisuals(archive) : archive;

/** People, rules, volumes and acts under their names and in the places that the documents give them now. */
function asDocumented(before: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const stored = withNewNames(before, skeleton);
  if (!skeleton.isComplete) return stored;
  const { settings, plot } = stored.archive;
  const { rules } = skeleton.domain.archive.settings ?? {};
  const { volumes } = skeleton.domain.archive.plot ?? {};
  const pages = {
    ...(settings?.rules && rules && { settings: withNewTitles(settings, rules) }),
    ...(plot?.volumes &&
      volumes && { plot: { ...plot, volumes: withNewHeadings(plot.volumes, volumes) } }),
  };
  return { ...stored, archive: { ...stored.archive, ...pages } };
}

/** What an archive becomes after a run that has reported nothing. */
export function followDocuments(stored: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const followed = extendFromSkeleton(asDocumented(stored, skeleton), skeleton);
  return { ...followed, archive: withDrawnPeople(followed.archive) };
}

const hasDocument = (row: JsonRecord) =>
  Boolean(row.source) || listOf(row.docs).length > 0 || sourcesOf(row).length > 0;

/** The rows that only the agent has told: no document can say that they are gone. */
function findToldRows(
  key: string,
  rows: readonly unknown[],
  known: readonly unknown[],
): JsonRecord[] {
  const member = ARRAY_IDENTITY.get(key) ?? 'name';
  const names = new Set(rows.map((row) => isRecord(row) && row[member]));
  return known.filter(isRecord).filter((row) => !hasDocument(row) && !names.has(row[member]));
}

/**
 * Puts them behind those of the documents. A rule that the documents have below another one stands
 * there already: agents regroup rules all the time.
 */
function withToldRows(
  archive: ProjectArchive,
  stored: ProjectArchive,
  { settings }: ProjectArchive,
): ProjectArchive {
  const subrules = settings?.rules?.flatMap((rule) => rule.subrules ?? []) ?? [];
  const isSubrule = ({ title }: JsonRecord) => subrules.some((subrule) => subrule.title === title);
  const pages = ARCHIVE_PAGE_KEYS.flatMap((page) => {
    const key = AGENT_FIRST_KEYS[page];
    if (!key) return [];
    const rowsOf = (pages: ProjectArchive) =>
      listOf((pages[page] as JsonRecord | undefined)?.[key]);
    const rows = rowsOf(archive);
    const told = findToldRows(key, rows, rowsOf(stored)).filter(
      (row) => page !== 'settings' || !isSubrule(row),
    );
    const list = { [key]: [...rows, ...told] };
    return told.length > 0 ? [[page, { ...archive[page], ...list }] as const] : [];
  });
  return { ...archive, ...Object.fromEntries(pages) };
}

/** Lists that were made anew leave nothing out. */
const withoutLeftOut = (archive: ProjectArchive): ProjectArchive =>
  Object.fromEntries(
    Object.entries(archive).map(([key, page]) => {
      const { leftOut: _, ...others }: JsonRecord = { ...page };
      return [key, others];
    }),
  );

/**
 * The documents as they are now, with what the stored archive knew about each of their rows. A row of
 * theirs that they no longer name goes, unless that may only be because they could not all be read.
 */
export function rebuildFromSkeleton(before: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  if (!skeleton.isComplete) return extendFromSkeleton(before, skeleton);
  const stored = asDocumented(before, skeleton);
  const read = readAsStored(skeleton, stored);
  const merged = mergeSkeleton(read, stored.archive, { fillEmpty: false });
  const archive = withToldRows(withoutLeftOut(merged), stored.archive, read);
  const { plot } = archive;
  const volumes =
    read.plot?.volumes &&
    withToldActs(plot?.volumes ?? [], read.plot.volumes, stored.archive.plot?.volumes ?? []);
  const whole = { ...archive, ...(volumes && { plot: { ...plot, volumes } }) };
  const rebuilt = withChapters(whole, chaptersOf(skeleton));
  return {
    ...skeleton.domain,
    ...keptMembers(stored),
    archive: withDrawnPeople(rebuilt),
  };
}

/**
 * Sets right what an update may have changed and the files decide. It also remembers which volumes of
 * the documents the agent has dropped, so that they do not come back as new ones.
 */
export function settleWithDocuments(domain: ProjectDomain, skeleton: Skeleton): ProjectDomain {
  const archive = withChapters(domain.archive, chaptersOf(skeleton));
  const { leftOut: before = [], ...plot } = archive.plot ?? {};
  const known = new Set(plot.volumes?.map(({ id }) => id));
  const read = keepVolumeIds(skeleton.domain.archive.plot?.volumes ?? [], plot.volumes);
  const dropped = read.filter(({ id }) => !known.has(id)).flatMap(({ title }) => title ?? []);
  const leftOut = skeleton.isComplete ? dropped : [...new Set([...before, ...dropped])];
  const settled = { ...plot, ...(leftOut.length > 0 && { leftOut }) };
  return { ...domain, archive: { ...archive, ...(archive.plot && { plot: settled }) } };
}
