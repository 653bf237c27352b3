const sources = new Set<() => void>();

/** Editors report a moment after the last letter. This asks each for what it still holds. */
export function collectTyping(): void {
  for (const report of sources) report();
}

/** Adds an editor, and answers how to take it away. */
export function reportsTyping(report: () => void): () => void {
  sources.add(report);
  return () => void sources.delete(report);
}
