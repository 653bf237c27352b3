import { create } from 'zustand';
import type { ActiveDeconstruction } from '../../shared/records/deconstruction';
import { bridge } from '../bridge/bridge';

/** The run that the book page opens on. */
export interface DeconstructionFocus
  extends Pick<ActiveDeconstruction, 'bookName' | 'runId' | 'taskId' | 'bookTitle'> {}

interface DeconstructionRunsStore {
  readonly activeRuns: readonly ActiveDeconstruction[];
  readonly focus: DeconstructionFocus | null;
  /** Answers the runs as far as they are known; a failure leaves the list as it was. */
  refreshActiveRuns(): Promise<readonly ActiveDeconstruction[]>;
  focusRun(focus: DeconstructionFocus | null): void;
}

/** The books that are being taken apart right now. */
export const useDeconstructionRunsStore = create<DeconstructionRunsStore>()((set, get) => ({
  activeRuns: [],
  focus: null,
  async refreshActiveRuns() {
    try {
      set({ activeRuns: await bridge.listActiveDeconstructions() });
    } catch {}
    return get().activeRuns;
  },
  focusRun: (focus) => set({ focus }),
}));

/** The run that is meant, else another one of its book, else any. */
export const pickDeconstructionRun = (
  runs: readonly ActiveDeconstruction[],
  hint?: Partial<Pick<ActiveDeconstruction, 'runId' | 'bookName'>> | null,
): ActiveDeconstruction | null =>
  runs.find(({ runId }) => runId === hint?.runId) ??
  runs.find(({ bookName }) => bookName === hint?.bookName) ??
  runs[0] ??
  null;

export function firstRunFocus([run]: readonly ActiveDeconstruction[]): DeconstructionFocus | null {
  if (!run) return null;
  const { bookName, runId, taskId, bookTitle } = run;
  return { bookName, runId, bookTitle, ...(taskId !== undefined && { taskId }) };
}
