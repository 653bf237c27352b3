import { isDeepStrictEqual } from 'node:util';
import { numberIn } from '../../../lib/archive/chapters';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import type { ChapterIndexEntry } from '../../../shared/records/archive';
import { insertRows } from './merge';

const MAX_EDIT_PATH = 512;

/** Which member names a row, by the list that it stands in. */
export const ARRAY_IDENTITY: ReadonlyMap<string, string> = new Map([
  ['roles', 'name'],
  ['rules', 'title'],
  ['factions', 'key'],
  ['volumes', 'id'],
  ['regions', 'key'],
  ['lines', 'name'],
  ['foreshadows', 'title'],
  ['chapterIndex', 'number'],
  ['todos', 'label'],
  ['relations', 'target'],
  ['subrules', 'title'],
  ['acts', 'id'],
  ['docs', 'title'],
]);

/** Which member names a row of any list. */
export const identityIn = (list: string): string => ARRAY_IDENTITY.get(list) ?? 'name';

type Segment =
  | { readonly kind: 'key'; readonly name: string }
  | { readonly kind: 'row'; readonly selector: string };

function parseSegments(path: unknown): Segment[] {
  if (typeof path !== 'string' || !path.startsWith('/') || path.length > MAX_EDIT_PATH) {
    throw new Error('path 必须是以 / 开头的路径，且不超过 512 字符');
  }
  const segments: Segment[] = [];
  let at = 0;
  while (at < path.length) {
    if (path[at] === '/') {
      at += 1;
      continue;
    }
    const name = /^[^/[]*/.exec(path.slice(at))?.[0] ?? '';
    if (!name) throw new Error(`路径格式不对：${path}`);
    segments.push({ kind: 'key', name });
    at += name.length;
    while (path[at] === '[') {
      const end = path.indexOf(']', at);
      if (end < 0) throw new Error(`方括号没有闭合：${path}`);
      segments.push({ kind: 'row', selector: path.slice(at + 1, end) });
      at = end + 1;
    }
  }
  return segments;
}

/** Own members only: a path never reaches what all records share. */
const memberOf = (record: Record<string, unknown>, name: string): unknown =>
  Object.hasOwn(record, name) ? (record[name] ?? undefined) : undefined;

const isNamed = (value: unknown, selector: string, asNumber: number) =>
  value === selector || (value === asNumber && String(value) === selector);

/** Whether one of a row's names is the selector. Each is read by itself: a loop takes eight times as long. */
function matches(row: unknown, selector: string, asNumber = Number(selector)): boolean {
  if (!isRecord(row)) return false;
  return (
    isNamed(row.id, selector, asNumber) ||
    isNamed(row.name, selector, asNumber) ||
    isNamed(row.title, selector, asNumber) ||
    isNamed(row.key, selector, asNumber) ||
    isNamed(row.label, selector, asNumber) ||
    (row.number !== 0 && isNamed(row.number, selector, asNumber)) ||
    isNamed(row.target, selector, asNumber)
  );
}

/** A selector ends at the first "]": how a path writes a name with one, such as 第二卷 [修订稿]. */
export const inSelector = (name: string): string => name.replaceAll(']', '）');

const isWritten = (row: unknown, selector: string): boolean =>
  isRecord(row) &&
  [row.id, row.name, row.title, row.key, row.label, row.target].some(
    (name) => typeof name === 'string' && inSelector(name) === selector,
  );

/** Stands where a row was until the whole batch is done, so that positions keep their meaning. */
const DELETED = Symbol('deleted row');

const hasNumber = (row: unknown, number: number) => isRecord(row) && row.number === number;

const refuseNumber = (number: number): never => {
  throw new Error(`编号 ${number} 不止一行，请用 sitemap 里的 path`);
};

/** A number that several chapters have is nobody's name, nor is 0, which says that there is none. */
function refuseSharedNumber(list: readonly unknown[], named: number, number: number): void {
  if (list.some((row, index) => index > named && hasNumber(row, number))) refuseNumber(number);
}

const isChapter = (row: unknown): row is ChapterIndexEntry =>
  isRecord(row) && typeof row.number === 'number' && typeof row.title === 'string';

function findRow(list: readonly unknown[], selector: string): number {
  const asNumber = Number(selector);
  const named = list.findIndex((row) => matches(row, selector, asNumber));
  if (named < 0 && selector.includes('）'))
    return list.findIndex((row) => isWritten(row, selector));
  if (named >= 0 && hasNumber(list[named], asNumber)) refuseSharedNumber(list, named, asNumber);
  if (named >= 0 || !/^[0-9]+$/.test(selector)) return named;
  // Chapters are called by their numbers, also where these stand in words, and never by their place.
  if (list.some(isChapter)) {
    const isMeant = (row: unknown) => isChapter(row) && numberIn(row) === asNumber;
    const chapter = list.findIndex(isMeant);
    return chapter === list.findLastIndex(isMeant) ? chapter : refuseNumber(asNumber);
  }
  const position = Number(selector);
  return position < list.length && list[position] !== DELETED ? position : -1;
}

/** The value at a path, or nothing where the archive has none. */
export function resolveProjectSitePath(domain: unknown, path: string): unknown {
  let value = domain;
  for (const segment of parseSegments(path)) {
    if (segment.kind === 'key') value = isRecord(value) ? memberOf(value, segment.name) : undefined;
    else value = Array.isArray(value) ? value[findRow(value, segment.selector)] : undefined;
  }
  return value;
}

/** A new row bears the name by which the path calls it, unless the value says it better. */
function createRow(selector: string, value: unknown, listKey: string): Record<string, unknown> {
  const given = isRecord(value) ? value : {};
  const member = identityIn(listKey);
  if ((memberOf(given, member) ?? '') !== '' || matches(given, selector)) return given;
  const isNumber = member === 'number' && /^[0-9]+$/.test(selector);
  return { ...given, [member]: isNumber ? Number(selector) : selector };
}

/** The key of the list that a selector picks from. */
function listKeyOf(segments: readonly Segment[], index: number): string {
  const list = segments[index - 1];
  return list?.kind === 'key' ? list.name : '';
}

/** The value that holds the last segment; what is missing on the way there is made. */
function enterHolder(domain: unknown, segments: readonly Segment[], op: string): unknown {
  let holder = domain;
  for (const [index, segment] of segments.slice(0, -1).entries()) {
    if (segment.kind === 'key') {
      const { name } = segment;
      if (!isRecord(holder)) throw new Error(`路径中的 ${name} 不是对象`);
      holder[name] = memberOf(holder, name) ?? (segments[index + 1]?.kind === 'row' ? [] : {});
      holder = holder[name];
      continue;
    }
    const { selector } = segment;
    if (!Array.isArray(holder)) throw new Error(`路径中的 ${selector} 不是数组`);
    const found = findRow(holder, selector);
    if (found < 0 && op === 'delete') throw new Error(`要删除的行不存在：${selector}`);
    if (found < 0) holder.push(createRow(selector, undefined, listKeyOf(segments, index)));
    // A row that was not there has just become the last one.
    holder = holder.at(found);
  }
  return holder;
}

/** Two rows with one name are different all the same when their ids or volumes say so. */
const contradicts = (row: JsonRecord, value: JsonRecord) =>
  ['id', 'volumeId'].some(
    (key) => row[key] !== undefined && value[key] !== undefined && row[key] !== value[key],
  );

/** What a row is called. Lists such as that of landmarks do not say which member names theirs. */
function nameIn(listKey: string, row: unknown): unknown {
  if (!isRecord(row)) return undefined;
  const member = ARRAY_IDENTITY.get(listKey);
  return member ? row[member] : (row.name ?? row.title ?? row.label);
}

/** Where a list has the row that a value names. */
function findNamed(list: readonly unknown[], value: unknown, listKey: string): number {
  const name = nameIn(listKey, value) ?? '';
  const isSame = (row: unknown) =>
    name !== '' &&
    isRecord(row) &&
    isRecord(value) &&
    nameIn(listKey, row) === name &&
    !contradicts(row, value);
  return list.findIndex((row) => isSame(row) || isDeepStrictEqual(row, value));
}

/** Adds a value to a list. One that names a row which is there already goes into that row. */
function appendTo(list: readonly unknown[], value: unknown, listKey: string): readonly unknown[] {
  const known = findNamed(list, value, listKey);
  if (known < 0) return [...list, value];
  return list.map((row, index) =>
    index === known && isRecord(row) && isRecord(value) ? { ...row, ...value } : row,
  );
}

const addRows = (list: unknown, rows: readonly unknown[], listKey: string) =>
  rows.reduce<readonly unknown[]>((known, row) => appendTo(known, row, listKey), listOf(list));

/** Rows that are set stand in the order in which they are given, and the others where they stood among them. */
function setRows(list: unknown, rows: readonly unknown[], listKey: string): readonly unknown[] {
  const whole = addRows(list, rows, listKey);
  const given = new Set(rows.map((row) => whole[findNamed(whole, row, listKey)]));
  return insertRows([...given], whole, (row) => (given.has(row) ? row : undefined));
}

const isOfRows = (value: unknown): value is JsonRecord[] =>
  Array.isArray(value) && value.every(isRecord);

/** Agents are told that what they do not name stays as it is: in the pages, only a deletion takes it away. */
function putInto(current: unknown, value: unknown, name: string, op: string): unknown {
  if (isRecord(current) && isRecord(value)) {
    const members = Object.entries(value).map(([key, item]) => [
      key,
      putInto(memberOf(current, key), item, key, op),
    ]);
    return { ...current, ...Object.fromEntries(members) };
  }
  if (!isOfRows(value) || !(op === 'merge' || ARRAY_IDENTITY.has(name))) return value;
  return (op === 'merge' ? addRows : setRows)(current, value, name);
}

/** Beside the pages and inside a row, what is set is given anew. */
function putAnew(current: unknown, value: unknown, name: string, op: string): unknown {
  if (op === 'merge' && isOfRows(value)) return addRows(current, value, name);
  return op === 'merge' && isRecord(current) && isRecord(value) ? { ...current, ...value } : value;
}

/** Who merges one more relation into a person names only that one. Rows without a name would stand there twice. */
function mergeRow(row: JsonRecord, value: JsonRecord): JsonRecord {
  const members = Object.entries(value).map(([key, item]) => {
    const isMore = isOfRows(item) && item.length > 0 && item.every((one) => nameIn(key, one));
    return [key, isMore ? addRows(memberOf(row, key), item, key) : item];
  });
  return { ...row, ...Object.fromEntries(members) };
}

function changeMember(
  holder: unknown,
  name: string,
  { op, value }: Pick<Edit, 'op' | 'value'>,
  put: typeof putInto,
): void {
  if (!isRecord(holder)) throw new Error(`路径末段 ${name} 不是对象`);
  const current = memberOf(holder, name);
  if (op === 'delete') {
    if (!Object.hasOwn(holder, name)) throw new Error(`要删除的字段不存在：${name}`);
    delete holder[name];
  } else if (op === 'append') {
    holder[name] = addRows(current, Array.isArray(value) ? value : [value], name);
  } else holder[name] = put(current, value, name, op);
}

function changeRow(list: unknown, selector: string, listKey: string, op: string, value: unknown) {
  if (!Array.isArray(list)) throw new Error(`路径末段 ${selector} 不是数组`);
  if (op === 'append') throw new Error('append 只能用在数组字段上，不能用在行选择器上');
  const index = findRow(list, selector);
  const row: unknown = list[index];
  if (op === 'delete') {
    if (index < 0) throw new Error(`要删除的行不存在：${selector}`);
    list[index] = DELETED;
  } else if (index < 0) {
    list.push(createRow(selector, value, listKey));
  } else {
    const isMerged = isRecord(row) && isRecord(value);
    if (isMerged && op === 'merge') list[index] = mergeRow(row, value);
    else list[index] = isMerged ? { ...row, ...value } : value;
  }
}

interface Edit {
  readonly path: string;
  readonly op: string;
  readonly value: unknown;
}

function applyOne(domain: unknown, { path, op, value }: Edit): void {
  const segments = parseSegments(path);
  if (!['set', 'merge', 'append', 'delete'].includes(op)) {
    throw new Error(`op 只能是 set／merge／append／delete：${op}`);
  }
  if (op !== 'delete' && value === undefined) throw new Error('set／merge／append 需要 value');
  const last = segments.at(-1);
  if (!last) throw new Error('path 不能为空');
  // Written to, this member would change what the record inherits.
  if (segments.some((segment) => segment.kind === 'key' && segment.name === '__proto__')) {
    throw new Error(`路径格式不对：${path}`);
  }
  const holder = enterHolder(domain, segments, op);
  const copy = structuredClone(value);
  if (last.kind === 'row') {
    changeRow(holder, last.selector, listKeyOf(segments, segments.length - 1), op, copy);
    return;
  }
  const isInPages = /^\/+archive(?=\/|$)[^[]*$/.test(path);
  changeMember(holder, last.name, { op, value: copy }, isInPages ? putInto : putAnew);
}

const PEOPLE = '/archive/characters/roles';

const rowsAt = (domain: unknown, path: string): readonly unknown[] =>
  listOf(resolveProjectSitePath(domain, path));

function callAnew(
  rows: readonly unknown[],
  member: string,
  renamed: ReadonlyMap<unknown, string>,
): void {
  for (const row of rows.filter(isRecord)) {
    const name = renamed.get(row[member]);
    if (name) row[member] = name;
  }
}

/** Calls people and rules, such as a sect, by their new names wherever the archive names them beside their own rows. */
export function renameForOthers(domain: unknown, renamed: ReadonlyMap<unknown, string>): void {
  const relations = rowsAt(domain, PEOPLE).flatMap((row) =>
    isRecord(row) ? listOf(row.relations) : [],
  );
  callAnew(relations, 'target', renamed);
  const factions = rowsAt(domain, '/archive/characters/factions');
  callAnew(factions, 'label', renamed);
  for (const faction of factions) {
    if (!isRecord(faction) || !Array.isArray(faction.members)) continue;
    faction.members = faction.members.map((member) => renamed.get(member) ?? member);
  }
  callAnew(rowsAt(domain, '/archive/plot/volumes'), 'enemy', renamed);
  callAnew(rowsAt(domain, '/archive/plot/foreshadows'), 'relatedSetting', renamed);
}

/** Hangs foreshadowing on its plot lines by their new names. */
const renameForForeshadows = (domain: unknown, renamed: ReadonlyMap<unknown, string>): void =>
  callAnew(rowsAt(domain, '/archive/plot/foreshadows'), 'line', renamed);

/** The lists whose rows other parts of the archive call by their names, and what calls them anew there. */
const CALLED_ELSEWHERE = [
  { list: PEOPLE, renameElsewhere: renameForOthers },
  { list: '/archive/settings/rules', renameElsewhere: renameForOthers },
  { list: '/archive/plot/lines', renameElsewhere: renameForForeshadows },
];

/** One edit, and what follows from it elsewhere. */
function applyWhole(domain: unknown, edit: Edit): void {
  const path = edit.path.replace(/\/+/g, '/');
  const called = CALLED_ELSEWHERE.find(({ list }) => path.startsWith(`${list}[`));
  const namesNow = () =>
    called
      ? rowsAt(domain, called.list).map((row) => isRecord(row) && (row.name ?? row.title))
      : [];
  const names = namesNow();
  applyOne(domain, edit);
  const renamed = namesNow().flatMap((name, index) => {
    const former = names[index];
    return former && typeof name === 'string' && name !== former ? [[former, name] as const] : [];
  });
  called?.renameElsewhere(domain, new Map(renamed));
}

const isThere = (value: unknown) => value !== DELETED && value !== null;

/** Leaves out what was deleted, and what an agent has emptied by null: no reader of the archive expects that. */
function closeGaps(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter(isThere).map(closeGaps);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([, member]) => isThere(member));
  return Object.fromEntries(members.map(([key, member]) => [key, closeGaps(member)]));
}

export interface ProjectSiteEditError {
  readonly path: string;
  readonly error: string;
}

export const wordErrors = (errors: readonly ProjectSiteEditError[]): string =>
  errors.map(({ path, error }) => `${path || '(空)'}：${error}`).join('；');

export interface ProjectSiteEditResult {
  readonly domain: Record<string, unknown>;
  readonly applied: readonly { readonly path: string; readonly op: string }[];
  readonly errors: readonly ProjectSiteEditError[];
}

/**
 * Applies edits by path to a copy of the archive. Each sees what those before it wrote, but the
 * positions in a list stay those from before the first.
 */
export function applyProjectSiteEdits(domain: unknown, edits: unknown): ProjectSiteEditResult {
  const copy = isRecord(domain) ? structuredClone(domain) : {};
  const applied: { path: string; op: string }[] = [];
  const errors: ProjectSiteEditError[] = [];
  for (const item of listOf(edits)) {
    if (!isRecord(item) || typeof item.path !== 'string') {
      errors.push({ path: '', error: '每条编辑需要 path 字符串' });
      continue;
    }
    const { path } = item;
    const op = typeof item.op === 'string' ? item.op : 'set';
    const value = item.value === undefined ? item.fields : item.value;
    try {
      applyWhole(copy, { path, op, value });
      applied.push({ path, op });
    } catch (error) {
      errors.push({ path, error: messageOf(error) });
    }
  }
  return { domain: closeGaps(copy) as Record<string, unknown>, applied, errors };
}
