import { grouped } from '../../../shared/numbers';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
const RELATIVE_DAYS_LIMIT = 365;

const isValid = (date: Date | undefined): date is Date =>
  date !== undefined && !Number.isNaN(date.getTime());

export const formatChineseDate = (date: Date | undefined): string =>
  isValid(date) ? `${date.getFullYear()} 年 ${date.getMonth() + 1} 月 ${date.getDate()} 日` : '';

/** How long ago something was. Days are spans of 24 hours, not those of the calendar. */
export function formatRelativeTime(
  time: string | null | undefined,
  now: Date | number = Date.now(),
): string {
  const date = new Date(time || Number.NaN);
  if (!isValid(date)) return '';
  const passed = Number(now) - date.getTime();
  if (passed < MINUTE_MS) return '刚刚';
  if (passed < HOUR_MS) return `${Math.floor(passed / MINUTE_MS)} 分钟前`;
  if (passed < DAY_MS) return `${Math.floor(passed / HOUR_MS)} 小时前`;
  const days = Math.floor(passed / DAY_MS);
  if (days === 1) return '昨天';
  return days < RELATIVE_DAYS_LIMIT ? `${days} 天前` : formatChineseDate(date);
}

/** Whole numbers alone: 12345.6 becomes 12,345. */
export const formatCount = (value: number): string =>
  grouped(Number.isFinite(value) ? Math.trunc(value) : 0);

/** A line of the log of what has been written. */
export interface OutputLogEntry {
  readonly text: string;
  /** As the log has it; may be empty. */
  readonly at: string;
}

/** The log writes a text, a bar and the time. The text may hold bars of its own. */
export function splitOutputEntry(entry: string | undefined): OutputLogEntry {
  const whole = entry?.trim() ?? '';
  const bar = whole.lastIndexOf('|');
  const text = whole.slice(0, Math.max(0, bar)).trim();
  return text ? { text, at: whole.slice(bar + 1).trim() } : { text: whole, at: '' };
}
