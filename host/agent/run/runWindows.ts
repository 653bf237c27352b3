/** A run that has been silent for so long is over, whoever may have failed to say so. */
const FORGOTTEN_AFTER_MS = 6 * 60 * 60 * 1000;

/** When a run was at work, and what it wrote to meanwhile. */
export interface RunWindow {
  readonly projectId: string;
  readonly startedAt: number;
  readonly endedAt?: number;
  readonly lastStepAt: number;
  /** When its own steps last named each file that they write, by the path in comparison form. */
  readonly written: Map<string, number>;
  /** The same for what changed while its commands were at work. */
  readonly changed: Map<string, number>;
}

/**
 * The window of each run that an author or a schedule started, by run id. Not by the clock of the day:
 * once that is set back, a run would seem to begin before the last one had ended.
 */
const windows = new Map<string, RunWindow>();

const isAtWork = ({ endedAt, lastStepAt }: RunWindow): boolean =>
  endedAt === undefined && performance.now() - lastStepAt <= FORGOTTEN_AFTER_MS;

export function beginRootRunWindow(projectId: string, runId: string): void {
  const now = performance.now();
  // A goal that has been at work all night will ask who was there beside it.
  const begun = [...windows.values()].filter(isAtWork).map(({ startedAt }) => startedAt);
  const since = Math.min(now - FORGOTTEN_AFTER_MS, ...begun);
  for (const [id, { endedAt = now }] of windows) {
    if (endedAt < since) windows.delete(id);
  }
  const nothing = { written: new Map(), changed: new Map() };
  windows.set(runId, { projectId, startedAt: now, lastStepAt: now, ...nothing });
}

export function endRootRunWindow(runId: string): void {
  const window = windows.get(runId);
  if (window) windows.set(runId, { ...window, endedAt: performance.now() });
}

/** Puts back the window of a run that an earlier host had begun. */
export function recallRunWindow(runId: string, window: RunWindow): void {
  if (!windows.has(runId)) windows.set(runId, window);
}

/** Notes that a run has got on, what that step has written, and what has changed meanwhile. */
export function noteStep(
  runId: string,
  writtenPaths: Iterable<string>,
  changedPaths: Iterable<string> = [],
): void {
  const window = windows.get(runId);
  if (!window) return;
  const now = performance.now();
  for (const path of writtenPaths) window.written.set(path, now);
  for (const path of changedPaths) window.changed.set(path, now);
  windows.set(runId, { ...window, lastStepAt: now });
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
    const isBeside = other.endedAt === undefined ? isAtWork(other) : other.endedAt > own.startedAt;
    return isBeside ? [other] : [];
  });
}

/** Whether another run of the same project was at work at the same time. */
export const hasOverlappingRootRunWindow = (projectId: string, runId: string): boolean =>
  windowsBeside(projectId, runId).length > 0;

/** What other runs have written since this one began, as far as anybody can tell, in comparison form. */
export function pathsWrittenBeside(projectId: string, runId: string): ReadonlySet<string> {
  const { startedAt = 0 } = windows.get(runId) ?? {};
  const written = windowsBeside(projectId, runId).flatMap((other) => [
    ...other.written,
    ...other.changed,
  ]);
  return new Set(written.flatMap(([path, at]) => (at >= startedAt ? [path] : [])));
}
