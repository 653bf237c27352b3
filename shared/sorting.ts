import { withComparableNumbers } from './numerals';
import { simplified } from './simplified';

const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;

/** Those that count something, 第三十章, 卷三, 番外三 and （三）, but not that of 三国. */
const COUNTING =
  /(?<=[第卷]\s*)[零〇一二两三四五六七八九十百千]+|[零〇一二两三四五六七八九十百千]+(?!\p{L})/gu;

/** 决战（中） and 中卷, whose letter would come behind 下. */
const PART = /[上中下](?=[)）]?(?:\.\w+)?(?:$|\/)|[卷部册篇](?!\p{L}))/gu;
export const withPartsInOrder = (name: string): string =>
  name.replace(PART, (part) => 'abc'.charAt('上中下'.indexOf(part)));

/**
 * By name as a Chinese reader expects, 第2章 before 第十章 before 第11章. One order for host and pages,
 * so that both list a work alike on every machine.
 */
export const inNameOrder = <T>(entries: readonly T[], nameOf: (entry: T) => string): T[] =>
  entries
    .map((entry) => ({
      entry,
      name: withComparableNumbers(withPartsInOrder(nameOf(entry)), COUNTING),
    }))
    .sort((a, b) => byName(a.name, b.name))
    .map(({ entry }) => entry);

/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);

/** How a work ends. Whatever else has no number, such as 序章 or 番外, comes before the first. */
const ENDINGS = ['大结局', '终章', '尾声', '后记'];
export const BEHIND_ALL_NUMBERS = 1e9;

/** Where a chapter, a volume or an outline stands that has no number. */
export function placeWithoutNumber(name: string): number {
  const plain = simplified(name);
  const ending = ENDINGS.findIndex((word) => plain.startsWith(word));
  return ending < 0 ? -1 : BEHIND_ALL_NUMBERS + ending;
}

export const NUMERALS = /[0-9]+|[零〇一二两三四五六七八九十百千]+/g;
/** 第三卷 is 卷三. */
const VOLUME = /第\s*([0-9零〇一二两三四五六七八九十百]+)\s*卷/g;
/** Numbers elsewhere are those of a version or a date: 总纲2.0. */
const NUMBERED = /[卷幕第]\s*[0-9零〇一二两三四五六七八九十百]|^[a-z\s._-]*[0-9]/i;

export const isNumbered = (name: string): boolean => NUMBERED.test(name);

function comparableName(name: string): string {
  const place = isNumbered(name) ? 0 : placeWithoutNumber(name);
  const told = withComparableNumbers(withPartsInOrder(name).replace(VOLUME, '卷$1'), NUMERALS);
  return String(place + 1).padStart(10, '0') + told;
}

/** By their names, folder by folder: first what has no number, then 卷2 before 第三卷 and 卷10. */
export const inOrderOfNumerals = (paths: readonly string[]): string[] =>
  paths
    .map((path) => ({ path, key: path.split('/').map(comparableName).join('\0') }))
    .sort((a, b) => byCodeUnits(a.key, b.key))
    .map(({ path }) => path);

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
