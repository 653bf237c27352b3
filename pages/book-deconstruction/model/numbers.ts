const grouping = new Intl.NumberFormat('zh-CN');

/** 1,234 */
export const grouped = (count: number): string => grouping.format(count);

/** In units of ten thousand, with at most one decimal: 136,800 is 13.7. */
export const tenThousands = (count: number): string => `${Math.round(count / 1000) / 10}`;

export const clamp = (value: number, least: number, most: number): number =>
  Math.min(Math.max(value, least), most);

export const sumOf = <T>(entries: readonly T[], countOf: (entry: T) => number): number =>
  entries.reduce((sum, entry) => sum + countOf(entry), 0);

export const chapterRangeText = (from: number, to: number): string =>
  from === to ? `第 ${from} 章` : `第 ${from}–${to} 章`;
