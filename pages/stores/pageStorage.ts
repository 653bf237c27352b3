import { parseJson } from '../../shared/jsonValues';

/** Page storage as far as there is one; what it refuses is not worth a failure. */
const storage = (): Storage | undefined => globalThis.window?.localStorage;

export function readEntry(key: string): string | null {
  try {
    return storage()?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

export function entryKeys(): readonly string[] {
  try {
    const kept = storage();
    return Array.from({ length: kept?.length ?? 0 }, (_, index) => kept?.key(index) ?? '');
  } catch {
    return [];
  }
}

/** Answers whether the text is kept: the storage of a page may be full. */
export function tryWriteEntry(key: string, text: string): boolean {
  try {
    storage()?.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function writeEntry(key: string, text: string): void {
  tryWriteEntry(key, text);
}

export function removeEntry(key: string): void {
  try {
    storage()?.removeItem(key);
  } catch {}
}

/** The value of a JSON entry; undefined for an absent or damaged one. */
export const readJsonEntry = (key: string): unknown => parseJson(readEntry(key) ?? '');
