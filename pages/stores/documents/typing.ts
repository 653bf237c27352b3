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
