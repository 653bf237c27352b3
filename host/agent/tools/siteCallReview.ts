import { addressChapters } from '../../../lib/archive/chapters';
import { inOrderOfNumbers } from '../../../lib/archive/plotVolumes';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import {
  ARCHIVE_PAGE_KEYS,
  enforceArchiveEnums,
  reportedPages,
} from '../../projects/archive/agentResult';
import { ARCHIVE_BLOCKS } from '../../projects/archive/archiveBlocks';
import {
  ARRAY_IDENTITY,
  identityIn,
  type ProjectSiteEditError,
  resolveProjectSitePath,
} from '../../projects/archive/archivePaths';
import {
  type ArchiveUpdate,
  applyArchiveUpdate,
  readSiteCall,
  wordPathOf,
} from '../../projects/archive/archiveUpdate';
import { callAsNow } from '../../projects/archive/formerNames';
import { meetDocuments } from '../../projects/archive/meet';
import { AGENT_FIRST_KEYS, findLeftOut } from '../../projects/archive/merge';

const MAX_NAMED_ROWS = 10;

/** Words outside the lists of allowed ones, wherever the call would write them. */
function findWrongWords(call: JsonRecord): ProjectSiteEditError[] {
  const errors: ProjectSiteEditError[] = [];
  const check = (value: unknown, wordPath: string, editPath?: unknown) =>
    enforceArchiveEnums(value, wordPath, (path, allowed) => {
      errors.push({ path: String(editPath ?? path), error: `只能取 ${allowed.join('、')}` });
    });
  const pages = reportedPages(call);
  for (const page of ARCHIVE_PAGE_KEYS) check(pages[page], page);
  for (const edit of listOf(call.edits).filter(isRecord)) {
    const wordPath = edit.op === 'delete' ? undefined : wordPathOf(edit);
    if (wordPath !== undefined) check(edit.value ?? edit.fields, wordPath, edit.path);
  }
  return errors;
}

const ROOTS = new Set(['binding', ...ARCHIVE_BLOCKS.map(({ path }) => path.split('/')[1])]);

/** Edits beside the archive, mostly for want of a "/archive": what they write is never read. */
const findStrayEdits = (call: JsonRecord): ProjectSiteEditError[] =>
  listOf(call.edits)
    .filter(isRecord)
    .flatMap(({ path }) => {
      const root = /^\/+([^/[]+)/.exec(String(path))?.[1];
      const error = '总档里没有这个位置，四个页面和头卡都在 /archive 下';
      return root && !ROOTS.has(root) ? { path: String(path), error } : [];
    });

/** The lists of the archive in which nothing calls a row by a name, or two by the same. */
function findUnnamedRows(domain: unknown): ProjectSiteEditError[] {
  return ARCHIVE_BLOCKS.flatMap(({ path, kind, identity = '' }) => {
    const member = ARRAY_IDENTITY.get(path.slice(path.lastIndexOf('/') + 1));
    if (kind !== 'rows' || !member) return [];
    const rows = listOf(resolveProjectSitePath(domain, path)).filter(isRecord);
    const names = rows.map((row) => row[member] ?? '');
    const repeated = names.find((name, index) => names.indexOf(name) !== index);
    if (names.includes('')) return [{ path, error: `每一行都要有 ${member}` }];
    const isUnique = ['id', 'key', 'name'].includes(identity);
    return isUnique && repeated ? [{ path, error: `${member} 重复：${repeated}` }] : [];
  });
}

/** Lines without these are dropped before they are seen anywhere else. */
function findHomelessLines({ plot }: JsonRecord): ProjectSiteEditError[] {
  const lines = isRecord(plot) ? listOf(plot.lines).filter(isRecord) : [];
  const isWhole = (line: JsonRecord) => line.volumeId && (line.name || line.act);
  return lines.every(isWhole)
    ? []
    : [{ path: '/archive/plot/lines', error: '每条剧情线都要有 volumeId 和 name' }];
}

/** Rows that a list of people, rules or volumes leaves out, though no edit deletes them. */
function findForgottenRows(
  before: ProjectDomain,
  reported: JsonRecord,
  after: ProjectDomain,
): ProjectSiteEditError[] {
  return ARCHIVE_PAGE_KEYS.flatMap((page) => {
    const key = AGENT_FIRST_KEYS[page];
    const given = reported[page];
    const rows = key && isRecord(given) ? listOf(given[key]) : [];
    if (!key || rows.length === 0) return [];
    const path = `/archive/${page}/${key}`;
    const member = identityIn(key);
    const nameOf = (row: unknown) => isRecord(row) && row[member];
    const kept = listOf(resolveProjectSitePath(after, path)).map(nameOf);
    const forgotten = findLeftOut(listOf(resolveProjectSitePath(before, path)), rows)
      .map(nameOf)
      .filter((name) => name && kept.includes(name));
    if (forgotten.length === 0) return [];
    const names = forgotten.slice(0, MAX_NAMED_ROWS).join('、');
    const more = forgotten.length > MAX_NAMED_ROWS ? ` 等 ${forgotten.length} 行` : '';
    const way =
      '要去掉的行须在 edits 里用 delete 删除（本次调用或本轮更早的一次），其余的行请补进列表';
    return [{ path, error: `整份列表漏掉了已有的 ${names}${more}：${way}` }];
  });
}

/** Volumes stand by the numbers in their titles: one that is only given another place would be back at once. */
function findMisplacedVolumes(before: ProjectDomain, after: ProjectDomain): ProjectSiteEditError[] {
  const [former = [], volumes = []] = [before, after].map(({ archive }) => archive.plot?.volumes);
  const ids = [former, volumes, inOrderOfNumbers(volumes)].map((rows) => rows.map(({ id }) => id));
  const [was, given, placed] = ids.map((list) =>
    list.filter((id) => ids.every((other) => other.includes(id))).join(),
  );
  const error = '各卷按 title 里的卷号排列，要换先后须把 title 一起改';
  return given === placed || given === was ? [] : [{ path: '/archive/plot/volumes', error }];
}

/** People and rules whom a call would drop, though the next look at the documents brings them back. */
function findDocumentedRows(
  before: ProjectDomain,
  after: ProjectDomain,
  documents: ProjectArchive,
): ProjectSiteEditError[] {
  const findRows = (domain: ProjectDomain) => {
    const { roles, rules } = meetDocuments(domain, documents);
    return [
      ...roles.map(({ thing, row }) => ({ thing, path: `/archive/characters/roles[${row}]` })),
      ...rules.map(({ thing, row }) => ({ thing, path: `/archive/settings/rules[${row}]` })),
    ].map((row) => ({ ...row, isThere: resolveProjectSitePath(domain, row.path) !== undefined }));
  };
  const kept = findRows(after);
  return findRows(before)
    .filter(({ isThere }, index) => isThere && !kept[index]?.isThere)
    .map(({ thing, path }) => ({
      path,
      error: `这一行写在「${thing.source?.file}」里，每轮结束都会重新读取，请改这份文档`,
    }));
}

/** Whether a value holds all that another one says. */
function holds(value: unknown, said: unknown): boolean {
  if (Array.isArray(said)) {
    return said.every((item) => listOf(value).some((held) => holds(held, item)));
  }
  if (!isRecord(said)) return value === said;
  return isRecord(value) && Object.entries(said).every(([key, item]) => holds(value[key], item));
}

/** Which parts of a report the archive does not hold afterwards, since its own rows stand. */
function findIgnored(said: unknown, value: unknown, path: string): string[] {
  if (!isRecord(said)) return holds(value, said) ? [] : [path];
  return Object.entries(said).flatMap(([key, item]) =>
    findIgnored(item, isRecord(value) ? value[key] : undefined, path ? `${path}.${key}` : key),
  );
}

/** Lists that a call gives anew, though the rows that it leaves out stay. */
function findLongerLists(said: unknown, value: unknown, path: string): string[] {
  if (Array.isArray(said)) return listOf(value).length > said.length ? [path] : [];
  if (!isRecord(said)) return [];
  return Object.entries(said).flatMap(([key, item]) =>
    findLongerLists(item, isRecord(value) ? value[key] : undefined, `${path}/${key}`),
  );
}

const saysNothing = (value: unknown) =>
  !value || (typeof value === 'object' && Object.keys(value).length === 0);

/** Members of a call that nobody reads: of another name, at another place or in another form. */
function findUnread(call: JsonRecord, { result, drama }: ArchiveUpdate): string[] {
  const { archive: _, pages: __, ...members } = call;
  const given: JsonRecord = { ...members, ...reportedPages(call) };
  const edits = Array.isArray(call.edits);
  const read: JsonRecord = { ...result, ...result?.archive, drama, edits };
  return Object.keys(given).filter((key) => !saysNothing(given[key]) && !read[key]);
}

export interface SiteCallReview {
  readonly errors: readonly ProjectSiteEditError[];
  readonly ignored: readonly string[];
  /** Lists that hold more than the call has set. */
  readonly longer: readonly string[];
}

/**
 * What would be lost or go wrong unseen if a call of the update tool were taken as it is. The documents
 * are those that are read after every run, and have the last word on who is there.
 */
export function reviewSiteCall(
  before: ProjectDomain,
  call: JsonRecord,
  documents?: ProjectArchive,
): SiteCallReview {
  const update = callAsNow(before, readSiteCall(call));
  const { domain: after, errors } = applyArchiveUpdate(before, update);
  const known = findUnnamedRows(before).map(({ path, error }) => path + error);
  const reported = update.result?.archive ?? {};
  const { manuscript } = reported;
  const chapters = manuscript && addressChapters(manuscript, after.archive.manuscript);
  const said = { ...reported, ...(manuscript && { manuscript: { ...manuscript, ...chapters } }) };
  const edits = errors.length > 0 ? [] : update.edits.filter(isRecord);
  return {
    errors: [
      ...errors,
      ...findStrayEdits(call),
      ...findWrongWords(call),
      ...findUnnamedRows(after).filter(({ path, error }) => !known.includes(path + error)),
      ...findHomelessLines(reportedPages(call)),
      ...findForgottenRows(before, reported, after),
      ...findMisplacedVolumes(before, after),
      ...(documents ? findDocumentedRows(before, after, documents) : []),
    ],
    ignored: [...findUnread(call, update), ...findIgnored(said, after.archive, '')],
    longer: edits.flatMap(({ path, op = 'set', value, fields }) => {
      const list = String(path);
      const isSet = op === 'set';
      return isSet
        ? findLongerLists(value ?? fields, resolveProjectSitePath(after, list), list)
        : [];
    }),
  };
}
