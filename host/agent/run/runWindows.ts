/** A window that nobody closed, or that closed long ago, says nothing about later runs. */
const FORGOTTEN_AFTER_MS = 6 * 60 * 60 * 1000;

interface RunWindow {
  readonly projectId: string;
  readonly startedAt: number;
  readonly endedAt?: number;
}

/**
 * When each run that an author or a schedule started was at work, by run id. Not by the clock of the day:
 * once that is set back, a run would seem to begin before the last one had ended.
 */
const windows = new Map<string, RunWindow>();

export function beginRootRunWindow(projectId: string, runId: string): void {
  const now = performance.now();
  for (const [id, { endedAt }] of windows) {
    if (endedAt !== undefined && now - endedAt > FORGOTTEN_AFTER_MS) windows.delete(id);
  }
  windows.set(runId, { projectId, startedAt: now });
}

export function endRootRunWindow(runId: string): void {
  const window = windows.get(runId);
  if (window) windows.set(runId, { ...window, endedAt: performance.now() });
}

/** Whether another run of the same project was at work at the same time. */
export function hasOverlappingRootRunWindow(projectId: string, runId: string): boolean {
  const own = windows.get(runId);
  if (!own) return false;
  return [...windows].some(([id, other]) => {
    if (id === runId || other.projectId !== projectId) return false;
    if (other.endedAt === undefined)
      return performance.now() - other.startedAt <= FORGOTTEN_AFTER_MS;
    return other.endedAt > own.startedAt;
  });
}
