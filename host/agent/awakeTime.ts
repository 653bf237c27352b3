/** No busy machine is so late: it has slept meanwhile. */
const LATEST_MS = 30_000;

/**
 * Answers how long it has been since the last call, without the hours in which the machine slept: timers and
 * clocks count those too. So more than half a minute counts as that.
 */
export function awakeTime(): () => number {
  let lookedAt = performance.now();
  return () => {
    const now = performance.now();
    const passed = Math.min(now - lookedAt, LATEST_MS);
    lookedAt = now;
    return passed;
  };
}
