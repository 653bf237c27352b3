import { withComparableNumbers } from './numerals';

const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;

const CHAPTER_NUMERALS = /(?<=第\s*)[零〇一二两三四五六七八九十百千]+(?=\s*[章回节卷部集幕场话])/g;

/**
 * By name as a Chinese reader expects, 第2章 before 第十章 before 第11章. One order for host and pages,
 * so that both list a work alike on every machine.
 */
export const inNameOrder = <T>(entries: readonly T[], nameOf: (entry: T) => string): T[] =>
  entries
    .map((entry) => ({ entry, name: withComparableNumbers(nameOf(entry), CHAPTER_NUMERALS) }))
    .sort((a, b) => byName(a.name, b.name))
    .map(({ entry }) => entry);

/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);

const PATH_NUMERALS = /[0-9]+|(?<=[卷幕第])[零一二三四五六七八九十百]+/g;

/** By their names, with 卷2 before 卷10 and 卷二 before 卷三. */
export const inOrderOfNumerals = (paths: readonly string[]): string[] =>
  paths
    .map((path) => ({ path, key: withComparableNumbers(path, PATH_NUMERALS) }))
    .sort((a, b) => byCodeUnits(a.key, b.key))
    .map(({ path }) => path);

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
