import { addressChapters } from '../../../lib/archive/chapters';
import { isMapOrHistoryRule } from '../../../lib/archive/worldRules';
import { buildCharacterVisuals } from '../../../shared/characterGraph';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { ARCHIVE_PAGE_KEYS, type ArchivePages, type DomainAgentResult } from './agentResult';

/** By which members two versions of a row know each other, the earlier ones first. */
const IDENTITY_KEYS = ['id', 'name', 'number', 'title'];

/** A chapter has the number 0 when its file names none. */
const isNaming = (value: unknown) =>
  typeof value === 'string' ? value !== '' : typeof value === 'number' && value !== 0;

function identityOf(item: unknown): string | undefined {
  if (!isRecord(item)) return undefined;
  const key = IDENTITY_KEYS.find((name) => isNaming(item[name]));
  return key && `${key}:${item[key]}`;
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
export const mergeSkeleton = <T>(base: T, incoming: unknown, { fillEmpty = true } = {}): T =>
  merge(base, incoming, fillEmpty) as T;

/** A row with an id of its own is new, whatever its title: two versions of one have the same by what both are known. */
function isSameRow(row: unknown, item: JsonRecord): row is JsonRecord {
  if (!isRecord(row)) return false;
  const key = IDENTITY_KEYS.find((name) => isNaming(row[name]) && isNaming(item[name]));
  return key !== undefined && String(row[key]) === String(item[key]);
}

function findSkeletonMatch(base: readonly unknown[], item: unknown): unknown {
  if (!isRecord(item)) return undefined;
  const { name, title } = item;
  return (
    base.find((row) => isSameRow(row, item)) ??
    // The title of a person is a position that several may have, or the name that this one had before.
    (name && base.find((row) => isRecord(row) && (row.title === name || row.name === title)))
  );
}

/** The rows of a list that another version of it leaves out. */
export const findLeftOut = (
  base: readonly unknown[],
  incoming: readonly unknown[],
): readonly unknown[] => {
  const matched = new Set(incoming.map((item) => findSkeletonMatch(base, item)));
  return base.filter((row) => !matched.has(row));
};

/** Puts rows into a list that lacks them, each behind the one that it follows in their own order. */
export function insertRows<T>(
  list: readonly T[],
  rows: readonly T[],
  find: (row: T) => T | undefined,
): T[] {
  const whole = [...list];
  let place = 0;
  for (const row of rows) {
    const known = find(row);
    if (known === undefined) whole.splice(place, 0, row);
    place = whole.indexOf(known ?? row) + 1;
  }
  return whole;
}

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
    // The agent's rows, as it orders and splits them, with the members that it left out.
    const known = listOf(stored[key]);
    const met = rows.map((row) => findSkeletonMatch(known, row));
    const arranged = rows.map((row, at) => (isRecord(row) ? { ...(met[at] ?? {}), ...row } : row));
    const whole = insertRows(arranged, known, (row) => arranged[met.indexOf(row)]);
    return [[page, { ...merged, [key]: whole }] as const];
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
