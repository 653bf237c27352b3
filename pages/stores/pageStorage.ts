/** Page storage as far as there is one; what it refuses is not worth a failure. */
const storage = (): Storage | undefined => globalThis.window?.localStorage;

export function readEntry(key: string): string | null {
  try {
    return storage()?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

export function writeEntry(key: string, text: string): void {
  try {
    storage()?.setItem(key, text);
  } catch {}
}

/** The value of a JSON entry; an absent or damaged one gives null. */
export function readJsonEntry(key: string): unknown {
  try {
    return JSON.parse(readEntry(key) ?? 'null');
  } catch {
    return null;
  }
}
