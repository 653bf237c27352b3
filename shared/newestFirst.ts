/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => (a === b ? 0 : a < b ? 1 : -1);
