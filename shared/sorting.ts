import { CHINESE_NUMERAL, NUMERAL, numberOf } from './numerals';
import { simplified } from './simplified';

/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);

/** 上卷 and 中册, and 上, 中 and 下 where a word ends: 决战（中）. By their letters 中 would come behind 下. */
const PART = /([上中下])(?:(?=([卷部册篇集])(?!\p{L}))|(?![\p{L}\p{N}]))/gu;
/** 第三卷 is 卷三, but 第三卷轴 is none. The title behind it may begin with a number too: 第三卷九州. */
const VOLUME = new RegExp(`第\\s*(${NUMERAL})\\s*卷(?!轴)(?=(${NUMERAL}?))`, 'g');

/** One way to write what authors write in several: 上卷 is 卷一, as 第一卷 is, and 决战（中） is 决战（二）. */
export const spelledAlike = (name: string): string =>
  simplified(name)
    .replace(PART, (_, part, unit) => (unit ? '第' : '') + '一二三'.charAt('上中下'.indexOf(part)))
    .replace(VOLUME, (_, number, title) => `卷${number}${title && ' '}`);

/** A number that counts something, as in 第三十章, 卷三, 番外三 and （三）: that of 三国 does not. */
const COUNTING = new RegExp(
  `(?<=[第卷]\\s*)${NUMERAL}|[0-9０-９]+|${CHINESE_NUMERAL}(?!\\p{L})`,
  'gu',
);
/** Where all names are those of volumes or chapters, 番外三夜雨 has one as well. */
const ANY = new RegExp(NUMERAL, 'g');

/** Writes a name so that it compares by its numbers: 第二章 comes before 第十章. */
const comparable = (name: string, numerals: RegExp): string =>
  spelledAlike(name).replace(numerals, (found) => String(numberOf(found)).padStart(9, '0'));
export const comparableChapter = (name: string): string => comparable(name, ANY);

/** Where it reads numbers by itself, it goes round in circles over those of full width. */
const byLanguage = new Intl.Collator('zh-CN').compare;

/** Folder by folder. The order of any two depends on nothing but their names, which differ at the end. */
function sortPaths<T>(
  entries: readonly T[],
  pathOf: (entry: T) => string,
  keyOf: (name: string) => string,
): T[] {
  const named = entries.map((entry) => {
    const names = pathOf(entry).split('/');
    return { entry, names, keys: names.map(keyOf) };
  });
  named.sort((a, b) => {
    const at = a.names.findIndex((name, index) => name !== b.names[index]);
    // A folder stands before what lies in it.
    if (at < 0) return a.names.length - b.names.length;
    const [name = '', other = ''] = [a.names[at], b.names[at]];
    return byLanguage(a.keys[at] ?? '', b.keys[at] ?? '') || byCodeUnits(name, other);
  });
  return named.map(({ entry }) => entry);
}

/**
 * By name as a Chinese reader expects, 第2章 before 第十章 before 第11章. One order for host and pages,
 * so that both list a work alike on every machine.
 */
export const inNameOrder = <T>(entries: readonly T[], nameOf: (entry: T) => string): T[] =>
  sortPaths(entries, nameOf, (name) => comparable(name, COUNTING));

/** How a work ends. Whatever else has no number, such as 序章 or 番外, comes before the first. */
const ENDINGS = ['大结局', '终章', '尾声', '后记'];
export const BEHIND_ALL_NUMBERS = 1e9;

/** Where a chapter, a volume or an outline stands that has no number. */
export function placeWithoutNumber(name: string): number {
  const plain = simplified(name);
  const ending = ENDINGS.findIndex((word) => plain.startsWith(word));
  return ending < 0 ? -1 : BEHIND_ALL_NUMBERS + ending;
}

/** Numbers elsewhere are those of a version or a date: 总纲2.0. */
const NUMBERED = new RegExp(
  `[卷幕第]\\s*${NUMERAL}|^[a-z\\s._（(-]*(?:[0-9０-９]|${CHINESE_NUMERAL}(?!\\p{L}))`,
  'iu',
);

export const isNumbered = (name: string): boolean => NUMBERED.test(spelledAlike(name));

/** 第二部 counts its volumes anew. Those of a work that was not meant to go on are of the first, and never say so. */
export const LATER_PART = new RegExp(`^第\\s*(?![一1]\\s*部)(${NUMERAL})\\s*部(?!分)`);
export const partNumber = (name: string): number => numberOf(LATER_PART.exec(name)?.[1] ?? '1');

/** By their names, folder by folder: first what has no number, then 卷2 before 第三卷 and 卷10, and 第二部 behind them. */
export const inOrderOfNumerals = (paths: readonly string[]): string[] =>
  sortPaths(
    paths,
    (path) => path,
    (name) => {
      const place = isNumbered(name) ? partNumber(name) : placeWithoutNumber(name) + 1;
      return `${String(place).padStart(10, '0')} ${comparableChapter(name)}`;
    },
  );

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
