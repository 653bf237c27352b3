import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import { DOMAIN_VIEW_PAGE_LABELS } from '../../../shared/pageViews';
import { inOneLine } from '../../../shared/paths';
import {
  ARCHIVE_BLOCKS,
  type ArchiveBlock,
  type CatalogEntry,
  type CatalogField,
  fieldsOf,
} from './archiveBlocks';
import { ARRAY_IDENTITY, identityIn, inSelector, resolveProjectSitePath } from './archivePaths';

/** The name by which the update guidance sends the agent here. */
export const SITEMAP_TITLE = '项目总控 sitemap';

const PAGE_LABELS: ReadonlyMap<string, string> = new Map([
  ...Object.entries(DOMAIN_VIEW_PAGE_LABELS),
  ['drama', '短剧'],
]);

const MAX_CHILD_PATHS = 12;
/** Beyond it a title is a whole sentence, and no name. */
const MAX_NAME = 100;

function isFilled(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() !== '';
  if (Array.isArray(value)) return value.length > 0;
  return isRecord(value) ? Object.keys(value).length > 0 : value !== undefined && value !== null;
}

function describe(item: unknown, fields: readonly CatalogField[]): string {
  const holds = (name: string) => isRecord(item) && isFilled(item[name]);
  const filled = fields.filter(({ name }) => holds(name)).map(({ name }) => name);
  const missing = fields.filter(({ name, isRequired }) => isRequired && !holds(name));
  const lacks = missing.map(({ name }) => name).join(',');
  return `已填 ${filled.join(',') || '无'}${lacks && `；缺 ${lacks}`}`;
}

/** A chapter without a number of its own goes by its id or its title. */
const nameOf = (row: JsonRecord, identity: string): unknown =>
  identity === 'number' ? row.id || row.number || row.title : row[identity];

function rowPath(list: string, item: unknown, index: number, identity?: string): string {
  const named = identity && isRecord(item) ? nameOf(item, identity) : undefined;
  return `${list}[${inSelector(String(named || index))}]`;
}

/** An id keeps the number that its row first had. Which volume or act it is by now, its title tells. */
function titled(path: string, item: unknown, identity?: string): string {
  const title = identity === 'id' && isRecord(item) ? textOf(item.title) : undefined;
  return title ? `${path}  ${title}` : path;
}

/**
 * What names a row in a list that goes by positions: an earlier call of the same run may have moved
 * these. Nothing where the name leads to another row.
 */
function ownName(domain: unknown, list: string, item: unknown): string | undefined {
  const member = ARRAY_IDENTITY.get(list.slice(list.lastIndexOf('/') + 1)) ?? '';
  const name = isRecord(item) ? textOf(item[member]) : undefined;
  if (!name || name.length > MAX_NAME) return undefined;
  return resolveProjectSitePath(domain, `${list}[${inSelector(name)}]`) === item
    ? member
    : undefined;
}

function childLines(row: string, item: unknown, { children = [] }: CatalogEntry): string[] {
  return children.flatMap((key) => {
    const identity = identityIn(key);
    const items = isRecord(item) ? listOf(item[key]) : [];
    if (items.length === 0) return [];
    const paths = items.slice(0, MAX_CHILD_PATHS).map((child, index) => {
      const path = rowPath(index ? '' : `${row}/${key}`, child, index, identity);
      return titled(path, child, identity);
    });
    const more = items.length > MAX_CHILD_PATHS ? ' …' : '';
    return [`    ${key} ${items.length} 条：${paths.join(' ')}${more}`];
  });
}

interface Row {
  readonly path: string;
  readonly detail: string;
  readonly children: readonly string[];
  /** Which series the row may belong to: rows that follow each other and have the same go together. */
  readonly series?: string;
}

/** In a series of numbers, the distance between number and place stays the same. */
function seriesOf(path: string, { number }: JsonRecord, index: number): string {
  const before = path.endsWith(`${number}]`) && path.slice(0, -`${number}]`.length);
  return before && typeof number === 'number' ? `${before}${number - index}` : 'named';
}

/** Chapters come by the thousand: a series of alike ones takes one line of the prompt. */
function rowLines(rows: readonly Row[]): string[] {
  const groups: { readonly first: Row; last: Row; count: number }[] = [];
  for (const row of rows) {
    const open = groups.at(-1);
    const isNext = row.series !== undefined && row.series === open?.last.series;
    if (open && isNext && row.detail === open.last.detail) {
      open.last = row;
      open.count += 1;
    } else groups.push({ first: row, last: row, count: 1 });
  }
  return groups.flatMap(({ first, last, count }) => {
    const end = last === first ? '' : ` … ${last.path.slice(last.path.indexOf('['))}`;
    const names = end && first.series === 'named' ? `（共 ${count} 行，名称用 read 取）` : '';
    return [`  ${first.path}${end}${names}  ${first.detail}`, ...first.children];
  });
}

function blockLines(domain: unknown, { id, path, entry, kind, identity }: ArchiveBlock): string[] {
  const value = resolveProjectSitePath(domain, path);
  const items = kind === 'rows' ? listOf(value) : [value].filter(isFilled);
  const head = `- ${id} ${entry.label}：${items.length} 行；字段 ${entry.fields}`;
  if (kind === 'text') return [head, `  ${path}  已填 ${items.length > 0 ? id : '无'}`];
  const fields = fieldsOf(entry);
  if (kind === 'object') return [head, `  ${path}  ${describe(value, fields)}`];
  if (items.length === 0) return [head, '  （空）'];
  const rows = items.map((item, index): Row => {
    const row = rowPath(path, item, index, identity ?? ownName(domain, path, item));
    const isNumbered = identity === 'number' && isRecord(item);
    return {
      path: titled(row, item, identity),
      detail: describe(item, fields),
      children: childLines(row, item, entry),
      ...(isNumbered && { series: seriesOf(row, item, index) }),
    };
  });
  return [head, ...rowLines(rows)];
}

/** What the archive holds, as paths without values: the agent reads those one by one. */
export function projectSiteSitemapText(domain: unknown): string {
  const lines = ARCHIVE_BLOCKS.flatMap((block, index) => {
    const isFirst = ARCHIVE_BLOCKS[index - 1]?.page !== block.page;
    const heading = isFirst ? [`### ${PAGE_LABELS.get(block.page)}`] : [];
    return [...heading, ...blockLines(domain, block)];
  });
  const title = `## ${SITEMAP_TITLE}（宿主生成，只读；行内没有值，需要时用 read 按 path 取）`;
  return [title, ...lines.map(inOneLine)].join('\n');
}
