import {
  isRecord,
  type JsonRecord,
  listOf,
  parseJson,
  textOf,
  textsOf,
} from '../../../shared/jsonValues';
import { type DomainView, normalizeDomainView } from '../../../shared/pageViews';
import type { DomainProfile, DomainTodo } from '../../../shared/records/archive';
import { normalizeDomainCover } from './cover';
import { normalizeDomainTodos } from './todos';

/** The archive's pages, in the order in which they are merged. */
export const ARCHIVE_PAGE_KEYS = ['settings', 'characters', 'plot', 'manuscript'] as const;

export type ArchivePageKey = (typeof ARCHIVE_PAGE_KEYS)[number];
export type ArchivePages = Readonly<Partial<Record<ArchivePageKey, JsonRecord>>>;

/** What the agent reports on the archive, after everything unusable has been dropped. */
export interface DomainAgentResult {
  readonly profile?: DomainProfile;
  readonly archive?: ArchivePages;
  readonly view?: DomainView;
  readonly todos?: readonly DomainTodo[];
  readonly cover?: string;
}

/** Where only certain words are allowed, since the pages branch on them. */
const ARCHIVE_ENUMS: ReadonlyMap<string, readonly string[]> = new Map([
  ['settings.map.state', ['has', 'none']],
  ['settings.map.regions[].landmarks[].kind', ['city', 'shrine', 'ruin', 'site', 'pin']],
  ['settings.map.regions[].landmarks[].status', ['canon', 'idea']],
  ['settings.map.links[].status', ['canon', 'idea']],
  ['settings.history.state', ['has', 'none']],
  ['characters.roles[].kind', ['lead', 'support', 'villain', 'idea']],
  ['characters.roles[].status', ['canon', 'idea']],
  ['characters.roles[].relations[].status', ['canon', 'idea']],
  ['plot.lines[].kind', ['main', 'sub']],
  ['plot.foreshadows[].state', ['overdue', 'progress', 'planned']],
  ['manuscript.chapter.status', ['done', 'writing']],
  ['manuscript.chapterIndex[].status', ['done', 'writing']],
]);

const membersOf = (
  record: JsonRecord,
  change: (value: unknown, key: string) => unknown,
): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record)
      .map(([key, value]) => [key, change(value, key)])
      .filter(([, value]) => value !== undefined),
  );

/** Trims every text and drops what says nothing; undefined when nothing is left. */
function sanitizeArchiveValue(value: unknown): unknown {
  if (typeof value === 'string') return textOf(value);
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  if (Array.isArray(value)) {
    const items = value.map(sanitizeArchiveValue).filter((item) => item !== undefined);
    return items.length > 0 ? items : undefined;
  }
  if (!isRecord(value)) return typeof value === 'boolean' ? value : undefined;
  const record = membersOf(value, sanitizeArchiveValue);
  return Object.keys(record).length > 0 ? record : undefined;
}

/**
 * Drops a word that is not allowed at its place, and tells of it; the record around it stays, even
 * empty. The path begins with the page.
 */
export function enforceArchiveEnums(
  value: unknown,
  path: string,
  onWrong: (path: string, allowed: readonly string[]) => void = () => {},
): unknown {
  const allowed = ARCHIVE_ENUMS.get(path);
  if (allowed) {
    const word = allowed.find((known) => known === value);
    if (word === undefined) onWrong(path, allowed);
    return word;
  }
  if (Array.isArray(value)) {
    return value.map((item) => enforceArchiveEnums(item, `${path}[]`, onWrong));
  }
  if (!isRecord(value)) return value;
  return membersOf(value, (member, key) =>
    enforceArchiveEnums(member, path ? `${path}.${key}` : key, onWrong),
  );
}

/** A line needs its volume and a name, which older reports call its act. */
function normalizePlotLines(value: unknown): JsonRecord[] {
  return listOf(value).flatMap((line, index) => {
    if (!isRecord(line)) return [];
    const volumeId = textOf(line.volumeId);
    const name = textOf(line.name) ?? textOf(line.act);
    const summary = textOf(line.summary);
    if (!volumeId || !name) return [];
    return {
      id: textOf(line.id) ?? `${volumeId}-line${index + 1}`,
      volumeId,
      name,
      ...(line.kind !== undefined && { kind: line.kind }),
      ...(summary && { summary }),
      ...(Array.isArray(line.fores) && { fores: line.fores }),
    };
  });
}

function normalizePage(page: ArchivePageKey, value: unknown): JsonRecord | undefined {
  const sanitized = sanitizeArchiveValue(value);
  const record = isRecord(sanitized) ? enforceArchiveEnums(sanitized, page) : undefined;
  if (!isRecord(record)) return undefined;
  const { lines, ...others } = record;
  const plotLines = page === 'plot' ? normalizePlotLines(lines) : [];
  const cleaned =
    page === 'plot' ? { ...others, ...(plotLines.length > 0 && { lines: plotLines }) } : record;
  return Object.keys(cleaned).length > 0 ? cleaned : undefined;
}

function normalizeDomainArchiveSemantics(value: unknown): ArchivePages | undefined {
  if (!isRecord(value)) return undefined;
  const pages = ARCHIVE_PAGE_KEYS.flatMap((key) => {
    const page = normalizePage(key, value[key]);
    return page ? [[key, page] as const] : [];
  });
  return pages.length > 0 ? Object.fromEntries(pages) : undefined;
}

function normalizeDomainProfile(value: unknown): DomainProfile | undefined {
  if (!isRecord(value)) return undefined;
  const texts = membersOf(
    { name: value.name, oneLine: value.oneLine, genre: value.genre, storyLine: value.storyLine },
    textOf,
  );
  const styleDna = textsOf(value.styleDna);
  const sources = listOf(value.sources)
    .filter(isRecord)
    .flatMap((source) => {
      const file = textOf(source.file);
      return file ? [{ file, heading: textOf(source.heading) ?? '' }] : [];
    });
  const profile = {
    ...texts,
    ...(styleDna.length > 0 && { styleDna }),
    ...(sources.length > 0 && { sources }),
  };
  return Object.keys(profile).length > 0 ? profile : undefined;
}

/** The report's record. Its texts may quote code fences, so the whole text is tried first. */
export function parseProjectSitePayload(text: string): JsonRecord | undefined {
  const fenced = /```(?:json)?(.*?)```/is.exec(text)?.[1] ?? '';
  return [parseJson(text), parseJson(fenced)].find(isRecord);
}

/** The pages of a report, which stand in one of three places. */
export const reportedPages = (payload: JsonRecord): JsonRecord =>
  [payload.archive, payload.pages].find(isRecord) ?? payload;

export function readDomainAgentResult(payload: JsonRecord): DomainAgentResult | null {
  const profile = normalizeDomainProfile(payload.profile);
  const archive = normalizeDomainArchiveSemantics(reportedPages(payload));
  const view = normalizeDomainView(payload.view);
  const todos = normalizeDomainTodos(payload.todos);
  const cover = normalizeDomainCover(payload.cover);
  const result = {
    ...(profile && { profile }),
    ...(archive && { archive }),
    ...(view && { view }),
    ...(todos && { todos }),
    ...(cover && { cover }),
  };
  return Object.keys(result).length > 0 ? result : null;
}
