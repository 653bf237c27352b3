import { byCodeUnits } from './codeUnits';

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
