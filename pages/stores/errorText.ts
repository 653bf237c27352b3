import { stripIpcErrorPrefixes } from '../../shared/runFailure';

/** What went wrong, in the words of whoever refused, without the marks of the way it came. */
export function errorText(error: unknown, fallback = ''): string {
  const text = error instanceof Error ? error.message : String(error ?? '');
  return stripIpcErrorPrefixes(text) || fallback;
}
