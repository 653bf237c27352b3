/** The cells of a table's row; none for any other line. */
export function cellsOf(line: string): string[] | undefined {
  const row = line.trim();
  if (!row.startsWith('|')) return undefined;
  return row
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map((cell) => cell.trim());
}

/** The line below a table's head. */
export const isSeparator = (cells: readonly string[]): boolean =>
  cells.every((cell) => cell === '' || /^:?-+:?$/.test(cell));

export const withoutMarks = (text: string): string => text.replaceAll('**', '').replaceAll('`', '');

export const boldLineOf = (line: string): string | undefined =>
  /^\*\*([^*]+)\*\*$/.exec(line.trim())?.[1]?.trim();

export const normalPath = (path: string): string => path.replaceAll('\\', '/').trim();

const SECTION_NUMBER = /^[（(]?[一二三四五六七八九十百\d]+[）)、.．:：]?\s*/;

/** The name of a section, however it is numbered. */
export const labelOf = (text: string): string =>
  text.replaceAll('`', '').trim().replace(SECTION_NUMBER, '').replace(/\s+/g, ' ');
