import type { ArchiveSource } from '../../shared/records/archive';
import { simplified } from '../../shared/simplified';
import { withoutLinks } from '../links';
import { type MarkdownTable, parseMarkdownTables } from '../script';
import { type HeadingNode, withoutBold } from './headings';
import { parseKeyValues } from './keyValues';
import { isPersonName, isPersonSection, isUsualName, namesIn, plainTitle } from './personNames';

/** Whatever has something below it: somebody, a group of people, or a part of what is told of one. */
export interface Entry {
  /** "身份：医生" is a fact of whoever stands above, "- 林晚：医生" a line that may tell of somebody else. */
  readonly form: 'heading' | 'table' | 'row' | 'line' | 'fact';
  readonly title: string;
  readonly source: ArchiveSource;
  /** The text below it, but for headings and tables of people. */
  readonly body: string;
  readonly below: readonly Entry[];
  /** Whether several people are told by it: it is nobody's name. */
  readonly isPart?: boolean;
  /** Whether the last look has found somebody in this place. */
  readonly wasSomebody?: boolean;
}

/** 角色名称 is the 名称 of a person, and 角色 alone says as much. */
const NAME_HEADER = /^(?:谁|人物|角色|(?:人物|角色)?(?:名字|姓名|名称|name|名))$/;
/** Of these, only people have each their own, but one person has them at each time of life. */
const TIME_HEADER = /[时期段年卷章]/;
const PERSON_HEADER = /^(?:身[份分]|职[业务位]|年[龄纪]|性别|性格|动机)$/;

const isName = (cell = '') => namesIn(cell).length > 0;

/** The column with the names of people: by its header, by the title, or because each cell has another name. */
function nameColumn({ headers, rows }: MarkdownTable, title: string): number {
  const names = headers.map((header) => simplified(header));
  const isOfNames = (name: string) =>
    name === simplified(plainTitle(title)) || NAME_HEADER.test(name);
  const column = names.findIndex(isOfNames);
  if (column < 0 && names.length > 2) {
    const isOfPeople = names.some((name) => PERSON_HEADER.test(name));
    return names.findIndex((name, at) => {
      const cells = rows.map((row) => row[at] ?? '');
      const isOther = PERSON_HEADER.test(name) || TIME_HEADER.test(name);
      const areNames = isOfPeople ? cells.every(isName) : cells.every(isUsualName);
      return !isOther && areNames && new Set(cells).size === rows.length;
    });
  }
  // "| 姓名 | 陈默 |" tells of one person, and the other rows say more of this one.
  const [other = '', ...others] = headers.filter((_, at) => at !== column);
  const areNames = () => rows.length > 0 && rows.every((row) => isName(row[column]));
  return others.length > 0 || !isPersonName(other) || areNames() ? column : -1;
}

/** Where people are compared, each may have a column instead of a row. */
function withRows({ rows, ...table }: MarkdownTable): MarkdownTable {
  // "身份（婚后）" and "名字/代号" say more than what they are.
  const headers = table.headers.map((header) => plainTitle(header).replace(/(?<=.)[（(/].*$/, ''));
  const [, ...people] = headers;
  const facts = rows.map(([fact = '']) => fact);
  const areCompared = people.length > 1 && people.every(isName) && facts.some(isPersonSection);
  if (!areCompared) return { headers, rows };
  const cellsOf = (name: string, at: number) => [name, ...rows.map((row) => row[at + 1] ?? '')];
  return { headers: ['姓名', ...facts], rows: people.map(cellsOf) };
}

/** Nobody indents a list further: each level is read again with all below it. */
const LIST_MARK = /^([ \t]{0,40})(?:[-*+][ \t]+|[0-9]+[.、)）][ \t]*)(?=\S)/;
/** A colon in brackets says something of the name before them. */
const KEY = /^((?:[^：:（(]|[（(][^）)]*[）)])+)[：:]/;

/** The lines of lists and those that state something, each with what is indented below it. */
function linesIn(text: string, file: string): readonly Entry[] {
  const lines: { readonly indent: number; readonly text: string; readonly below: string[] }[] = [];
  for (const line of text.split('\n')) {
    const [mark = '', indent = ''] = LIST_MARK.exec(line) ?? [];
    const last = lines.at(-1);
    const isBelow = last && last.indent >= 0 && /^[ \t]/.test(line);
    if (isBelow && (!mark || indent.length > last.indent)) last.below.push(line);
    else if (mark) lines.push({ indent: indent.length, text: line.slice(mark.length), below: [] });
    else if (parseKeyValues(line).length > 0) lines.push({ indent: -1, text: line, below: [] });
  }
  return lines.map(({ indent, text, below }) => {
    const [fact] = indent < 0 ? parseKeyValues(text) : [];
    const [key = '', name = text] = KEY.exec(text) ?? [];
    const heading = fact?.key ?? name.trim();
    return {
      form: fact ? 'fact' : 'line',
      title: heading,
      source: { file, heading },
      body: [key && text.slice(key.length), ...below].join('\n'),
      below: linesIn(below.join('\n'), file),
    };
  });
}

type Titled = Pick<HeadingNode, 'title' | 'source' | 'body' | 'children'>;

export function entryOf({ title, source, body = '', children }: Titled): Entry {
  const { file } = source;
  const tables = parseMarkdownTables(body)
    .map(withRows)
    .flatMap((table): Entry[] => {
      const column = nameColumn(table, title);
      const rows = table.rows.map((cells): Entry => {
        const told = table.headers.map((header, at) => cells[at] && `${header}：${cells[at]}`);
        const heading = cells[column] ?? '';
        const body = told.filter(Boolean).join('\n');
        return { form: 'row', title: heading, source: { file, heading }, body, below: [] };
      });
      return column < 0 ? [] : [{ form: 'table', title: '', source, body: '', below: rows }];
    });
  const told = tables.length > 0 ? body.replace(/^[ \t]*\|.*$/gm, '') : body;
  const lines = linesIn(withoutBold(withoutLinks(told)), file);
  const below = [...tables, ...lines, ...children.map(entryOf)];
  return { form: 'heading', title, source, body: told, below };
}
