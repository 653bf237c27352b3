const inChinese = (options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat('zh-CN', options);

const clock = inChinese({ hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
const longWeekday = inChinese({ weekday: 'long' });
const shortWeekday = inChinese({ weekday: 'short' });
const monthAndDay = inChinese({ month: 'long', day: 'numeric' });

const parse = (time: string): Date | undefined => {
  const date = new Date(time);
  return Number.isNaN(date.getTime()) ? undefined : date;
};

/** The clock for today, the weekday with it for other days. */
export function turnTimeLabel(time: string, now = new Date()): string {
  const date = parse(time);
  if (!date) return '';
  const isToday = date.toDateString() === now.toDateString();
  return `${isToday ? '' : longWeekday.format(date)}${clock.format(date)}`.replace(/\s/g, '');
}

export function dayLabel(time: string): string {
  const date = parse(time);
  return date ? `${shortWeekday.format(date)}，${monthAndDay.format(date)}` : '';
}
