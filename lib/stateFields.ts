import { escapePattern } from '../shared/escapePattern';
import { inBothWritings, simplified } from '../shared/simplified';

const SCAFFOLDING = '[\\s*_`]';
// Where a run of marks does not end the text, none of its parts does.
const ENDS = new RegExp(`^${SCAFFOLDING}+|(?<!${SCAFFOLDING})${SCAFFOLDING}+$`, 'g');

/** One pair of quotation marks around it all. Those of single words are part of the value. */
const QUOTED = /^(?:“[^“”]*”|‘[^‘’]*’|"[^"]*"|'[^']*')$/;

/** What the skills write down of a work. */
export const isStateDocument = (path: string): boolean => simplified(path) === '状态.md';

/** A value without the marks that dress it up. */
export function stripFieldScaffolding(raw: string): string {
  const value = raw.replace(ENDS, '');
  return QUOTED.test(value) ? value.slice(1, -1).replace(ENDS, '') : value;
}

/** The marks of quotes and lists, and the one that some editors put before the first line. */
const LINE_START = '^[ \\t\\uFEFF>*-]*';

/**
 * One field of the work's state document (状态.md): a table row "| key | value |", else a line
 * "key: value". Of each form only the first one counts.
 */
export function readStateField(text: string, key: string): string | undefined {
  const name = escapePattern(key);
  const row = inBothWritings(
    `^[^\\S\\r\\n\\u2028\\u2029]*\\|\\s*${name}\\s*\\|([^|]*)\\|`,
    'im',
  ).exec(text);
  const line = inBothWritings(`${LINE_START}${name}[ \\t]*[:：][ \\t]*([^\\r\\n]+)`, 'im').exec(
    text,
  );
  return (
    stripFieldScaffolding(row?.[1] ?? '') || stripFieldScaffolding(line?.[1] ?? '') || undefined
  );
}
