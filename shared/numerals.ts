const DIGITS = '零一二三四五六七八九';
const UNITS: ReadonlyMap<string, number> = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
  ['万', 10_000],
]);
/** What else they are written with. */
const OTHER_FORMS: ReadonlyMap<string, string> = new Map([
  ['〇', '零'],
  ['两', '二'],
  ['廿', '二十'],
  ['卅', '三十'],
]);

const CHARACTERS = [...DIGITS, ...UNITS.keys(), ...OTHER_FORMS.keys()].join('');
/** The part of a pattern that finds a number in Chinese characters, as they stand in the names of chapters. */
export const CHINESE_NUMERAL = `[${CHARACTERS}]+`;
/** The same for a number of any kind. */
export const NUMERAL = `(?:[0-9０-９]+|${CHINESE_NUMERAL})`;

/** 二十三, 二三, 廿三, ２３ and 23 are one number. 兩萬 goes through `simplified` before. */
export function numberOf(numeral: string): number {
  const plain = numeral.normalize('NFKC');
  if (/^[0-9]/.test(plain)) return Number(plain);
  let value = 0;
  let digits = 0;
  for (const character of [...plain].map((each) => OTHER_FORMS.get(each) ?? each).join('')) {
    const unit = UNITS.get(character);
    if (unit === undefined) digits = digits * 10 + DIGITS.indexOf(character);
    else {
      // 十二万: all that stands before it.
      value = unit === 10_000 ? (value + digits || 1) * unit : value + (digits || 1) * unit;
      digits = 0;
    }
  }
  return value + digits;
}
