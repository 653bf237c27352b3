/**
 * Asks again and again while the page can be seen. The next question comes after the answer, for a
 * disk may be slow, or silent, and never sooner than `everyMs` after the last one.
 */
export function keepAsking(ask: () => Promise<unknown>, everyMs: number): () => void {
  let timer: number | undefined;
  let isOver = false;
  const wait = (begun: number) => {
    if (isOver) return;
    timer = window.setTimeout(askAgain, Math.max(0, begun + everyMs - performance.now()));
  };
  const askAgain = () => {
    const now = performance.now();
    if (document.hidden) wait(now);
    else
      ask()
        .catch(() => {})
        .finally(() => wait(now));
  };
  wait(performance.now());
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}
