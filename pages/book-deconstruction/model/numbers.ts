/** In units of ten thousand, with at most one decimal: 136,800 is 13.7. */
export const tenThousands = (count: number): string => `${Math.round(count / 1000) / 10}`;

export const chapterRangeText = (from: number, to: number): string =>
  from === to ? `第 ${from} 章` : `第 ${from}–${to} 章`;
