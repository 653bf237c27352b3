import { withComparableNumbers } from './numerals';

const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;

const NUMERALS = /(?<=第\s*)[零〇一二两三四五六七八九十百千]+(?=\s*[章回节卷部集幕场话])/g;

/**
 * By name as a Chinese reader expects, 第2章 before 第十章 before 第11章. One order for host and pages,
 * so that both list a work alike on every machine.
 */
export const inNameOrder = <T>(entries: readonly T[], nameOf: (entry: T) => string): T[] =>
  entries
    .map((entry) => ({ entry, name: withComparableNumbers(nameOf(entry), NUMERALS) }))
    .sort((a, b) => byName(a.name, b.name))
    .map(({ entry }) => entry);

/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
