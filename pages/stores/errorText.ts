import { messageOf } from '../../shared/messageOf';
import { stripIpcErrorPrefixes } from '../../shared/runFailure';

/** What went wrong, in the words of whoever refused, without the marks of the way it came. */
export const errorText = (error: unknown, fallback = ''): string =>
  stripIpcErrorPrefixes(messageOf(error)) || fallback;

/** Ready to have another sentence behind it. */
export const asSentence = (text: string): string => (/[。！？]$/.test(text) ? text : `${text}。`);
