import { isAbsolutePath } from '../../../shared/paths';

const LISTED_ITEMS = 3;
const LONGEST_ITEM = 160;
const LONGEST_TOOL_TEXT = 4000;

export const cutItem = (text: string): string => text.slice(0, LONGEST_ITEM);

export function summarizeList(items: readonly string[]): string {
  const listed = items.slice(0, LISTED_ITEMS).map(cutItem).join('、');
  return items.length > LISTED_ITEMS ? `${listed} 等 ${items.length} 项` : listed;
}

const lastPart = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** Where on the author's disk a file lies says nothing to the author. */
export const summarizePaths = (paths: readonly string[]): string =>
  summarizeList(paths.map((path) => (isAbsolutePath(path) ? lastPart(path) : path)));

export const truncateToolText = (text: string): string =>
  text.length > LONGEST_TOOL_TEXT ? `${text.slice(0, LONGEST_TOOL_TEXT - 1)}…` : text;
