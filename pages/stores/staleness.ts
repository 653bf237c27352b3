/** Whether something read at a time is too old by now; what was never read is. */
export function isStale(time: number | null, now: number, limit = 300_000): boolean {
  if (time === null || !Number.isFinite(time)) return true;
  return Number.isFinite(now) && Number.isFinite(limit) && now - time >= limit;
}
