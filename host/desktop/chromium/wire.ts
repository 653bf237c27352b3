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

const fromBase64 = (text: string): Uint8Array =>
  Uint8Array.from(atob(text), (c) => c.charCodeAt(0));

const tag = (kind: string, text?: string): Tagged => ({ $: [kind, text] });

function toPlain(value: unknown, seen: readonly object[]): unknown {
  if (value === undefined) return tag('absent');
  if (typeof value === 'number' && !Number.isFinite(value)) return tag('number', String(value));
  if (typeof value === 'bigint') return tag('bigint', String(value));
  if (typeof value === 'function' || typeof value === 'symbol') {
    throw new Error('An object could not be cloned.');
  }
  if (value === null || typeof value !== 'object') return value;
  if (seen.includes(value)) throw new Error('An object could not be cloned.');
  if (value instanceof Date) return tag('date', String(value.getTime()));
  if (value instanceof ArrayBuffer) return tag('bytes', toBase64(new Uint8Array(value)));
  if (ArrayBuffer.isView(value)) {
    return tag('bytes', toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
  }
  const within = [...seen, value];
  if (Array.isArray(value)) return value.map((item) => toPlain(item, within));
  const fields = Object.entries(value).map(([key, item]) => [key, toPlain(item, within)]);
  const record = Object.fromEntries(fields);
  return '$' in record ? { $: ['record', fields] } : record;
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
      return fromBase64(content as string);
    case 'record':
      return Object.fromEntries(
        (content as [string, unknown][]).map(([key, item]) => [key, fromPlain(item)]),
      );
    default:
      return undefined;
  }
}

export const encode = (value: unknown): string => JSON.stringify(toPlain(value, []));
export const decode = (text: string): unknown => fromPlain(JSON.parse(text));
