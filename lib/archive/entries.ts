import type { ArchiveSource } from '../../shared/records/archive';
import { simplified } from '../../shared/simplified';
import { withoutLinks } from '../links';
import { type MarkdownTable, parseMarkdownTables } from '../script';
import { type HeadingNode, withoutBold } from './headings';
import { parseKeyValues } from './keyValues';
import { isPersonName, plainTitle, readPersonHeadings } from './personNames';

/** How titles and names are read: as they stand, or without the ids that scripts give their people. */
export type ReadTitle = (title: string) => string;

/** A heading, a line or a row, with all that stands below: somebody, a group, or a part of what is told of one. */
export interface Entry {
  readonly title: string;
  readonly source: ArchiveSource;
  /** The text below it, but for headings and tables of people. */
  readonly body: string;
  /** The rows of its tables of people, if it has any such table. */
  readonly rows?: readonly Line[];
  readonly lines: readonly Line[];
  readonly children: readonly Entry[];
}

export interface Line extends Entry {
  /** "身份：医生" without the mark of a list tells of whoever stands above. */
  readonly isListed: boolean;
  readonly whole: string;
}

interface TableOfPeople extends MarkdownTable {
  /** Where the names stand. */
  readonly column: number;
}

/** 角色名称 is the 名称 of a person, and 角色 alone says as much. */
const NAME_HEADER = /^(?:谁|人物|角色|(?:人物|角色)?(?:名字|姓名|名称|name|名))$/;
/** Of these, only people have each their own. */
const PERSON_HEADER = /^(?:身[份分]|职[业务位]|年[龄纪]|性别|性格|动机)$/;

const isName = (cell: string) => readPersonHeadings(cell).every(({ names }) => names.length > 0);

/** The column with the names of people: by its header, by the title, or because each cell has another name. */
function nameColumn({ headers, rows }: MarkdownTable, title: string): number {
  const names = headers.map((header) => simplified(plainTitle(header)));
  const named = names.findIndex(
    (name) => name === simplified(plainTitle(title)) || NAME_HEADER.test(name),
  );
  if (named >= 0 || !names.some((name) => PERSON_HEADER.test(name))) return named;
  return names.findIndex((name, at) => {
    const cells = rows.flatMap((row) => row[at] || []);
    const areNames = cells.length > 0 && cells.every(isName) && !PERSON_HEADER.test(name);
    return areNames && new Set(cells).size === cells.length;
  });
}

/** "| 姓名 | 陈默 |" tells of one person, and the other rows say more of this one. */
function isOfMany({ headers, rows, column }: TableOfPeople): boolean {
  const others = headers.filter((_, at) => at !== column);
  const isOfOne = others.length === 1 && others.every(isPersonName);
  return (
    column >= 0 && (!isOfOne || (rows.length > 0 && rows.every((row) => isName(row[column] ?? ''))))
  );
}

const LIST_MARK = /^([ \t]*)(?:[-*+][ \t]+|[0-9]+[.、)）][ \t]*)(?=\S)/;
/** A colon in brackets says something of the name before them. */
const KEY = /^((?:[^：:（(]|[（(][^）)]*[）)])+)[：:]/;

interface OpenLine {
  readonly indent: number;
  readonly whole: string;
  readonly below: string[];
}

/** The lines of lists and those that state something, each with what is indented below it. */
function linesIn(text: string, file: string, read: ReadTitle): readonly Line[] {
  const lines: OpenLine[] = [];
  for (const line of text.split('\n')) {
    const [mark = '', indent = ''] = LIST_MARK.exec(line) ?? [];
    const last = lines.at(-1);
    const isBelow = last && last.indent >= 0 && /^[ \t]/.test(line);
    if (isBelow && (!mark || indent.length > last.indent)) last.below.push(line);
    else if (mark) lines.push({ indent: indent.length, whole: line.slice(mark.length), below: [] });
    else if (parseKeyValues(line).length > 0) lines.push({ indent: -1, whole: line, below: [] });
  }
  return lines.map(({ indent, whole, below }) => {
    const isListed = indent >= 0;
    const [key = '', name = whole] = KEY.exec(whole) ?? [];
    const title = isListed ? name.trim() : (parseKeyValues(whole)[0]?.key ?? '');
    const body = [whole.slice(key.length), ...below].join('\n');
    const lines = linesIn(below.join('\n'), file, read);
    const source = { file, heading: title };
    return { title: read(title), source, body, lines, children: [], isListed, whole };
  });
}

const rowsIn = ({ headers, rows, column }: TableOfPeople, file: string, read: ReadTitle): Line[] =>
  rows.map((cells) => {
    const whole = cells[column] ?? '';
    const told = headers.flatMap((header, at) =>
      cells[at] ? [`${plainTitle(header)}：${cells[at]}`] : [],
    );
    const source = { file, heading: whole };
    const body = told.join('\n');
    return { title: read(whole), source, body, lines: [], children: [], isListed: true, whole };
  });

type Titled = Pick<HeadingNode, 'title' | 'source' | 'body' | 'children'>;

export function entryOf({ title, source, body = '', children }: Titled, read: ReadTitle): Entry {
  const tables = parseMarkdownTables(body)
    .map((table) => ({ ...table, column: nameColumn(table, title) }))
    .filter(isOfMany);
  const told = tables.length > 0 ? body.replace(/^[ \t]*\|.*$/gm, '') : body;
  return {
    title: read(title),
    source,
    body: told,
    ...(tables.length > 0 && { rows: tables.flatMap((one) => rowsIn(one, source.file, read)) }),
    lines: linesIn(withoutBold(withoutLinks(told)), source.file, read),
    children: children.map((child) => entryOf(child, read)),
  };
}
