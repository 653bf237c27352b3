import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import { isNamed } from '../model/books';
import { shownBook, useWorkbench } from '../state/workbench';

export function useActiveRuns() {
  const runs = useDeconstructionRunsStore(({ activeRuns }) => activeRuns);
  const book = useWorkbench(shownBook);
  return runs.filter(({ bookName }) => book && isNamed(book, bookName));
}
