/** What the author wrote, and the text that it began with. */
export interface OwnWords {
  readonly startedFrom: string;
  readonly text: string;
}

/**
 * What the author has saved of each document since the agent began to work on a project. The agent may
 * write over it with a text that it made before.
 */
const savedMeanwhile = new Map<string, Map<string, OwnWords>>();

export function agentBegins(projectId: string): () => void {
  const saves = new Map<string, OwnWords>();
  savedMeanwhile.set(projectId, saves);
  return () => {
    if (savedMeanwhile.get(projectId) === saves) savedMeanwhile.delete(projectId);
  };
}

export function noteSave(projectId: string, path: string, { startedFrom, text }: OwnWords): void {
  const saves = savedMeanwhile.get(projectId);
  saves?.set(path, { startedFrom: saves.get(path)?.startedFrom ?? startedFrom, text });
}

/** The author has settled for the text on disk. */
export const forgetSaves = (projectId: string, path: string): void =>
  void savedMeanwhile.get(projectId)?.delete(path);

export const pathsSavedMeanwhile = (projectId: string): readonly string[] => [
  ...(savedMeanwhile.get(projectId)?.keys() ?? []),
];

const linesOf = (text: string) => text.split('\n').map((line) => line.trim());

/** What the author saved of a document while the agent worked, if its present text lacks a line of it. */
export function overwrittenWords(
  projectId: string,
  path: string,
  present: string,
): OwnWords | undefined {
  const own = savedMeanwhile.get(projectId)?.get(path);
  const before = new Set(linesOf(own?.startedFrom ?? ''));
  const isMissing = (line: string) => !before.has(line) && !present.includes(line);
  return own && linesOf(own.text).some(isMissing) ? own : undefined;
}
