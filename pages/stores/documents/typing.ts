const sources = new Set<() => boolean>();

/**
 * Editors report a moment after the last letter. This asks each for what it still holds, and answers
 * whether the author is in the middle of a word, which an input method has yet to give.
 */
export const collectTyping = (): boolean =>
  [...sources].map((report) => report()).some((isComposing) => isComposing);

/** Adds an editor, and answers how to take it away. */
export function reportsTyping(report: () => boolean): () => void {
  sources.add(report);
  return () => void sources.delete(report);
}

const QUIET_MS = 200;
const LONGEST_MS = 2000;

/** Calls back a moment after the last letter; who types on without a pause is heard every two seconds. */
export function typingPause(onPause: () => void) {
  let timer: ReturnType<typeof setTimeout>;
  let since: number | undefined;
  const stop = () => {
    clearTimeout(timer);
    since = undefined;
  };
  /** Something was typed. */
  const wait = () => {
    clearTimeout(timer);
    const now = performance.now();
    since ??= now;
    timer = setTimeout(
      () => {
        stop();
        onPause();
      },
      Math.min(QUIET_MS, since + LONGEST_MS - now),
    );
  };
  return { wait, stop };
}
