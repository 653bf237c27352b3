/**
 * Names in the order that a Chinese reader expects, 第2章 before 第10章. One collation for host and
 * pages, so that both list a work alike on every machine.
 */
export const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;

/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);

/** Orders ISO-8601 times: the latest on top, what has no time at the end. */
export const newestFirst = (a = '', b = ''): number => byCodeUnits(b, a);
