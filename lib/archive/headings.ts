import { baseName } from '../../shared/paths';
import type { ArchiveSource } from '../../shared/records/archive';
import { stripFrontMatter } from '../frontMatter';
import { withoutLinks } from '../links';
import { stripFileExtension } from '../manuscript';
import { parseMarkdownTables } from '../script';

/** One heading of a document with the text and the headings under it. */
export interface HeadingNode {
  readonly level: number;
  readonly title: string;
  readonly children: readonly HeadingNode[];
  readonly source: ArchiveSource;
  readonly body?: string;
  /** The first line of the body that tells something. */
  readonly note?: string;
}

/** A marker that some documents carry for the programs that made them. */
const PRODUCER_LINE = /^producer\s*[:：]/i;

const isQuote = (line: string) => /^\s*>/.test(line);
const isTableRow = (line: string) => line.startsWith('|');
const stripLineMarks = (line: string) => line.replace(/^[\s>*+-]+/, '').trim();

/** What stands in a row or a title is no Markdown any more. */
export const withoutBold = (text: string): string => text.replaceAll('**', '');

function noteOf(body: string): string | undefined {
  const lines = withoutBold(body).split('\n');
  const first = lines[0] ?? '';
  const opensWithProducer = isQuote(first) && PRODUCER_LINE.test(stripLineMarks(first));
  const endOfQuote = lines.findIndex((line) => !isQuote(line));
  const told = opensWithProducer ? lines.slice(endOfQuote < 0 ? lines.length : endOfQuote) : lines;
  return told
    .map(stripLineMarks)
    .find((line) => line && !isTableRow(line) && !PRODUCER_LINE.test(line));
}

/** "石狮子 · 埋在：第 1 章 · 收在：第 22 章" */
const rowItem = (headers: readonly string[], cells: readonly string[]): string =>
  cells
    .flatMap((cell, index) =>
      cell ? [index && headers[index] ? `${headers[index]}：${cell}` : cell] : [],
    )
    .join(' · ');

/** What is listed in a text, line by line or in tables. */
export function listItems(body: string): string[] {
  const text = withoutBold(body);
  const lines = text
    .split('\n')
    .map((line) => stripLineMarks(line).replace(/^[0-9]+[.、)]\s*/, ''));
  const rows = parseMarkdownTables(text).flatMap((table) =>
    table.rows.map((cells) => rowItem(table.headers, cells)),
  );
  return [...lines.filter((line) => line && !isTableRow(line)), ...rows];
}

interface OpenNode {
  readonly level: number;
  readonly title: string;
  readonly children: OpenNode[];
  readonly lines: string[];
}

/**
 * The headings of a document as a tree. Every line that begins with "#" marks and a blank is one, in
 * code blocks too: the archive reads outlines, not Markdown.
 */
export function parseByHeading(text: string, file: string): HeadingNode[] {
  const top: OpenNode[] = [];
  let open: OpenNode[] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, marks = '', rest = ''] = /^(#{1,6})\s+(\S.*)$/.exec(line.trim()) ?? [];
    const title = withoutBold(withoutLinks(rest))
      .replace(/(?<![\s#])[\s#]+$/, '')
      .trim();
    if (!title) {
      open.at(-1)?.lines.push(line);
      continue;
    }
    const node = { level: marks.length, title, children: [], lines: [] };
    open = open.filter((outer) => outer.level < node.level);
    (open.at(-1)?.children ?? top).push(node);
    open.push(node);
  }
  const close = ({ level, title, children, lines }: OpenNode): HeadingNode => {
    const body = lines.join('\n').trim();
    const note = noteOf(body);
    return {
      level,
      title,
      children: children.map(close),
      source: { file, heading: title },
      ...(body && { body }),
      ...(note && { note }),
    };
  };
  return top.map(close);
}

/** The same of a note. What stands above all headings tells of the title, which the name of the file may hold alone. */
export function parseNote(text: string, file: string): HeadingNode[] {
  const told = stripFrontMatter(text).trim();
  const nodes = parseByHeading(told, file);
  const isTitled = !told || /^#{1,6}\s/.test(told) || nodes.some(({ level }) => level === 1);
  return isTitled
    ? nodes
    : parseByHeading(`# ${stripFileExtension(baseName(file))}\n${told}`, file);
}
