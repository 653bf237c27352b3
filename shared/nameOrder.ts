/**
 * Names in the order that a Chinese reader expects, 第2章 before 第10章. One collation for host and
 * pages, so that both list a work alike on every machine.
 */
export const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;
