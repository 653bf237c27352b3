const BEAT_MS = 1000;

/**
 * Calls `end` once the machine has been awake for so long, and answers how to forget it. Most clocks count the
 * hours in which it slept as well, and so does a single timer; one that beats counts none of them.
 */
export function afterAwake(ms: number, end: () => void): () => void {
  const beat = Math.min(ms, BEAT_MS);
  let left = ms;
  const timer = setInterval(() => {
    left -= beat;
    if (left > 0) return;
    clearInterval(timer);
    end();
  }, beat);
  return () => clearInterval(timer);
}
