/** 07, as clocks, days and file names write it. */
export const twoDigits = (value: number): string => String(value).padStart(2, '0');

/**
 * 1,234,567; of a fraction at most three digits stay. Written out: the first number that the browser
 * itself formats costs a noticeable wait.
 */
export const grouped = (value: number): string =>
  String(Math.round(value * 1000) / 1000).replace(/(?<!\.\d*)\B(?=(\d{3})+(?!\d))/g, ',');

/** Where the bounds cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most));

export const sumOf = <T>(entries: readonly T[], countOf: (entry: T) => number): number =>
  entries.reduce((sum, entry) => sum + countOf(entry), 0);
