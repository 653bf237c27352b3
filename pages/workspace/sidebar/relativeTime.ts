const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;
const MONTH = 30 * DAY;

const UNITS = [
  { below: HOUR, size: MINUTE, unit: '分' },
  { below: DAY, size: HOUR, unit: '小时' },
  { below: WEEK, size: DAY, unit: '天' },
  { below: MONTH, size: WEEK, unit: '周' },
  { below: Number.POSITIVE_INFINITY, size: MONTH, unit: '月' },
] as const;

/** How long ago something was, in its largest unit; never less than a minute. */
export function relativeTimeParts(
  time: string,
  now: number,
): { readonly value: number; readonly unit: string } | undefined {
  const age = Math.max(0, now - Date.parse(time));
  const found = UNITS.find(({ below }) => age < below);
  return found && { value: Math.max(1, Math.floor(age / found.size)), unit: found.unit };
}
