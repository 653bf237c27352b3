/** What came out of a JSON text, before anyone has checked its form. */
export type JsonRecord = Readonly<Record<string, unknown>>;

/** The value of a JSON text; undefined for any other text. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** An object; a list is none. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

export const isFilledText = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '';

/** The text without the white space around it; a blank one, or another value, counts as absent. */
export const textOf = (value: unknown): string | undefined =>
  isFilledText(value) ? value.trim() : undefined;

/** The text just as it stands; empty for any other value. */
export const rawTextOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The texts of a list, without blank ones and other values. */
export const textsOf = (value: unknown): string[] =>
  listOf(value).flatMap((entry) => textOf(entry) ?? []);

/** The same, each text once. */
export const uniqueTextsOf = (value: unknown): string[] => [...new Set(textsOf(value))];
