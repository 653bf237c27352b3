import { twoDigits } from '../../../shared/numbers';

// Written out: the browser's own formats for dates cost a noticeable part of the start.
const WEEKDAYS = '日一二三四五六';

const weekdayOf = (date: Date): string => WEEKDAYS.charAt(date.getDay());

const parse = (time: string): Date | undefined => {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? undefined : date;
};

/** The clock for today, the weekday with it for other days. */
export function turnTimeLabel(time: string, now = new Date()): string {
  const date = parse(time);
  if (!date) return '';
  const isToday = date.toDateString() === now.toDateString();
  const clock = `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
  return isToday ? clock : `星期${weekdayOf(date)}${clock}`;
}

export function dayLabel(time: string): string {
  const date = parse(time);
  return date ? `周${weekdayOf(date)}，${date.getMonth() + 1}月${date.getDate()}日` : '';
}
