import { runOf } from '../model/artifacts';
import { stopStateOf } from '../model/outcomeTexts';
import { stopTexts } from '../model/stopTexts';
import { useWorkbench } from '../state/workbench';

/** How the run of the draft came to its end early, and what it has left; unknown until the ledger tells. */
export function useStop() {
  const stop = useWorkbench((state) => state.stop) ?? stopStateOf({ phase: 'cancelled' });
  const artifactCount = useWorkbench(({ ledger, draft }) => {
    const run = runOf(draft.taskId, ledger);
    return run && (run.artifactCount ?? 0);
  });
  return { stop, artifactCount, texts: stopTexts(stop, artifactCount) };
}
