/** Whether something read at a time is too old by now; what was never read is. */
export function isStale(time: number | null, now: number, limit = 300_000): boolean {
  if (time === null || !Number.isFinite(time)) return true;
  return Number.isFinite(now) && Number.isFinite(limit) && now - time >= limit;
}

/** Acts when the author comes back to the window, at most once in the spacing. */
export function onWindowReturn(action: () => void, spacing: number): () => void {
  let actedAt: number | null = null;
  const onFocus = () => {
    if (!isStale(actedAt, Date.now(), spacing)) return;
    actedAt = Date.now();
    action();
  };
  window.addEventListener('focus', onFocus);
  return () => window.removeEventListener('focus', onFocus);
}
