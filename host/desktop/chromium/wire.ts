/**
 * Values between a page and the host travel as JSON text. Byte arrays, dates and absent values,
 * which JSON would lose, are written as a record with the one field "$".
 */
type Tagged = { readonly $: readonly [kind: string, text?: string] };

const toBase64 = (bytes: Uint8Array): string => {
  let text = '';
  for (let i = 0; i < bytes.length; i += 0x8000) {
    text += String.fromCharCode(...bytes.subarray(i, i + 0x8000));
  }
  return btoa(text);
};

const tag = (kind: string, text?: string): Tagged => ({ $: [kind, text] });

/** The value as JSON keeps it. What needs no change is not copied: answers can be very long. */
function toPlain(value: unknown, within: object[]): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
  if (value === undefined) return tag('absent');
  if (typeof value === 'number') {
    return Number.isFinite(value) ? value : tag('number', String(value));
  }
  if (typeof value === 'bigint') return tag('bigint', String(value));
  if (typeof value !== 'object' || within.includes(value)) {
    throw new Error('An object could not be cloned.');
  }
  if (value instanceof Date) return tag('date', String(value.getTime()));
  if (value instanceof ArrayBuffer) return tag('bytes', toBase64(new Uint8Array(value)));
  if (ArrayBuffer.isView(value)) {
    return tag('bytes', toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
  }
  within.push(value);
  const plain = Array.isArray(value) ? listToPlain(value, within) : recordToPlain(value, within);
  within.pop();
  return plain;
}

function listToPlain(list: readonly unknown[], within: object[]): readonly unknown[] {
  const plain = list.map((item) => toPlain(item, within));
  return plain.some((item, index) => item !== list[index]) ? plain : list;
}

function recordToPlain(record: object, within: object[]): object {
  let plain = record as Record<string, unknown>;
  for (const [key, item] of Object.entries(record)) {
    const plainItem = toPlain(item, within);
    if (plainItem === item) continue;
    if (plain === record) plain = { ...record };
    plain[key] = plainItem;
  }
  return '$' in plain ? { $: ['record', Object.entries(plain)] } : plain;
}

function fromPlain(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (Array.isArray(value)) return value.map(fromPlain);
  if (!('$' in value)) {
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, fromPlain(item)]));
  }
  const [kind, content] = (value as { $: [string, unknown] }).$;
  switch (kind) {
    case 'number':
      return Number(content);
    case 'bigint':
      return BigInt(content as string);
    case 'date':
      return new Date(Number(content));
    case 'bytes':
      return Uint8Array.from(atob(content as string), (c) => c.charCodeAt(0));
    case 'record':
      return Object.fromEntries(
        (content as [string, unknown][]).map(([key, item]) => [key, fromPlain(item)]),
      );
    default:
      return undefined;
  }
}

export const encode = (value: unknown): string => JSON.stringify(toPlain(value, []));

/** Within a text of the author's, the quotes of this mark would stand behind strokes. */
const isTagged = (text: string) => text.includes('{"$":[');

export function decode(text: string): unknown {
  const value = JSON.parse(text);
  return isTagged(text) ? fromPlain(value) : value;
}
