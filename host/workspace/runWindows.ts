import { normalizeRelativeProjectPathForComparison } from '../../shared/paths';

/** A run that has been silent for so long is over, whoever may have failed to say so. */
const FORGOTTEN_AFTER_MS = 6 * 60 * 60 * 1000;

/** When a run was at work, and what it says it wrote. */
export interface RunWindow {
  readonly projectId: string;
  readonly startedAt: number;
  endedAt?: number;
  lastStepAt: number;
  /** Those of its steps that may write now, and of its helpers', with the files in their reach where these are known. */
  readonly steps: Map<string, ReadonlySet<string> | undefined>;
  /** When its own steps last named each file that they write, by the path in comparison form. */
  readonly written: Map<string, number>;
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
  const nothing = { steps: new Map(), written: new Map() };
  windows.set(runId, { projectId, startedAt: now, lastStepAt: now, ...nothing });
}

export function endRootRunWindow(runId: string): void {
  const window = windows.get(runId);
  if (window) window.endedAt = performance.now();
}

/** Puts back the window of a run that an earlier host had begun. */
export function recallRunWindow(runId: string, window: RunWindow): void {
  if (!windows.has(runId)) windows.set(runId, window);
}

/** Notes that a run has got on, and what that step has written. */
export function noteStep(runId: string, writtenPaths: Iterable<string>): void {
  const window = windows.get(runId);
  if (!window) return;
  window.lastStepAt = performance.now();
  for (const path of writtenPaths) window.written.set(path, window.lastStepAt);
}

/** The steps of a run that may write now. */
export const stepsAtWork = (runId: string): RunWindow['steps'] | undefined =>
  windows.get(runId)?.steps;

/** Whether a step of the run has said that it writes there. */
export const isNamedBy = (runId: string, path: string): boolean =>
  windows.get(runId)?.written.has(normalizeRelativeProjectPathForComparison(path)) === true;

/** Whether a step is at work that writes to a file by its own account, or `isAnywhere` may do so. */
export function hasInHand(runId: string, path: string, isAnywhere = false): boolean {
  const name = normalizeRelativeProjectPathForComparison(path);
  return [...(stepsAtWork(runId)?.values() ?? [])].some((reach) => reach?.has(name) ?? isAnywhere);
}

/** The runs that may be writing to a file now: that which has it in hand, or all whose steps are at work. */
export function runsWriting(projectId: string, path: string): readonly string[] {
  const atWork = [...windows].filter(([, one]) => one.projectId === projectId && isAtWork(one));
  const runIds = atWork.map(([runId]) => runId);
  const holders = runIds.filter((runId) => hasInHand(runId, path));
  return holders.length === 1 ? holders : runIds.filter((runId) => hasInHand(runId, path, true));
}

/** Those of the other runs of a project that were at work at the same time. */
function windowsBeside(projectId: string, runId: string): RunWindow[] {
  const own = windows.get(runId);
  return [...windows.values()].filter((other) => {
    if (!own || other === own || other.projectId !== projectId) return false;
    return other.endedAt === undefined ? isAtWork(other) : other.endedAt > own.startedAt;
  });
}

/** Whether another run of the same project was at work at the same time. */
export const hasOverlappingRootRunWindow = (projectId: string, runId: string): boolean =>
  windowsBeside(projectId, runId).length > 0;

/** Whether another run says that it has written to a file since this one began. */
export function isNamedBeside(projectId: string, runId: string, path: string): boolean {
  const { startedAt = 0 } = windows.get(runId) ?? {};
  const name = normalizeRelativeProjectPathForComparison(path);
  return windowsBeside(projectId, runId).some(
    ({ written }) => (written.get(name) ?? -Infinity) >= startedAt,
  );
}
