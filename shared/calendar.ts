/** Authors live by the calendar of UTC+8, wherever their machine stands. Days are texts "YYYY-MM-DD". */
const OFFSET_MS = 8 * 60 * 60 * 1000;
const DAY_MS = 24 * 60 * 60 * 1000;

export type Moment = Date | string | number;

const shifted = (moment: Moment): Date => new Date(new Date(moment).getTime() + OFFSET_MS);

const dayOf = (date: Date): string => date.toISOString().slice(0, 10);

/** The calendar day of a moment; the empty text when it is none. */
export function beijingDateOf(moment: Moment): string {
  const date = shifted(moment);
  return Number.isNaN(date.getTime()) ? '' : dayOf(date);
}

export function beijingHourOf(moment: Moment): number {
  const hour = shifted(moment).getUTCHours();
  return Number.isNaN(hour) ? -1 : hour;
}

/** Days since 1970-01-01, for differences and neighbours; NaN for a text that is no day. */
export function beijingDayNumber(date: string): number {
  const parts = date.split('-').map((part) => (/^\d+$/.test(part) ? Number(part) : Number.NaN));
  const [year, month, day] = parts;
  if (parts.length !== 3 || year === undefined || month === undefined || day === undefined) {
    return Number.NaN;
  }
  return Math.floor(Date.UTC(year, month - 1, day) / DAY_MS);
}

export const beijingDateFromDayNumber = (day: number): string => dayOf(new Date(day * DAY_MS));

/** Every day of the month that the reference lies in. */
export function listBeijingMonthDates(reference: Moment = new Date()): string[] {
  const month = (typeof reference === 'string' ? reference : beijingDateOf(reference)).slice(0, 7);
  const dates: string[] = [];
  for (let day = beijingDayNumber(`${month}-01`); !Number.isNaN(day); day++) {
    const date = beijingDateFromDayNumber(day);
    if (!date.startsWith(month)) break;
    dates.push(date);
  }
  return dates;
}

/** As many weeks, from Sunday to Saturday, as the heat map of a wide panel shows. */
const HEATMAP_WEEKS = 30;

/** Every day that the heat map may show, up to the end of the month. */
export function listHeatmapDates(today: string): string[] {
  const month = listBeijingMonthDates(today);
  const day = beijingDayNumber(today);
  // 1970-01-01 was a Thursday.
  const first = day - ((day + 4) % 7) - 7 * (HEATMAP_WEEKS - 1);
  const end = beijingDayNumber(month.at(-1) ?? today);
  return Array.from({ length: end - first + 1 }, (_, index) =>
    beijingDateFromDayNumber(first + index),
  );
}

export function daysBetweenBeijingDates(from: string, to: string): number {
  const days = beijingDayNumber(to) - beijingDayNumber(from);
  return Number.isNaN(days) ? 0 : days;
}

/** How many days a work has been growing; the day of its beginning is the first. */
export function developmentDays(created: Moment, today: Moment = new Date()): number {
  const end = typeof today === 'string' ? today : beijingDateOf(today);
  const days = beijingDayNumber(end) - beijingDayNumber(beijingDateOf(created)) + 1;
  return Number.isNaN(days) ? 1 : Math.max(1, days);
}

/** Runs of days without a gap; the current one ends with the latest active day, however long ago. */
export function countStreaks(dates: readonly string[]): {
  readonly current: number;
  readonly longest: number;
} {
  const days = [...new Set(dates.map(beijingDayNumber))]
    .filter((day) => !Number.isNaN(day))
    .sort((a, b) => a - b);
  let current = 0;
  let longest = 0;
  days.forEach((day, index) => {
    current = day - 1 === days[index - 1] ? current + 1 : 1;
    longest = Math.max(longest, current);
  });
  return { current, longest };
}
