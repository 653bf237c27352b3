import type { LoginMethod } from '../../shared/records/account';
import { readEntry } from '../stores/pageStorage';

const KEY = 'inkloom:internalLoginSettings';
const LEGACY_KEYS = ['inkloom:loginMethodsVisible', 'quenda:loginMethodsVisible'];
const CHANGED = 'inkloom:internalLoginSettingsChanged';
const EMAIL = 2;

export const LOGIN_METHOD_LABELS: Readonly<Record<LoginMethod, string>> = {
  wechat: '微信登录',
  phone: '手机号登录',
  email: '邮箱登录',
};

/** A choice that page storage refused to keep; it holds until the pages end. */
let unstored: number | undefined;

/** The sign-in methods beside the usual ones, one bit each. */
export function loginMethodBits(): number {
  if (unstored !== undefined) return unstored;
  const text = readEntry(KEY);
  if (text === null) return LEGACY_KEYS.some((key) => readEntry(key) === 'true') ? EMAIL : 0;
  return /^[0-3]$/.test(text) ? Number(text) & EMAIL : 0;
}

export const loginMethods = (bits: number): readonly LoginMethod[] =>
  bits & EMAIL ? ['wechat', 'phone', 'email'] : ['wechat', 'phone'];

export function setEmailLoginVisible(isVisible: boolean): void {
  const bits = isVisible ? EMAIL : 0;
  try {
    localStorage.setItem(KEY, String(bits));
    unstored = undefined;
  } catch {
    unstored = bits;
  }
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
