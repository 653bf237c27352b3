import type { DeconstructionRecord } from '../model/records';
import { shownBook, useDraft, useWorkbench } from '../state/workbench';

/** The run that the draft has started, as its record has it: the form may have moved on since. */
export function useRunRecord() {
  const { taskId, progress } = useDraft('taskId', 'progress');
  const book = useWorkbench(shownBook);
  const record = useWorkbench(({ records }) => records.find(({ id }) => id === taskId));
  return { record, progress, bookTitle: book?.title ?? '未选择参考书' };
}

export const scopeText = (record: DeconstructionRecord | undefined): string =>
  record ? `第 ${record.scope.start}–${record.scope.end} 章` : '';
