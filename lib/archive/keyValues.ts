import { simplified } from '../../shared/simplified';
import { stripFieldScaffolding } from '../stateFields';

export interface KeyValueRow {
  readonly key: string;
  readonly value: string;
}

const TABLE_ROW = /^\s*\|([^|]+)\|([^|]*)\|\s*$/;
const KEY_VALUE_LINE = /^[ \t>*-]*([^:：|]{1,40})[:：]+[ \t]*(.+)$/;

/** The facts that a document states as "键：值" or in tables of two columns. */
export function parseKeyValues(text: string): KeyValueRow[] {
  // Most lines state nothing, and are many.
  return (text.match(/^.*[:：|].*$/gm) ?? []).flatMap((line) => {
    const cells = TABLE_ROW.exec(line);
    const [told, left = '', right = ''] = cells ?? KEY_VALUE_LINE.exec(line) ?? [];
    if (!told) return [];
    const row = { key: stripFieldScaffolding(left), value: stripFieldScaffolding(right) };
    const isSeparator = cells && /^[-:]+$/.test(row.key);
    return row.key && row.value && !isSeparator ? [row] : [];
  });
}

/** The first row, in the order of the text, that goes by one of the names. */
export const firstValue = (
  rows: readonly KeyValueRow[],
  names: readonly string[],
): string | undefined => rows.find(({ key }) => names.includes(simplified(key)))?.value;
