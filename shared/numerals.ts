const DIGITS = '零一二三四五六七八九';
const UNITS: ReadonlyMap<string, number> = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
]);

/** 二十三, 二三, ２３ and 23 are one number. */
export function numberOf(numeral: string): number {
  const plain = numeral.normalize('NFKC').replaceAll('〇', '零').replaceAll('两', '二');
  if (/^[0-9]/.test(plain)) return Number(plain);
  let value = 0;
  let digits = 0;
  for (const character of plain) {
    const unit = UNITS.get(character);
    value += unit ? (digits || 1) * unit : 0;
    digits = unit ? 0 : digits * 10 + DIGITS.indexOf(character);
  }
  return value + digits;
}

/** Writes the numbers of a name so that names compare by them: 第二章 comes before 第十章. */
export const withComparableNumbers = (name: string, numerals: RegExp): string =>
  name.replace(numerals, (numeral) => String(numberOf(numeral)).padStart(9, '0'));
