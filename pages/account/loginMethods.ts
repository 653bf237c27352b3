import { EMAIL_LOGIN } from '../../shared/loginMethods';
import { readEntry, tryWriteEntry } from '../stores/pageStorage';

const KEY = 'inkloom:internalLoginSettings';
const LEGACY_KEYS = ['inkloom:loginMethodsVisible', 'quenda:loginMethodsVisible'];
const CHANGED = 'inkloom:internalLoginSettingsChanged';

/** A choice that page storage refused to keep; it holds until the pages end. */
let unstored: number | undefined;

/** The sign-in methods beside the usual ones, one bit each. */
export function loginMethodBits(): number {
  if (unstored !== undefined) return unstored;
  const text = readEntry(KEY);
  if (text === null) return LEGACY_KEYS.some((key) => readEntry(key) === 'true') ? EMAIL_LOGIN : 0;
  return /^[0-3]$/.test(text) ? Number(text) & EMAIL_LOGIN : 0;
}

export function setEmailLoginVisible(isVisible: boolean): void {
  const bits = isVisible ? EMAIL_LOGIN : 0;
  unstored = tryWriteEntry(KEY, String(bits)) ? undefined : bits;
  window.dispatchEvent(new Event(CHANGED));
}

/** Hears of changes made here and in other pages. */
export function onLoginMethodsChange(listener: () => void): () => void {
  const events = [CHANGED, 'storage'];
  for (const event of events) window.addEventListener(event, listener);
  return () => {
    for (const event of events) window.removeEventListener(event, listener);
  };
}
