/** A window that nobody closed, or that closed long ago, says nothing about later runs. */
const FORGOTTEN_AFTER_MS = 6 * 60 * 60 * 1000;

/** When a run was at work, and what it wrote to meanwhile. */
export interface RunWindow {
  readonly projectId: string;
  readonly startedAt: number;
  readonly endedAt?: number;
  /** When its own steps last named each file that they write, by the path in comparison form. */
  readonly written: Map<string, number>;
}

/**
 * The window of each run that an author or a schedule started, by run id. Not by the clock of the day:
 * once that is set back, a run would seem to begin before the last one had ended.
 */
const windows = new Map<string, RunWindow>();

export function beginRootRunWindow(projectId: string, runId: string): void {
  const now = performance.now();
  for (const [id, { endedAt }] of windows) {
    if (endedAt !== undefined && now - endedAt > FORGOTTEN_AFTER_MS) windows.delete(id);
  }
  windows.set(runId, { projectId, startedAt: now, written: new Map() });
}

export function endRootRunWindow(runId: string): void {
  const window = windows.get(runId);
  if (window) windows.set(runId, { ...window, endedAt: performance.now() });
}

/** Puts back the window of a run that an earlier host had begun. */
export function recallRunWindow(runId: string, window: RunWindow): void {
  if (!windows.has(runId)) windows.set(runId, window);
}

export function noteWrittenPaths(runId: string, paths: Iterable<string>): void {
  const written = windows.get(runId)?.written;
  for (const path of paths) written?.set(path, performance.now());
}

/** What the run has said it wrote, in comparison form. */
export const pathsWrittenBy = (runId: string): ReadonlySet<string> =>
  new Set(windows.get(runId)?.written.keys());

/** Those of the other runs of a project that were at work at the same time. */
function windowsBeside(projectId: string, runId: string): RunWindow[] {
  const own = windows.get(runId);
  if (!own) return [];
  return [...windows].flatMap(([id, other]) => {
    if (id === runId || other.projectId !== projectId) return [];
    const isBeside =
      other.endedAt === undefined
        ? performance.now() - other.startedAt <= FORGOTTEN_AFTER_MS
        : other.endedAt > own.startedAt;
    return isBeside ? [other] : [];
  });
}

/** Whether another run of the same project was at work at the same time. */
export const hasOverlappingRootRunWindow = (projectId: string, runId: string): boolean =>
  windowsBeside(projectId, runId).length > 0;

/** What other runs have said they wrote since this one began, in comparison form. */
export function pathsWrittenBeside(projectId: string, runId: string): ReadonlySet<string> {
  const { startedAt = 0 } = windows.get(runId) ?? {};
  const written = windowsBeside(projectId, runId).flatMap((other) => [...other.written]);
  return new Set(written.flatMap(([path, at]) => (at >= startedAt ? [path] : [])));
}
