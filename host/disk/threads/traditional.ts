import { simplified } from '../../../shared/simplified';

/** Letters that stand in every text, each in one of the two writings alone. */
const COMMON = '們個這來說過時會對為還沒開門見頭';

/** Finds letters by their bytes: to read these as a text first takes most of the time. */
const anyOf = (letters: string): RegExp =>
  new RegExp(Array.from(letters, (one) => Buffer.from(one).toString('latin1')).join('|'), 'g');
const IN_TRADITIONAL = anyOf(COMMON);
const IN_SIMPLIFIED = anyOf(simplified(COMMON));

/** So much of a document shows in which writing it is. */
const ENOUGH_BYTES = 900;
/** A name or two may be written otherwise than the rest. */
const ENOUGH_LETTERS = 5;

/** Whether a text in UTF-8 is in traditional characters; undefined where too little tells. */
export function isTraditional(bytes: Buffer): boolean | undefined {
  const beginning = bytes.toString('latin1', 0, ENOUGH_BYTES);
  const count = (letters: RegExp) => beginning.match(letters)?.length ?? 0;
  const lead = count(IN_TRADITIONAL) - count(IN_SIMPLIFIED);
  return Math.abs(lead) < ENOUGH_LETTERS ? undefined : lead > 0;
}
